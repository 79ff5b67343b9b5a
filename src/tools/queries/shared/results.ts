/** The forms that all query results share: row pages, numbers, times, counted nouns, notes and images. */
import type { LatLon } from '../../../../contract/geo.ts';
import { DEFAULT_LIMIT, MAX_LIMIT } from '../../../../contract/tools/queryArguments.ts';
import { holdsOutline, type LoadedArea } from '../../../data/loadedArea.ts';
import { bytesToBase64 } from '../../../lib/base64.ts';
import { ToolError } from '../../runtime/toolError.ts';
import { areaCenter, areaContains, distanceKm, type ResolvedArea } from './areas.ts';

export const STALE_NOTE = 'data may be stale';

/** Sort first: the rows that are kept should be the nearest, strongest or newest. */
export function capRows<Row>(all: readonly Row[], limit = DEFAULT_LIMIT) {
  const rows = all.slice(0, Math.min(limit, MAX_LIMIT));
  return { total: all.length, returned: rows.length, truncated: rows.length < all.length, rows };
}

/** A row for each item in the area, with its distance from the centre, the nearest first. */
export function nearestRows<Item, Row>(
  area: ResolvedArea,
  items: readonly Item[],
  { at, row, decimals = 1 }: { at(item: NoInfer<Item>): LatLon; row(item: Item): Row; decimals?: number },
): (Row & { distance_km: number })[] {
  const center = areaCenter(area);
  return items
    .filter((item) => areaContains(area, at(item)))
    .map((item) => ({ ...row(item), distance_km: roundTo(distanceKm(center, at(item)), decimals)! }))
    .sort((a, b) => a.distance_km - b.distance_km);
}

export function roundTo(value: number | null | undefined, decimals: number): number | null {
  return Number.isFinite(value) ? Number(value!.toFixed(decimals)) : null;
}

export function roundPoint({ lat, lon }: LatLon, decimals = 5): LatLon {
  return { lat: roundTo(lat, decimals)!, lon: roundTo(lon, decimals)! };
}

export function isoTime(ms: number | null | undefined): string | null {
  return new Date(ms ?? Number.NaN).toJSON();
}

export function plural(count: number, word: string, pluralWord = `${word}s`): string {
  return `${count} ${count === 1 ? word : pluralWord}`;
}

/** Ends a sentence, with the notes that apply in brackets. */
export function sentence(text: string, ...notes: (string | false | null | undefined)[]): string {
  const told = notes.filter(Boolean).join('; ');
  return told ? `${text} (${told}).` : `${text}.`;
}

export function inArea(area: ResolvedArea | undefined): string {
  return area ? ` in ${area.label}` : '';
}

/** Instead of "0", where the source may not know of some. */
export function noneKnown(things: string, area: ResolvedArea | undefined, source: LoadedArea): string | null {
  if (area) {
    const { south, west, north, east } = area;
    const corners = [south, north].flatMap((lat) => [west, east].map((lon) => ({ lat, lon })));
    if (holdsOutline(source, corners)) return null;
  }
  return `No ${things} are known${inArea(area)}. ${source.hint}.`;
}

/** Keeps the first and the last item. */
export function thinEvenly<Item>(list: readonly Item[], max: number): readonly Item[] {
  if (list.length <= max) return list;
  return Array.from({ length: max }, (_, i) => list[Math.round((i * (list.length - 1)) / (max - 1))]!);
}

/** The one of several arguments that was given, with its value. */
export function exactlyOne<Key extends string>(
  args: Partial<Record<NoInfer<Key>, string>>,
  ...keys: Key[]
): [Key, string] {
  const [key, ...others] = keys.filter((name) => args[name] !== undefined);
  if (key && others.length === 0) return [key, args[key]!];
  throw new ToolError('invalid_arguments', `Give exactly one of ${keys.slice(0, -1).join(', ')} or ${keys.at(-1)}`);
}

/** Asks several feeds at once. One that fails has no `value`; a cancelled call fails as a whole. */
export async function askAll<Feed, Value>(
  feeds: readonly Feed[],
  signal: AbortSignal | undefined,
  ask: (feed: Feed) => Promise<Value>,
) {
  const outcomes = await Promise.allSettled(feeds.map(ask));
  signal?.throwIfAborted();
  return outcomes.map((outcome, i): { feed: Feed; value?: Value; failure?: unknown } =>
    outcome.status === 'fulfilled'
      ? { feed: feeds[i]!, value: outcome.value }
      : { feed: feeds[i]!, failure: outcome.reason },
  );
}

export interface ImageRules {
  readonly types?: readonly string[];
  readonly maxMiB: number;
  /** The two refusals. */
  readonly noImage: string;
  readonly tooLarge: string;
}

export function resultImage(
  { contentType, bytes }: { contentType: string; bytes: Uint8Array },
  { types = ['image/png', 'image/jpeg'], maxMiB, noImage, tooLarge }: ImageRules,
) {
  if (!types.includes(contentType)) throw new ToolError('unavailable', noImage);
  if (bytes.length > maxMiB * 1024 ** 2) throw new ToolError('unavailable', tooLarge);
  return { mimeType: contentType, data: bytesToBase64(bytes) };
}
