import { KNOWN_SATELLITE_GROUP_PATHS } from '../../../../contract/tle.ts';
import { fetchAndRead } from '../../../app/sources/fetchJson.ts';
import { LiveSourceError } from '../../../app/sources/liveSource.ts';

export interface SatelliteGroupAnswer {
  readonly ok: boolean;
  readonly status: number;
  /** Empty unless `ok`. */
  readonly text: string;
  /** The server's old copy, given because CelesTrak failed. */
  readonly stale: boolean;
}

/** The server takes up to a minute for a bulky answer. */
export const SPACE_TIMEOUT_MS = 65_000;

export function createSatelliteSource({ fetchImpl }: { fetchImpl?: typeof fetch } = {}) {
  return {
    async readGroup(group: string, { signal }: { signal?: AbortSignal | null } = {}): Promise<SatelliteGroupAnswer> {
      if (!KNOWN_SATELLITE_GROUP_PATHS.some((path) => path === group)) throw new TypeError('Unknown satellite group');
      try {
        const options = { label: 'CelesTrak', signal, fetchImpl, timeoutMs: SPACE_TIMEOUT_MS };
        return await fetchAndRead(`/api/celestrak/${group}`, options, async (response) => ({
          ok: true,
          status: response.status,
          text: await response.text(),
          stale: response.headers.get('x-tle-cache') === 'STALE-ERROR',
        }));
      } catch (error) {
        if (!(error instanceof LiveSourceError && error.status)) throw error;
        return { ok: false, status: error.status, text: '', stale: false };
      }
    },
  };
}

export type SatelliteSource = ReturnType<typeof createSatelliteSource>;
