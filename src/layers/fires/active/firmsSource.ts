import type { FirmsSnapshot } from '../../../../contract/fires.ts';
import { fetchAndRead } from '../../../app/sources/fetchJson.ts';
import { keyRefusalIn, LiveSourceError } from '../../../app/sources/liveSource.ts';

export type FirmsAnswer =
  | (FirmsSnapshot & { readonly keyRequired?: false })
  /** `refusal` is the server's sentence about a key that NASA refused; without one, there is no key. */
  | { readonly keyRequired: true; readonly refusal?: string };

export interface FirmsSource {
  getSnapshot(options?: { signal?: AbortSignal | null }): Promise<FirmsAnswer>;
}

class KeyProblem extends Error {
  readonly refusal?: string;

  constructor(refusal?: string) {
    super(refusal);
    this.refusal = refusal;
  }
}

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
        if (error instanceof KeyProblem) return { keyRequired: true, refusal: error.refusal };
        throw error;
      }
    },
  };
}

async function httpError(response: Response): Promise<Error> {
  const body = await response.json().catch(() => null);
  const refusal = keyRefusalIn(body);
  if (refusal || body?.error === 'no_key') return new KeyProblem(refusal ?? undefined);
  return new Error(`FIRMS HTTP ${response.status}`);
}

async function read(response: Response): Promise<FirmsSnapshot> {
  const snapshot = await response.json().catch(() => null);
  if (!Array.isArray(snapshot?.fires)) throw new LiveSourceError('malformed', 'Malformed fire snapshot');
  return snapshot;
}
