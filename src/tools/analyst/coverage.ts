/** What an answer says about the records behind it. */
import { ANALYST_FIELD_INDEX, agentLayerById, fieldWords, nounOfLayer } from '../../../contract/tools/agentLayers.ts';
import type { FeedStateSnapshot } from '../../data/feedProvenance.ts';
import type { LoadedArea } from '../../data/loadedArea.ts';
import { feedStateWord } from '../speech/phrases.ts';
import {
  type AnalystCoverage,
  type AnalystRecordSource,
  type AnalystRefusal,
  type AnalystRow,
  type LayerCoverage,
  type LayerRows,
  type LayerStatus,
  refuse,
  type UnknownValues,
} from './analystTypes.ts';
import { CODE_FIELDS, textMatcher } from './scanRecords.ts';
import type { ResolvedScope } from './scopes.ts';
import type { AnalystFilter } from './validateQuery.ts';

const NOT_ALL_LOADED = 'not loaded for all of that area';
/** With more unknown values than this, the known ones say nothing of the rest. */
const MAX_UNKNOWN_SHARE = 0.9;
/** A longer list would help nobody to find the right one. */
const MAX_WORDS = 12;

export function readLayer(source: AnalystRecordSource, layerKey: string) {
  const rows = source.getRecords(layerKey);
  const snapshot = source.getLayerSnapshot(layerKey);
  const { total, truncated = false } = source.getRecordCoverage(layerKey, rows);
  const status = analystLayerStatus(snapshot, rows.length, source.isWarming(layerKey));
  const note = status === 'empty' && source.getEmptyNote(layerKey);
  const { window } = ANALYST_FIELD_INDEX[layerKey]!;
  const coverage: LayerCoverage = {
    layerKey,
    status,
    ...(note && { note }),
    returned: rows.length,
    total,
    truncated: truncated || (total ?? 0) > rows.length,
    ...(window && { window }),
    ...feedFacts(snapshot),
  };
  return { key: layerKey, rows, snapshot, coverage, area: source.getLoadedArea(layerKey) };
}

export function feedFacts({ feedState, source, lastUpdate, enabled, error }: FeedStateSnapshot) {
  return { feedState, source, lastUpdate, enabled, error };
}

/** An empty layer has answered: none. One that is off, loading or broken has not. */
export function hasAnswered({ status }: LayerCoverage): boolean {
  return status === 'ok' || status === 'empty';
}

/** For layers of which none has answered. */
export function refuseUnanswered(layersQueried: readonly LayerCoverage[]): AnalystRefusal {
  const layers = layersQueried.map(({ layerKey }) => layerKey);
  const subject = `${layers.join(', ')} ${layers.length === 1 ? 'is' : 'are'}`;
  const layerStatus = layersQueried.map(({ layerKey, status }) => ({ layerKey, status }));
  const details = { layers, layerStatus, coverage: { layersQueried, scope: 'none' } };
  if (layerStatus.every(({ status }) => status === 'off'))
    return refuse('LAYER_OFF', `${subject} off. Offer to turn it on.`, details);
  return layerStatus.some(({ status }) => status === 'loading')
    ? refuse('NOT_READY', `${subject} still loading or off — no records yet.`, details)
    : refuse('FEED_UNAVAILABLE', `${subject} unavailable or off right now.`, details);
}

/** The layer as it stands to a scope. */
export function withGap(layer: LayerCoverage, area: LoadedArea, isCoveredBy?: (area: LoadedArea) => boolean) {
  return !isCoveredBy || isCoveredBy(area) ? layer : { ...layer, gap: area.hint ?? NOT_ALL_LOADED };
}

/** For a count of none where some may not be loaded. */
export function refuseUncovered(coverage: AnalystCoverage, label: string): AnalystRefusal | null {
  const { layersQueried, scope } = coverage;
  const gaps = layersQueried.filter((layer) => hasAnswered(layer) && layer.gap);
  if (gaps.length === 0) return null;
  const layers = gaps.map(({ layerKey }) => layerKey);
  const names = layers.map((id) => nounOfLayer(id) ?? id).join(' or ');
  const hints = [...new Set(gaps.map(({ gap }) => gap))].join('. ');
  const error = `Not known: no such ${names} are loaded ${label}, but there may be some. ${hints}. Offer what would help.`;
  return refuse('NOT_COVERED', error, { complete: false, layers, coverage: { layersQueried, scope } });
}

