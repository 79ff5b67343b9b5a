import * as v from 'valibot';
import { fetchAndRead, fetchJson } from '../../../app/sources/fetchJson.ts';
import { keyRefusalIn } from '../../../app/sources/liveSource.ts';
import { SPACE_TIMEOUT_MS } from '../satellites/satelliteSource.ts';

const LaunchList = v.union([v.array(v.unknown()), v.looseObject({ results: v.array(v.unknown()) })]);

interface Cancellable {
  signal?: AbortSignal | null;
}

export function createLaunchSource({ fetchImpl }: { fetchImpl?: typeof fetch } = {}) {
  const optionsFor = (label: string, signal: Cancellable['signal']) => ({
    label,
    signal,
    fetchImpl,
    timeoutMs: SPACE_TIMEOUT_MS,
    httpError,
  });

  /** `stale` marks the server's old copy, given because Launch Library failed. */
  async function getLaunchSnapshot({ signal }: Cancellable = {}) {
    const options = { ...optionsFor('Launch Library', signal), schema: v.unknown() };
    const { data: payload, headers } = await fetchJson('/api/launches', options);
    if (!v.is(LaunchList, payload)) throw new Error('Malformed launch snapshot');
    return { payload, stale: headers.get('x-zlm-cache') === 'STALE-ERROR' };
  }

  return {
    getLaunchSnapshot,
    getLaunches: async (options?: Cancellable) => (await getLaunchSnapshot(options)).payload,
    /** The elements of all active satellites, among which launched payloads are looked up. */
    getActiveTle: ({ signal }: Cancellable = {}) =>
      fetchAndRead('/api/celestrak/active', optionsFor('CelesTrak', signal), (response) => response.text()),
  };
}

async function httpError(response: Response): Promise<Error> {
  const refusal = keyRefusalIn(await response.json().catch(() => null));
  return new Error(refusal ?? `HTTP ${response.status}`);
}

export type LaunchSource = ReturnType<typeof createLaunchSource>;
