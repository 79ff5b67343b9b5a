import type { Box } from '../../../../../contract/geo.ts';
import { type LonLatRing, pointInLonLatRing } from '../../../../../contract/rings.ts';
import { boxCentre } from './imageryBox.ts';
import { IMAGERY_PRODUCT_KEYS, IMAGERY_PRODUCTS, type ImageryProductKey } from './imageryProducts.ts';

export const DAY_MS = 86_400_000;
const CLEAR_MAX_CLOUD_PERCENT = 20;
const MONTH_ABBREVIATIONS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/** One scene of a satellite. */
export interface ImageryGranule {
  readonly id: string;
  readonly product: ImageryProductKey;
  readonly timeStart: string;
  readonly timeEnd: string;
  /** Percent of the whole scene, not of the box. */
  readonly cloud: number | null;
  readonly footprint: LonLatRing | null;
}

/** One product on one UTC day. */
export interface ImageryDayCandidate {
  readonly key: string;
  readonly product: ImageryProductKey;
  readonly day: string;
  readonly granules: readonly ImageryGranule[];
  readonly cloud: { readonly min: number; readonly max: number } | null;
  readonly timeRange: { readonly start: string; readonly end: string } | null;
  readonly availability: 'present' | 'empty' | 'unknown';
  readonly coverage: 'full' | 'partial' | 'unknown';
}

export type RecommendationReason = 'clear' | 'cloudy' | 'partial' | 'overview';

export type ImageryRecommendation = { readonly certain: boolean } & (
  | { readonly candidate: ImageryDayCandidate; readonly reason: RecommendationReason }
  | { readonly candidate: null; readonly reason: null }
);

export const dayKey = (product: ImageryProductKey, day: string) => `${product}:${day}`;

export const toIsoDay = (time: number | string | Date) => new Date(time).toISOString().slice(0, 10);

export function parseDayKey(key: unknown): { product: ImageryProductKey; day: string } | null {
  const [, product, day = ''] = /^(S30|L30|VIIRS):(\d{4}-\d\d-\d\d)$/.exec(String(key)) ?? [];
  const isRealDay = !Number.isNaN(Date.parse(day)) && toIsoDay(day) === day;
  return isRealDay ? { product: product as ImageryProductKey, day } : null;
}

/** "Jan 5" */
export const dayLabel = (day: string) => `${MONTH_ABBREVIATIONS[Number(day.slice(5, 7)) - 1]} ${Number(day.slice(8))}`;

/** "09:07", or nothing for what is no time. */
export function utcTimeLabel(time: string): string {
  return Number.isNaN(Date.parse(time)) ? '' : new Date(time).toISOString().slice(11, 16);
}

export function groupGranulesByDay(granules: readonly ImageryGranule[], box: Box): ImageryDayCandidate[] {
  const groups = new Map<string, ImageryGranule[]>();
  for (const granule of granules) {
    const key = dayKey(granule.product, toIsoDay(granule.timeStart));
    groups.set(key, [...(groups.get(key) ?? []), granule]);
  }
  return [...groups].map(([key, group]) => buildDayCandidate(key, group, box));
}

function buildDayCandidate(key: string, granules: ImageryGranule[], box: Box): ImageryDayCandidate {
  const clouds = granules.flatMap(({ cloud }) => cloud ?? []);
  const start = new Date(Math.min(...granules.map(({ timeStart }) => Date.parse(timeStart)))).toISOString();
  const end = new Date(Math.max(...granules.map(({ timeEnd }) => Date.parse(timeEnd)))).toISOString();
  return {
    key,
    product: granules[0]!.product,
    day: toIsoDay(start),
    granules,
    cloud: clouds.length > 0 ? { min: Math.min(...clouds), max: Math.max(...clouds) } : null,
    timeRange: { start, end },
    availability: 'present',
    coverage: classifyCoverage(granules, box),
  };
}

