import * as v from 'valibot';
import { fetchJson } from '../../../app/sources/fetchJson.ts';

export interface GbfsSource {
  /** A feed's JSON as its operator publishes it. `onStale` is called when the server had only an old copy. */
  getStations(address: string, options?: { signal?: AbortSignal | null; onStale?(): void }): Promise<object>;
}

export function createGbfsSource({ fetchImpl }: { fetchImpl?: typeof fetch } = {}): GbfsSource {
  return {
    async getStations(address, { signal, onStale } = {}) {
      const { protocol, username, password, hash, href } = new URL(address);
      if (protocol !== 'https:' || username || password || hash) {
        throw new TypeError('A public HTTPS GBFS URL is required');
      }
      const { data, headers } = await fetchJson(`/api/gbfs/${encodeURIComponent(href)}`, {
        label: 'GBFS',
        schema: v.unknown(),
        headers: { Accept: 'application/json' },
        signal,
        fetchImpl,
      });
      if (typeof data !== 'object' || data === null) throw new Error('Malformed GBFS payload');
      if (headers.get('x-zlm-cache') === 'STALE-ERROR') onStale?.();
      return data;
    },
  };
}
