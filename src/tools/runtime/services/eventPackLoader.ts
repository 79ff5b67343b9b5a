import { fetchAndRead } from '../../../app/sources/fetchJson.ts';

const EVENT_ID_PATTERN = /^[a-z0-9]+(-[a-z0-9]+)*$/;

/** The files of built-in events. A pack that was read is kept; a failure is not. */
export function createEventPackLoader({ fetchImpl }: { fetchImpl: typeof fetch }) {
  const packs = new Map<string, unknown>();
  return {
    async getEvent(id: string, { signal }: { signal?: AbortSignal } = {}): Promise<unknown> {
      if (!EVENT_ID_PATTERN.test(id)) throw new TypeError(`Invalid event id: ${id}`);
      if (!packs.has(id)) {
        const httpError = ({ status }: Response) => new Error(`Event pack ${id} unavailable (${status})`);
        const options = { label: 'Event pack', signal, fetchImpl, httpError };
        packs.set(id, await fetchAndRead(`/events/${id}/event.json`, options, (response) => response.json()));
      }
      return packs.get(id);
    },
  };
}
