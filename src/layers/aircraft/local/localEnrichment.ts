import type { RouteAirport } from '../../../../contract/flights.ts';
import type { SdrAircraftRecord } from '../../../../contract/localReceivers.ts';
import { airlineCallsign, createLookupQueue, isAddress, type LookupAnswer, type LookupSource } from '../lookupQueue.ts';

const MAX_REMEMBERED = 2_000;

export interface LocalAircraftMetadata {
  typeCode?: string;
  typeName?: string;
  registration?: string;
  airline?: string;
  /** Holds only while the aircraft flies under this callsign. */
  route?: { readonly callsign: string; readonly origin: RouteAirport; readonly destination: RouteAirport };
}

export interface LocalEnrichmentOptions {
  source: LookupSource | null | undefined;
  onChange: () => void;
  now: () => number;
}

/** The types of heard aircraft, and the route of the selected one. */
export function createLocalAircraftEnrichment({ source, onChange, now }: LocalEnrichmentOptions) {
  const ending = new AbortController();
  const lookups = createLookupQueue({ getSource: () => source, getSignal: () => ending.signal, now });
  const known = new Map<string, LocalAircraftMetadata>();

  function apply(icao: string, callsign: string | null, answer: LookupAnswer & { found: true }): void {
    const metadata = known.get(icao) ?? {};
    if ('typeCode' in answer) {
      for (const name of ['typeCode', 'typeName', 'registration'] as const) {
        metadata[name] = answer[name].trim() || metadata[name];
      }
    } else {
      const { airline, origin, destination } = answer;
      metadata.airline = airline.trim() || metadata.airline;
      if (callsign && origin && destination) metadata.route = { callsign, origin, destination };
    }
    known.set(icao, metadata);
    if (known.size > MAX_REMEMBERED) known.delete(known.keys().next().value!);
    onChange();
  }

  return Object.freeze({
    get: (icao: string): LocalAircraftMetadata | null => known.get(icao) ?? null,
    request({ icao, callsign: given }: SdrAircraftRecord, { selected = false } = {}): void {
      if (!isAddress(icao)) return;
      const callsign = selected ? airlineCallsign(given) : null;
      const onFound = (answer: LookupAnswer & { found: true }) => apply(icao, callsign, answer);
      lookups.enqueue({ kind: 'type', id: icao }, onFound, selected);
      if (callsign) lookups.enqueue({ kind: 'route', id: callsign }, onFound, true);
    },
    dropWaiting: lookups.dropWaiting,
    destroy(): void {
      ending.abort();
      lookups.reset();
    },
  });
}
