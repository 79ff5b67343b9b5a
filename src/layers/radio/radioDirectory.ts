import { RADIO_MAX_AGE_MS, RadioDirectoryResponse } from '../../../contract/radio.ts';
import { fetchAndRead, fetchJson } from '../../app/sources/fetchJson.ts';

const MAX_AHEAD_MS = 300_000;

type Asking = { signal?: AbortSignal | null };
export type RadioDirectoryClient = ReturnType<typeof createRadioDirectoryClient>;

export function createRadioDirectoryClient({ fetchImpl }: { fetchImpl?: typeof fetch } = {}) {
  const request = (label: string, signal: Asking['signal']) => ({
    label,
    signal,
    fetchImpl,
    httpError: ({ status }: Response) => new Error(`${label} returned ${status}`),
  });
  return {
    /** One bad station voids the answer: the server has filtered them, so something else is wrong. */
    async getDirectory({ signal }: Asking = {}): Promise<RadioDirectoryResponse> {
      return (
        await fetchJson('/api/radio/stations', {
          ...request('Radio directory', signal),
          schema: RadioDirectoryResponse,
        })
      ).data;
    },
    recordClick: (stationId: string, { signal }: Asking = {}) =>
      fetchAndRead(
        `/api/radio/click/${encodeURIComponent(stationId)}`,
        { ...request('Radio click', signal), method: 'POST' },
        async () => {},
      ),
  };
}

/** Names the last fresh catalog. */
export interface AcceptedCatalog {
  readonly instance: string;
  readonly generation: number;
}

/** Null for an answer that is stale or degraded. Throws at one that can't be believed. */
export function judgeDirectory(
  answer: RadioDirectoryResponse,
  before: AcceptedCatalog | null,
  now = Date.now(),
): AcceptedCatalog | null {
  const { stale, degraded, acceptedGeneration: generation, catalogInstance: instance } = answer;
  const ageMs = now - Date.parse(answer.updatedAt);
  if (!(ageMs <= RADIO_MAX_AGE_MS && ageMs >= -MAX_AHEAD_MS))
    throw new Error('The radio directory has an impossible date');
  if (stale || degraded) return null;
  if (!generation || !instance) throw new Error('The radio directory has no generation');
  if (before?.instance === instance && generation < before.generation) throw new Error('The radio directory went back');
  return before?.instance === instance && generation === before.generation ? before : { instance, generation };
}
