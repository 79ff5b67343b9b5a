/** The spoken line and the card of an analyst answer. Neither may hide a lower bound or a troubled feed. */

import { agentLayerById, fieldWords, nounOfLayer } from '../../../contract/tools/agentLayers.ts';
import { capitalized } from '../../lib/capitalized.ts';
import {
  clampText,
  feedStateChips,
  feedStateWord,
  feetPhrase,
  grouped,
  joinFirst,
  kmPhrase,
  present,
  sourcesOf,
  splitNotes,
  whenPhrase,
} from './phrases.ts';
import type { Outcome, ResultCard, SpeechFields } from './speech.ts';

interface Provenance {
  overall?: string | null;
  layers?: readonly { source?: string | null }[];
}

interface AnalystAnswer extends Outcome {
  count?: number;
  complete?: boolean;
  partial?: boolean;
  unanswered?: readonly string[];
  scopeLabel?: string;
  feedState?: string | null;
  feedProvenance?: Provenance;
  coverage?: {
    note?: string;
    layersQueried?: readonly { layerKey: string; source?: string | null }[];
    feedProvenance?: Provenance;
  };
  display?: { scope?: string; window?: string; caveat?: string };
  items?: readonly Readonly<Record<string, unknown>>[];
  sortedBy?: string;
}

export function sayAnalystQuery(result: AnalystAnswer): SpeechFields | null {
  if (!result.ok || result.cancelled) return null;
  const state = result.feedState || result.feedProvenance?.overall || result.coverage?.feedProvenance?.overall;
  const unanswered = (result.unanswered ?? []).map((item) => clampText(item, 24));
  const partial = unanswered.length ? `Partial; ${joinFirst(unanswered, 2)} not answered.` : 'Partial answer.';
  const answer =
    state === 'unavailable'
      ? noCount(result)
      : present([`${present([analystCountTitle(result), feedStateWord(state)]).join(', ')}.`, leader(result)]).join(
          ' ',
        );
  return { say: result.partial ? `${answer} ${partial}` : answer };
}

export function analystResultCard(result: AnalystAnswer): ResultCard | null {
  if (!result.ok) return null;
  const { display, coverage, unanswered = [] } = result;
  const layers = [
    ...((result.feedProvenance ?? coverage?.feedProvenance)?.layers ?? []),
    ...(coverage?.layersQueried ?? []),
  ];
  return {
    display: {
      title: analystCountTitle(result),
      lines: present([display?.scope !== result.scopeLabel && display?.scope, display?.window]),
      chips: [...feedStateChips(result.feedState), ...(result.partial ? [{ label: 'partial' }] : [])],
      preserveNotes: true,
      notes: present([
        ...splitNotes(coverage?.note, display?.caveat),
        unanswered.length > 0 && `Not answered: ${unanswered.join(', ')}`,
      ]),
      sources: sourcesOf(...new Set(layers.map(({ source }) => clampText(source, Infinity)))),
    },
    referents: (result.items ?? []).map((item) => ({ ...item, value: sortValue(result, item) })),
    resultSet: true,
  };
}

/** "At least 1,204 aircraft in view", or "No known aircraft in view". */
function analystCountTitle({ complete, count = 0, coverage, scopeLabel = '' }: AnalystAnswer): string {
  const noun = resultNoun((coverage?.layersQueried ?? []).map(({ layerKey }) => layerKey));
  const bound = complete === false ? 'At least ' : '';
  const amount = bound && count === 0 ? 'No known' : `${bound}${grouped(count)}`;
  return clampText(`${amount} ${noun} ${scopeLabel}`, 64);
}

/** Who asks for the highest wants to hear which it is, not how many there are. */
function leader({ sortedBy, items }: AnalystAnswer): string | null {
  const first = items?.[0];
  if (!sortedBy || !first) return null;
  const name = clampText(first.label ?? first.name ?? first.callsign ?? first.place ?? first.id);
  const value = sortValue({ sortedBy }, first);
  return value ? `First is ${name}: ${value}.` : `${capitalized(fieldWords(sortedBy))} unknown.`;
}

/** Null where the item has none. */
function sortValue({ sortedBy: field }: AnalystAnswer, item: Readonly<Record<string, unknown>>): string | null {
  if (!field) return null;
  if (field === 'distance') return kmPhrase(item.distanceKm as number | null);
  const known = agentLayerById(String(item.layerKey))?.query?.fields[field];
  // An item has its time under one name, whatever its layer calls it.
  if (field === 'ageHours' || known?.type === 'time') return whenPhrase(item.time);
  const value = item[field];
  if (typeof value !== 'number') return clampText(value) || null;
  if (field === 'altitudeM') return item.layerKey === 'satellites' ? kmPhrase(value / 1000) : feetPhrase(value);
  return present([grouped(value), known?.unit]).join(' ');
}

function resultNoun(layerKeys: readonly string[]): string {
  const [key, ...others] = new Set(present(layerKeys));
  if (!key || others.length > 0) return 'results';
  return nounOfLayer(key) ?? 'results';
}

function noCount({ scopeLabel, complete }: AnalystAnswer): string {
  const bound = complete === false ? ', retained coverage is a lower bound' : '';
  return `${present(['Feed unavailable', clampText(scopeLabel, 96)]).join(' ')}; no authoritative count${bound}.`;
}
