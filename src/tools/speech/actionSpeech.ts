/** What is said and shown after a tool has acted on the globe. A failure is spoken as a fixed sentence. */
import { nounOfLayer } from '../../../contract/tools/agentLayers.ts';
import {
  clampText,
  feedStateChips,
  feedStateWord,
  feetPhrase,
  joinAnd,
  kmPhrase,
  layerLabel,
  present,
  sourcesOf,
} from './phrases.ts';
import type { Outcome, SpeechFields } from './speech.ts';

/** Framing takes no more contacts than this, so such a count is a lower bound. */
const MAX_FRAMED = 80;

interface LayerSwitched extends Outcome {
  layerId?: string;
  label?: string;
  enabled?: boolean;
  feedState?: string | null;
  source?: string | null;
}

export function sayLayerVisibility(result: LayerSwitched, args: { enabled?: unknown }): SpeechFields | null {
  if (result.cancelled) return null;
  const layer = layerLabel(result);
  if (!result.ok) return failure(`Couldn't turn ${args.enabled === false ? 'off' : 'on'} ${layer}.`, layer, result);
  const sources = sourcesOf(result.source);
  if (!(result.enabled ?? args.enabled)) return { say: `${layer} off.`, display: { title: `${layer} off`, sources } };
  const remark = result.feedState === 'unavailable' ? 'but its feed is unavailable' : feedStateWord(result.feedState);
  return {
    say: `${present([`${layer} on`, remark]).join(', ')}.`,
    display: { title: `${layer} on`, chips: feedStateChips(result.feedState), sources },
  };
}

interface Flown extends Outcome {
  label?: string | null;
  query?: string | null;
  arrived?: boolean;
  rangeM?: number | null;
}

export function sayFlyToLocation(result: Flown): SpeechFields | null {
  if (result.cancelled) return null;
  const place = clampText(result.label || result.query || (result.ok ? 'there' : 'that place'));
  if (!result.ok) return failure(`Couldn't find ${place}.`, place, result);
  return {
    say: result.arrived ? `Over ${place}.` : `Flying to ${place}.`,
    display: { title: place, lines: result.rangeM ? [`Camera range ${kmPhrase(result.rangeM / 1000)}`] : [] },
  };
}

interface Framed extends Outcome {
  layerId?: string;
  count?: number;
  radiusKm?: number;
  /** False where none is loaded, though there may be some. */
  complete?: false;
  detectionEnabled?: boolean;
  nearest?: readonly { id?: string; icao24?: string; mmsi?: string; label?: string }[];
}

export function sayFrameOverhead(result: Framed): SpeechFields | null {
  if (result.cancelled) return null;
  const { layerId = '', count = 0 } = result;
  const noun = nounOfLayer(layerId) ?? 'contacts';
  const distance = kmPhrase(result.radiusKm);
  if (!result.ok) return failure(whyNotFramed(result, noun, distance), `Frame ${noun}`, result);
  const isCapped = count >= MAX_FRAMED;
  return {
    say: `Framed ${isCapped ? 'at least ' : ''}${count} ${noun} within ${distance}.`,
    display: {
      title: `${count} ${noun} in frame`,
      lines: present([`Within ${distance} of the view`, result.detectionEnabled && 'Labels on']),
      notes: isCapped ? [`Framing uses the nearest ${MAX_FRAMED} loaded contacts`] : [],
    },
    referents: (result.nearest ?? [])
      .map(({ id = null, icao24, mmsi, label }) => ({ id: icao24 ?? mmsi ?? id, label: label || id }))
      .filter(({ id, label }) => id || label)
      .map(({ id, label }, index) => ({ n: index + 1, id, label: clampText(label || id), layerId })),
  };
}

function whyNotFramed({ error, count, complete }: Framed, noun: string, distance: string | null): string {
  if (/not enabled/i.test(error ?? '')) return `The ${noun} layer is off. Turn it on?`;
  if (complete === false && error) return error;
  if (count === 0 && distance) return `No ${noun} within ${distance}.`;
  if (/unknown target/i.test(error ?? '')) return "I can't frame that layer.";
  return `Couldn't frame the ${noun} right now.`;
}

interface NearestSelected extends Outcome {
  layerId?: string;
  label?: string;
  stage?: string;
  location?: string | { label?: string | null } | null;
  feed?: { state?: string | null; source?: string | null };
  aircraft?: { id?: string; callsign?: string | null; distanceKm?: number; altitudeM?: number | null };
}

export function saySelectNearestAircraft(result: NearestSelected): SpeechFields | null {
  if (result.cancelled) return null;
  const { layerId = '', location, feed, aircraft = {} } = result;
  const noun = nounOfLayer(layerId) ?? 'aircraft';
  const place = clampText((typeof location === 'object' ? location?.label : location) || 'there');
  const provenance = { chips: feedStateChips(feed?.state), sources: sourcesOf(feed?.source) };
  if (!result.ok) {
    const display = { title: `Nearest ${noun}`, lines: present([result.error]), ...provenance };
    return { say: whyNotSelected(result, noun, place), display };
  }
  const name = clampText(aircraft.callsign || result.label || aircraft.id);
  const distance = kmPhrase(aircraft.distanceKm);
  const away = distance && `${distance} from ${place}`;
  const altitude = feetPhrase(aircraft.altitudeM);
  return {
    say: `${present([`Selected ${name}`, away, altitude, feedStateWord(feed?.state)]).join(', ')}.`,
    display: { title: name, lines: present([away, altitude && `Altitude ${altitude}`]), ...provenance },
    referents: [{ n: 1, id: aircraft.id ?? null, label: name, layerId }],
  };
}

function whyNotSelected({ stage, feed }: NearestSelected, noun: string, place: string): string {
  if (stage === 'location') return `Couldn't get to ${place}.`;
  if (feed?.state === 'unavailable') return 'The aircraft feed is unavailable.';
  if (stage === 'nearest') return `No airborne ${noun} loaded near ${place} yet.`;
  if (stage === 'layer') return `Couldn't turn on ${noun}.`;
  return `Couldn't select the nearest ${noun}.`;
}

interface Annotated extends Outcome {
  failedLabels?: readonly string[];
  routeFallback?: boolean;
  capped?: boolean;
  outlinePending?: boolean;
  items?: readonly {
    ok: boolean;
    id?: string;
    label?: string;
    target?: string;
    latitude?: number;
    longitude?: number;
  }[];
}

export function sayAnnotateMap(result: Annotated): SpeechFields {
  const failed = (result.failedLabels ?? []).map((label) => clampText(label, 40));
  const marked = (result.items ?? []).filter(({ ok }) => ok);
  const remarks = present([
    failed.length > 0 && `Couldn't place ${joinAnd(failed.slice(0, 3))}.`,
    result.ok && result.routeFallback && 'That line is straight-line distance, not a street route.',
    result.capped && 'The map is full. Clear it first?',
  ]);
  return {
    say: remarks.join(' ') || null,
    display: {
      title: result.ok ? `Marked ${marked.length} ${marked.length === 1 ? 'place' : 'places'}` : 'Nothing marked',
      notes: present([
        failed.length > 0 && `Not found: ${failed.join(', ')}`,
        result.outlinePending && 'Tracing outlines',
      ]),
    },
    referents: marked.map(({ id = null, label, target, latitude, longitude }, index) => ({
      n: index + 1,
      id,
      label: clampText(label || target || `Mark ${index + 1}`),
      latitude,
      longitude,
    })),
  };
}

const failure = (say: string, title: string, { error }: Outcome): SpeechFields => ({
  say,
  display: { title, lines: present([error]) },
});
