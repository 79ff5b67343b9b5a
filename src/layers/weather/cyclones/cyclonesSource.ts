import {
  CYCLONE_SNAPSHOT_MAX_BYTES,
  type CycloneSnapshot,
  parseCycloneSnapshot,
} from '../../../../contract/cyclones.ts';
import { outsideAddress } from '../../../app/clientEnvironment.ts';
import { readBoundedJson } from '../../../app/sources/boundedReaders.ts';
import { fetchWeather, type WeatherSourceOptions } from '../weatherRequests.ts';

export interface CyclonesSource {
  getSnapshot(options?: { signal?: AbortSignal | null }): Promise<CycloneSnapshot>;
}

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
