/** The web lookups behind the view context: cached, shared while under way, and never waited for long. */

import type { LatitudeLongitude, PlaceItem } from '../../../contract/places.ts';
import { RecentMap } from '../../lib/recentMap.ts';
import { bestOf } from '../names.ts';
import { cleanLabels, type ReverseGeocodeRecord } from '../search/place.ts';
import type { PlaceSearch } from '../search/placeSearch.ts';

const PLACE_LOOKUP_TIMEOUT_MS = 1_500;
const MAX_CACHED = 256;

export interface DominantValue {
  readonly value: string;
  readonly count: number;
  /** Its share of the values. */
  readonly confidence: number;
}

export interface ViewportPlaces {
  readonly samples: readonly (LatitudeLongitude & ReverseGeocodeRecord)[];
  readonly dominantCountry: DominantValue | null;
  readonly dominantRegion: DominantValue | null;
  readonly dominantLocality: DominantValue | null;
  readonly visibleLabels: readonly string[];
  readonly streetLabels: readonly string[];
}

export interface View {
  readonly heightM: number;
  readonly samples: readonly LatitudeLongitude[];
  readonly target: LatitudeLongitude | null;
}

/** Asks only for what says something at the camera's height. A late answer fills the cache for the next question. */
export async function lookUpView(placeSearch: PlaceSearch, { heightM, samples, target }: View, cachedOnly = false) {
  const caches = cachesOf(placeSearch);
  const reverse = (point: LatitudeLongitude) =>
    caches.reverse.get(
      keyOf(point),
      cachedOnly ? null : () => placeSearch.reverseGeocode(point.latitude, point.longitude),
    );
  const nearby = (point: LatitudeLongitude) => {
    const radiusM = heightM <= 1_000 ? 500 : heightM <= 5_000 ? 2_000 : 5_000;
    const ask = async () => (await placeSearch.nearby({ ...point, radiusM })).filter(({ name }) => name).slice(0, 12);
    return caches.nearby.get(`${keyOf(point)},${radiusM}`, cachedOnly ? null : ask);
  };
  const sampled = heightM > 10_000 && heightM <= 3_000_000 ? samples.slice(0, 3) : [];
  const [place, nearbyPlaces, records] = await Promise.all([
    target && heightM <= 750_000 ? reverse(target) : null,
    target && heightM <= 25_000 ? nearby(target) : null,
    Promise.all(sampled.map(reverse)),
  ]);
  const named = records.flatMap((record, index) => (record ? [{ ...sampled[index]!, ...record }] : []));
  return { place, nearbyPlaces: nearbyPlaces ?? [], viewportPlaces: named.length > 0 ? summarize(named) : null };
}

/** Null when the lookup fails or takes too long. */
export function boundedWait<T>(lookup: Promise<T>): Promise<T | null> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, PLACE_LOOKUP_TIMEOUT_MS, null);
    lookup.then(resolve, () => resolve(null)).finally(() => clearTimeout(timer));
  });
}

/** The most frequent value, the first among equals. Its confidence is its share of `total`. */
export function dominantValue(given: readonly (string | null | undefined)[], total?: number): DominantValue | null {
  const values = given.filter((value): value is string => Boolean(value));
  const countOf = (value: string) => values.filter((other) => other === value).length;
  const value = bestOf(values, countOf);
  if (value === null) return null;
  return { value, count: countOf(value), confidence: Number((countOf(value) / (total ?? values.length)).toFixed(2)) };
}

function summarize(samples: ViewportPlaces['samples']): ViewportPlaces {
  return {
    samples,
    dominantCountry: dominantValue(samples.map(({ country }) => country)),
    dominantRegion: dominantValue(samples.map(({ region }) => region)),
    dominantLocality: dominantValue(samples.map(({ locality }) => locality)),
    visibleLabels: cleanLabels(
      samples.flatMap(({ labels }) => labels),
      24,
    ),
    streetLabels: cleanLabels(
      samples.flatMap(({ streetLabels }) => streetLabels),
      20,
    ),
  };
}

function keyOf({ latitude, longitude }: LatitudeLongitude): string {
  return `${latitude.toFixed(4)},${longitude.toFixed(4)}`;
}

class LookupCache<Value> {
  readonly #results = new RecentMap<string, Value>(MAX_CACHED);
  readonly #underWay = new Map<string, Promise<Value | null>>();

  /** Without `ask` it only reads the cache. Failures and null are not kept. */
  async get(key: string, ask: (() => Promise<Value | null>) | null): Promise<Value | null> {
    const known = this.#results.peek(key);
    if (known || !ask) return known ?? null;
    if (!this.#underWay.has(key)) {
      const lookup = ask().then((value) => {
        if (value) this.#results.set(key, value);
        return value;
      });
      this.#underWay.set(
        key,
        lookup.finally(() => this.#underWay.delete(key)),
      );
    }
    return boundedWait(this.#underWay.get(key)!);
  }
}

const viewPlaceCaches = new WeakMap<
  PlaceSearch,
  { reverse: LookupCache<ReverseGeocodeRecord>; nearby: LookupCache<PlaceItem[]> }
>();

function cachesOf(placeSearch: PlaceSearch) {
  placeSearch.signal?.throwIfAborted();
  if (!viewPlaceCaches.has(placeSearch)) {
    viewPlaceCaches.set(placeSearch, { reverse: new LookupCache(), nearby: new LookupCache() });
    placeSearch.signal?.addEventListener('abort', () => viewPlaceCaches.delete(placeSearch), { once: true });
  }
  return viewPlaceCaches.get(placeSearch)!;
}
