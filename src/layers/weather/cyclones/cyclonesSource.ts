import {
  CYCLONE_SNAPSHOT_MAX_BYTES,
  type CycloneSnapshot,
  parseCycloneSnapshot,
} from '../../../../contract/cyclones.ts';
import { outsideAddress } from '../../../app/clientEnvironment.ts';
import { readBoundedJson } from '../../../app/sources/boundedReaders.ts';
import type { LoadedArea } from '../../../data/loadedArea.ts';
import { fetchWeather, type WeatherSourceOptions } from '../weatherRequests.ts';

export interface CyclonesSource {
  getSnapshot(options?: { signal?: AbortSignal | null }): Promise<CycloneSnapshot>;
}

export const ADVISORY_AREA: LoadedArea = {
  parts: [{ south: 0, west: -180, north: 90, east: 0 }],
  hint: 'Storms are known in the Atlantic and the eastern and central Pacific only',
};

/** The advisories of all active storms. An answer with one bad field is refused whole. */
export function createCyclonesSource({ fetchImpl, timeoutMs = 15_000 }: WeatherSourceOptions = {}): CyclonesSource {
  return {
    getSnapshot: ({ signal } = {}) =>
      fetchWeather(
        '/api/cyclones',
        { label: 'Cyclone', cache: 'no-store', signal, timeoutMs, fetchImpl },
        async (response, signal) =>
          parseCycloneSnapshot(
            await readBoundedJson(response, CYCLONE_SNAPSHOT_MAX_BYTES, signal),
            outsideAddress('hurricaneSite'),
          ),
      ),
  };
}
