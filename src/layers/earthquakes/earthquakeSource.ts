import * as v from 'valibot';
import { numberBetween } from '../../../contract/schemas.ts';
import { outsideAddress } from '../../app/clientEnvironment.ts';
import { fetchJson } from '../../app/sources/fetchJson.ts';

/** Weaker ones are felt by few, and there are hundreds of them a day. */
const MIN_MAGNITUDE = 2.5;

export interface EarthquakeEvent {
  /** Unique in one answer. */
  readonly stableId: string;
  readonly usgsId: string | null;
  readonly lon: number;
  readonly lat: number;
  readonly depthKm: number | null;
  readonly mag: number;
  readonly place: string | null;
  /** Milliseconds since 1970. */
  readonly time: number | null;
}

export interface EarthquakeSource {
  getSnapshot(options?: { signal?: AbortSignal | null }): Promise<EarthquakeEvent[]>;
}

const Feed = v.object({ features: v.array(v.unknown()) });

const Feature = v.object({
  id: v.nullish(v.union([v.string(), v.number()]), ''),
  geometry: v.object({
    type: v.nullish(v.literal('Point')),
    coordinates: v.tuple([numberBetween(-180, 180), numberBetween(-90, 90), v.nullish(v.number(), null)]),
  }),
  properties: v.object({
    mag: numberBetween(MIN_MAGNITUDE, 10),
    place: v.fallback(v.nullish(v.string(), null), null),
    time: v.fallback(v.nullish(v.number(), null), null),
  }),
});

/** The earthquakes of the last day, straight from the USGS. */
export function createEarthquakeSource({ fetchImpl }: { fetchImpl?: typeof fetch } = {}): EarthquakeSource {
  return {
    async getSnapshot({ signal } = {}) {
      const url = outsideAddress('earthquakes');
      const { data } = await fetchJson(url, { label: 'USGS', schema: Feed, signal, fetchImpl });
      return parseEarthquakeFeed(data);
    },
  };
}

/** Skips features that are too weak, invalid or repeated, and keeps the rest. */
function parseEarthquakeFeed({ features }: v.InferOutput<typeof Feed>): EarthquakeEvent[] {
  const events = new Map<string, EarthquakeEvent>();
  for (const [index, given] of features.entries()) {
    const feature = v.safeParse(Feature, given);
    if (!feature.success) continue;
    const { id, geometry, properties } = feature.output;
    const [lon, lat, depthKm] = geometry.coordinates;
    const usgsId = String(id) || null;
    const stableId = usgsId ?? `event-${index + 1}`;
    if (!events.has(stableId)) events.set(stableId, { stableId, usgsId, lon, lat, depthKm, ...properties });
  }
  return [...events.values()];
}