/** For a filter that nearly no record can answer. */
export function refuseUnknown(unknown: readonly UnknownValues[], coverage: AnalystCoverage): AnalystRefusal | null {
  const worst = unknown.find(({ count, of }) => count > of * MAX_UNKNOWN_SHARE);
  if (!worst) return null;
  const { layersQueried, scope } = coverage;
  const error = `Not known: ${unknownText(worst)}.`;
  return refuse('VALUES_UNKNOWN', error, { complete: false, field: worst.field, coverage: { layersQueried, scope } });
}

/** For a count of none because of a word for which the data has another: "train", where it says "rail". */
export function refuseUnmet(
  filters: readonly AnalystFilter[],
  layers: readonly LayerRows[],
  { contains: inScope = () => true }: ResolvedScope,
  { layersQueried, scope }: AnalystCoverage,
): AnalystRefusal | null {
  // The answer tells of a feed in trouble. A refusal would hide it.
  if (!layersQueried.every((layer) => hasAnswered(layer) && !feedStateWord(layer.feedState))) return null;
  for (const { op, field, value, type } of filters) {
    if (type !== 'text' || op === 'neq' || CODE_FIELDS.includes(field)) continue;
    const allowed = wordsOf(field, layers, inScope);
    if (allowed.length === 0 || allowed.some(textMatcher(op, value))) continue;
    const error = `No ${fieldWords(field)} "${value}" is known there. Known are: ${allowed.join(', ')}.`;
    return refuse('BAD_VALUE', error, { field, allowed, coverage: { layersQueried, scope } });
  }
  return null;
}

/** Empty when there are too many. */
function wordsOf(field: string, layers: readonly LayerRows[], inScope: (row: AnalystRow) => boolean): string[] {
  const words = new Set<string>();
  for (const { rows } of layers) {
    for (const row of rows) {
      const word = String(row[field] ?? '');
      if (!word || words.has(word) || !inScope(row)) continue;
      words.add(word);
      if (words.size > MAX_WORDS) return [];
    }
  }
  return [...words];
}

/** "altitude unknown for 12 of 340" */
function unknownText({ field, count, of }: UnknownValues): string {
  return `${fieldWords(field)} unknown for ${count.toLocaleString('en-US')} of ${of.toLocaleString('en-US')}`;
}

export function recordTotals(layers: readonly LayerCoverage[]): AnalystCoverage['records'] {
  const sum = (of: 'returned' | 'total') => layers.reduce((all, layer) => all + (layer[of] ?? 0), 0);
  return {
    returned: sum('returned'),
    total: layers.some(({ total }) => total === null) ? null : sum('total'),
    truncated: layers.some(({ truncated }) => truncated),
  };
}

export function displayNotes(
  { layersQueried, records }: AnalystCoverage,
  { count, unknown }: { readonly count: number; readonly unknown: readonly UnknownValues[] },
  usesDistance: boolean,
) {
  const [returned, total] = [records.returned, records.total].map((count) => count?.toLocaleString('en-US'));
  const caveat = [
    records.truncated &&
      (total ? `counted ${returned} of ${total} loaded records` : `counted the first ${returned} loaded records`),
    ...layersQueried.map((layer) =>
      layer.note ? `${layer.layerKey}: ${layer.note}` : !hasAnswered(layer) && `${layer.layerKey} ${layer.status}`,
    ),
    ...layersQueried.map((layer) => hasAnswered(layer) && layer.gap && `${layer.layerKey}: ${layer.gap}`),
    ...unknown.map(unknownText),
    ...layersQueried.map(({ layerKey }) => {
      const { caveat } = ANALYST_FIELD_INDEX[layerKey]!;
      return usesDistance && caveat && `${layerKey}: ${caveat}`;
    }),
    ...layersQueried.map(({ layerKey }) => {
      const area = agentLayerById(layerKey)?.query?.area;
      return count === 0 && area && `${layerKey}: the source covers ${area}`;
    }),
  ]
    .filter(Boolean)
    .join('; ');
  const window = [...new Set(layersQueried.flatMap((layer) => layer.window ?? []))].join('; ');
  return { ...(window && { window }), ...(caveat && { caveat }) };
}

/** Whether the count was taken in a circle: the view, a radius, or the Contacts window. */
export function isAroundPoint({ scope }: AnalystCoverage): boolean {
  return /^(view|radius|window):/.test(scope);
}

function analystLayerStatus(
  { enabled, feedState, error }: FeedStateSnapshot,
  recordsRead: number,
  warming: boolean,
): LayerStatus {
  if (!enabled) return 'off';
  if (recordsRead > 0) return 'ok';
  // However lately it was switched on: waiting won't help a feed that is down or has no key.
  if (feedState === 'unavailable') return 'error';
  if (warming || feedState === 'loading') return 'loading';
  return error ? 'error' : 'empty';
}
