import type { FirmsSnapshot } from '../../../../contract/fires.ts';
import { fetchAndRead } from '../../../app/sources/fetchJson.ts';
import { LiveSourceError } from '../../../app/sources/liveSource.ts';

export type FirmsAnswer = (FirmsSnapshot & { readonly keyRequired?: false }) | { readonly keyRequired: true };

export interface FirmsSource {
  getSnapshot(options?: { signal?: AbortSignal | null }): Promise<FirmsAnswer>;
}

const NO_KEY = new Error('no_key');

/** The fires of the last day. The time limit is a little longer than the server's own. */
export function createFirmsSource({
  fetchImpl,
  timeoutMs = 75_000,
}: {
  fetchImpl?: typeof fetch;
  timeoutMs?: number;
} = {}): FirmsSource {
  return {
    async getSnapshot({ signal } = {}) {
      try {
        return await fetchAndRead(
          '/api/firms',
          { label: 'FIRMS', cache: 'no-store', signal, timeoutMs, fetchImpl, httpError },
          read,
        );
      } catch (error) {
        if (error === NO_KEY) return { keyRequired: true };
        throw error;
      }
    },
  };
}

async function httpError(response: Response): Promise<Error> {
  const body = response.status === 503 ? await response.json().catch(() => null) : null;
  return body?.error === NO_KEY.message ? NO_KEY : new Error(`FIRMS HTTP ${response.status}`);
}

async function read(response: Response): Promise<FirmsSnapshot> {
  const snapshot = await response.json().catch(() => null);
  if (!Array.isArray(snapshot?.fires)) throw new LiveSourceError('malformed', 'Malformed fire snapshot');
  return snapshot;
}
