import type { AircraftType, FlightRoute } from '../../../contract/flights.ts';
import type { EnrichmentQuery } from './contacts.ts';

const MAX_IN_FLIGHT = 4;
const DRIP_MS = 200;

export type LookupAnswer = AircraftType | FlightRoute;

export interface LookupSource {
  getEnrichment?(query: EnrichmentQuery, options: { signal: AbortSignal }): Promise<LookupAnswer | null>;
}

interface Lookup {
  readonly query: EnrichmentQuery;
  readonly onFound: (answer: LookupAnswer & { found: true }) => void;
}

export interface LookupQueueOptions {
  getSource: () => LookupSource | null | undefined;
  /** Once it has ended, nothing is asked until `reset` and a new signal. */
  getSignal: () => AbortSignal;
  now: () => number;
}

/** Looks up types and routes: a few at a time, and each only once. */
export function createLookupQueue({ getSource, getSignal, now }: LookupQueueOptions) {
  let queue: Lookup[] = [];
  const seen = new Set<string>();
  let inFlight = 0;
  let lastDispatchAt = 0;
  let dripTimer: ReturnType<typeof setTimeout> | null = null;

  function drain(): void {
    while (!getSignal().aborted && inFlight < MAX_IN_FLIGHT && queue.length > 0) {
      const waitMs = lastDispatchAt + DRIP_MS - now();
      // A clock that was set back doesn't stop the queue.
      if (waitMs > 0 && waitMs <= DRIP_MS) {
        dripTimer ??= setTimeout(() => {
          dripTimer = null;
          drain();
        }, waitMs);
        return;
      }
      lastDispatchAt = now();
      void look(queue.shift()!);
    }
  }

  async function look({ query, onFound }: Lookup): Promise<void> {
    const signal = getSignal();
    inFlight += 1;
    try {
      const answer = await getSource()?.getEnrichment?.(query, { signal });
      if (answer?.found && !signal.aborted) onFound(answer);
    } catch {
      // The aircraft stays what it is.
    }
    if (signal.aborted) return; // `reset` has counted it out
    inFlight -= 1;
    drain();
  }

  return Object.freeze({
    enqueue(query: EnrichmentQuery, onFound: Lookup['onFound'], priority: boolean): void {
      if (getSignal().aborted) return;
      const key = keyOf(query);
      if (seen.has(key)) {
        // It may still wait behind hundreds that nobody asked for.
        const waiting = priority ? queue.findIndex((lookup) => keyOf(lookup.query) === key) : -1;
        if (waiting > 0) queue.unshift(...queue.splice(waiting, 1));
        return;
      }
      seen.add(key);
      if (priority) queue.unshift({ query, onFound });
      else queue.push({ query, onFound });
      drain();
    },
    has: (query: EnrichmentQuery) => seen.has(keyOf(query)),
    /** Drops what still waits; it may be asked for again. */
    dropWaiting(): void {
      for (const { query } of queue.splice(0)) seen.delete(keyOf(query));
    },
    reset(): void {
      if (dripTimer !== null) clearTimeout(dripTimer);
      dripTimer = null;
      queue = [];
      seen.clear();
      inFlight = 0;
      lastDispatchAt = 0;
    },
    getDiagnostics: () => ({ waiting: queue.length, inFlight, asked: seen.size }),
  });
}

const keyOf = ({ kind, id }: EnrichmentQuery) => `${kind}:${id}`;

/** An unofficial address, marked "~", has no type to look up. */
export const isAddress = (id: string) => /^[0-9a-f]{6}$/i.test(id);

/** Null for a registration flown as callsign, which has no route. */
export function airlineCallsign(callsign: string | null): string | null {
  const tidy = callsign?.trim().toUpperCase() ?? '';
  return /^[A-Z]{3}\d/.test(tidy) ? tidy : null;
}
