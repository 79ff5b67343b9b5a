import * as v from 'valibot';
import type { IncidentIndexEntry, IncidentPublication, PerimeterRecord } from '../../../../contract/fires.ts';
import { readBoundedJson } from '../../../app/sources/boundedReaders.ts';
import { fetchAndRead, fetchJson, goodRows } from '../../../app/sources/fetchJson.ts';
import { LiveSourceError } from '../../../app/sources/liveSource.ts';
import type { LoadedArea } from '../../../data/loadedArea.ts';

type SourceOptions = { fetchImpl?: typeof fetch; timeoutMs?: number };
type Call = { signal?: AbortSignal | null };

export type FirePerimeterSource = ReturnType<typeof createFirePerimeterSource>;
export type IncidentIndexSource = ReturnType<typeof createIncidentIndexSource>;
export type IncidentPublicationSource = ReturnType<typeof createIncidentPublicationSource>;

/** Every state lies wholly in one box, with the sea that geocoders add to it; no state of a neighbour does. */
export const UNITED_STATES: LoadedArea = {
  parts: [
    { south: 31.2, west: -124.9, north: 49.5, east: -66.8 },
    { south: 25.7, west: -106.8, north: 49.5, east: -79.8 },
    { south: 24.3, west: -87.8, north: 31.1, east: -79.8 },
    { south: 51, west: 172, north: 71.7, east: -129.9 },
    { south: 18.5, west: -178.5, north: 28.6, east: -154.5 },
  ],
  hint: 'Fire perimeters are known in the United States only',
};

const MIB = 1024 ** 2;
const PATH = '/api/fire-perimeters';

/** The outlines of wildfires. The time limit is a little longer than the server's own. */
export function createFirePerimeterSource({ fetchImpl, timeoutMs = 75_000 }: SourceOptions = {}) {
  return {
    /** `onStale` is called when the service is down and the server has only an old copy. */
    getSnapshot: ({ signal, onStale }: Call & { onStale?(fetchedAt: number): void } = {}) =>
      fetchAndRead(PATH, { label: 'WFIGS', signal, timeoutMs, fetchImpl }, async (response, signal) => {
        const body = await readBoundedJson(response, 80 * MIB, signal).catch((error) => {
          if (error?.code === 'RESPONSE_TOO_LARGE') throw new LiveSourceError('malformed', error.message);
        });
        const { rows, stale, fetchedAt } = (body ?? {}) as { rows?: unknown; stale?: unknown; fetchedAt?: unknown };
        if (!Array.isArray(rows)) throw new LiveSourceError('malformed', 'Malformed perimeter snapshot');
        if (stale === true && typeof fetchedAt === 'number') onStale?.(fetchedAt);
        return (rows as PerimeterRecord[]).filter(
          (row) => typeof row?.stableId === 'string' && row.polygons?.[0]?.[0]?.[3],
        );
      }),
  };
}

const Index = v.fallback(
  goodRows(
    v.object({
      incident_id: v.union([v.string(), v.number()]),
      incident_title: v.string(),
      tau: v.fallback(v.string(), ''),
    }),
  ),
  [],
);

export function createIncidentIndexSource(options: SourceOptions = {}) {
  return {
    async getIndex({ signal }: Call = {}): Promise<IncidentIndexEntry[]> {
      return (
        await fetchJson(`${PATH}/inciweb/index`, {
          ...options,
          label: 'InciWeb',
          schema: Index,
          maxBytes: 4 * MIB,
          signal,
        })
      ).data;
    },
  };
}

const Time = v.fallback(v.nullable(v.number()), null);
const Publication = v.object({ createdMs: Time, changedMs: Time });

export function createIncidentPublicationSource(options: SourceOptions = {}) {
  return {
    async getPublication(id: string, { signal }: Call = {}): Promise<IncidentPublication> {
      const url = `${PATH}/inciweb/publication/${encodeURIComponent(id)}`;
      return (await fetchJson(url, { ...options, label: 'InciWeb', schema: Publication, maxBytes: MIB / 2, signal }))
        .data;
    },
  };
}