/** Tries the four corners and the centre. */
function classifyCoverage(granules: readonly ImageryGranule[], box: Box): ImageryDayCandidate['coverage'] {
  const footprints = granules.flatMap(({ footprint }) => (footprint ? [footprint] : []));
  if (footprints.length === 0) return 'unknown';
  const corners = [box.west, box.east].flatMap((lon) => [box.south, box.north].map((lat) => ({ lon, lat })));
  const isCovered = [...corners, boxCentre(box)].every(({ lon, lat }) =>
    footprints.some((ring) => pointInLonLatRing(lon, lat, ring)),
  );
  return isCovered ? 'full' : 'partial';
}

/** Whether such a day has a picture is learnt later, from its thumbnail. */
export function viirsDayCandidates(nowMs: number, days: number): ImageryDayCandidate[] {
  return Array.from({ length: days }, (_, back) => {
    const day = toIsoDay(nowMs - back * DAY_MS);
    const unsearched = {
      granules: [],
      cloud: null,
      timeRange: null,
      availability: 'unknown',
      coverage: 'full',
    } as const;
    return { key: dayKey('VIIRS', day), product: 'VIIRS', day, ...unsearched };
  });
}

/** Each key once, the newest day first. */
export function mergeDayCandidates(lists: readonly (readonly ImageryDayCandidate[])[]): ImageryDayCandidate[] {
  const byKey = new Map<string, ImageryDayCandidate>();
  for (const candidate of lists.flat()) if (!byKey.has(candidate.key)) byKey.set(candidate.key, candidate);
  const rank = ({ product }: ImageryDayCandidate) => IMAGERY_PRODUCT_KEYS.indexOf(product);
  return [...byKey.values()].sort((a, b) => b.day.localeCompare(a.day) || rank(a) - rank(b));
}

/** The day to start with: the newest of the best kind there is. */
export function recommendImageryCandidate(
  candidates: readonly ImageryDayCandidate[],
  { maxCloud = CLEAR_MAX_CLOUD_PERCENT, truncated = false } = {},
): ImageryRecommendation {
  const usable = mergeDayCandidates([candidates]).filter(({ availability }) => availability !== 'empty');
  const detailed = usable.filter(({ granules }) => granules.length > 0);
  const covering = detailed.filter(({ coverage }) => coverage !== 'partial');
  const isClear = ({ granules }: ImageryDayCandidate) =>
    granules.every(({ cloud }) => cloud !== null && cloud <= maxCloud);
  const tiers = [
    ['clear', covering.find(isClear)],
    ['cloudy', covering[0]],
    ['partial', detailed.find(isClear) ?? detailed[0]],
    ['overview', usable.find(({ product }) => IMAGERY_PRODUCTS[product].overview)],
  ] as const;
  for (const [reason, candidate] of tiers) if (candidate) return { candidate, reason, certain: !truncated };
  return { candidate: null, reason: null, certain: !truncated };
}

/** "Jan 5, 2026 10:31Z · 3 days ago · Sentinel-2 via HLS · 30 m · 4% scene cloud" */
export function formatImageryReadout(candidate: ImageryDayCandidate, now: number | Date = Date.now()): string {
  const { day, timeRange, granules, cloud } = candidate;
  const { sensor, resolutionM, overview } = IMAGERY_PRODUCTS[candidate.product];
  const times = timeRange ? [timeRange.start, granules.length > 1 ? timeRange.end : timeRange.start] : [];
  const time = timeRange ? ` ${[...new Set(times.map(utcTimeLabel))].join('–')}Z` : '';
  const age = (Date.parse(toIsoDay(now)) - Date.parse(day)) / DAY_MS;
  return [
    `${dayLabel(day)}, ${day.slice(0, 4)}${time}`,
    age <= 0 ? 'today' : age === 1 ? 'yesterday' : `${age} days ago`,
    sensor,
    `${resolutionM} m`,
    ...(overview ? ['overview'] : []),
    cloudText(cloud, 'scene cloud'),
  ].join(' · ');
}

export function cloudText(cloud: ImageryDayCandidate['cloud'], noun: string): string {
  if (!cloud) return 'cloud unknown';
  return `${[...new Set([Math.round(cloud.min), Math.round(cloud.max)])].join('–')}% ${noun}`;
}
