import type { Box } from '../../../contract/geo.ts';
import { isBoxOnEarth, MAX_WEATHER_FRAMES } from '../../../contract/weather.ts';

export interface LayerOffer {
  /** The newest frames, oldest first. */
  readonly times: readonly string[];
  /** Null where the document names none that make sense. */
  readonly bounds: Box | null;
}

/**
 * Reads one layer out of a map server's capabilities. Servers differ in prefixes, quotes and versions, so this looks
 * only for the few things it needs.
 */
export function readLayerOffer(xml: string, layer: string): LayerOffer {
  const name = new RegExp(`<(?:\\w+:)?Name>\\s*(?:[\\w-]+:)?${layer}\\s*</`);
  const block = xml.split(/<\/?(?:\w+:)?Layer\b/).find((part) => name.test(part)) ?? '';
  // Version 1.1.1 leaves `Dimension` empty and has the times in `Extent`.
  // Each tag is cut out before its attributes are searched: one pattern for both takes minutes on a long damaged tag.
  const elements = block.split('<').map((part) => part.split('>', 2));
  const instants = elements
    .filter(([tag]) => /^(?:\w+:)?(?:Dimension|Extent)\b/i.test(tag!) && /\bname\s*=\s*["']time["']/i.test(tag!))
    .flatMap(([, list = '']) => list.split(',').flatMap(readInstants));
  const times = [...new Set(instants)].sort((a, b) => a - b).slice(-MAX_WEATHER_FRAMES);
  if (times.length === 0) throw new Error(`No times for ${layer}`);
  return { times: times.map((time) => new Date(time).toISOString()), bounds: readBounds(block) };
}

/** One time, or the newest of `start/end/period`. */
function readInstants(item: string): number[] {
  const [first, last, period = ''] = item.trim().split('/');
  const [start, end] = [readTime(first), readTime(last ?? first)];
  const [, days = 0, hours = 0, minutes = 0, seconds = 0] =
    /^P(?:(\d+)D)?(?:T(?:(\d+)H)?(?:(\d+)M)?(?:([\d.]+)S)?)?$/.exec(period) ?? [];
  const stepMs = (((Number(days) * 24 + Number(hours)) * 60 + Number(minutes)) * 60 + Number(seconds)) * 1000;
  // A period under a minute means "any time between", of which only the ends are surely frames.
  if (!(stepMs >= 60_000)) return [start, end].filter(Number.isFinite);
  const newest = start + Math.floor((end - start) / stepMs) * stepMs;
  return Array.from({ length: MAX_WEATHER_FRAMES }, (_, age) => newest - age * stepMs).filter((time) => time >= start);
}

function readTime(text = ''): number {
  if (!/^\d{4}-\d\d-\d\dT/.test(text)) return Number.NaN;
  return Date.parse(/(Z|[+-]\d\d:?\d\d)$/.test(text) ? text : `${text}Z`);
}

function readBounds(block: string): Box | null {
  const edge = (tag: string) => Number.parseFloat(new RegExp(`${tag}>([^<]*)`).exec(block)?.[1] ?? '');
  const [west, east] = [edge('westBoundLongitude'), edge('eastBoundLongitude')];
  const crosses = west >= east || west < -180 || east > 180;
  const bounds = {
    west: crosses ? -180 : west,
    south: Math.max(-90, edge('southBoundLatitude')),
    east: crosses ? 180 : east,
    north: Math.min(90, edge('northBoundLatitude')),
  };
  return isBoxOnEarth(bounds) ? bounds : null;
}
