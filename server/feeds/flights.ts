import {
  AIRCRAFT_AGGREGATOR,
  type Flights,
  type FlightTrack,
  type ReadsbAircraft,
  type StateVector,
} from '../../contract/flights.ts';
import { METRES_PER_FOOT, MPS_PER_KNOT } from '../../contract/units.ts';
import { HttpError } from '../http/httpError.ts';
import { type PackedJson, packedResponse, packJson } from '../http/packedJson.ts';
import { type Point, readPoint } from '../http/query.ts';
import { SECOND_MS } from '../upstream/upstream.ts';
import { UpstreamError } from '../upstream/upstreamError.ts';
import { aircraftRound, CIRCLE_NAUTICAL_MILES, type DayTrace, type ReadsbPicture, traceOf } from './adsbLol.ts';
import type { Feed } from './feed.ts';
import { readAddress } from './military.ts';
import { createOpenSky, type OpenSkyAuth } from './openSky.ts';

/** The worldwide snapshot waits no longer for the rows round the view. */
const REGION_PATIENCE_MS = 2 * SECOND_MS;

/** Civil aircraft: the whole world from OpenSky, with fresher rows round the view from the aggregator. */
export const flights: Feed = (services) => {
  const openSky = createOpenSky(services);
  const packed = new WeakMap<Flights, PackedJson>();
  const merged = new WeakMap<ReadsbPicture, { world: Flights; flights: Flights }>();

  /** Once for all callers who look at the same region. */
  function withRegion(world: Flights, region: ReadsbPicture | undefined): Flights {
    if (!region) return world;
    if (merged.get(region)?.world !== world) merged.set(region, { world, flights: mergeRegion(world, region) });
    return merged.get(region)!.flights;
  }

  async function getTrack(address: string): Promise<FlightTrack | null> {
    const track = await openSky.getTrack(address).catch(asUpstreamError);
    if (!(track instanceof UpstreamError) && track?.path.length) return track;
    const trace = await traceOf(services, address).catch(() => null);
    if (!trace && track instanceof UpstreamError) throw track;
    return trace && lastFlight(trace);
  }

  async function getFlights(point: Point | null): Promise<FlightsAnswer> {
    const [world, near] = await Promise.all([
      openSky.getStates().catch(asUpstreamError),
      point && aircraftRound(services, point, REGION_PATIENCE_MS).catch(() => null),
    ]);
    const failure = world instanceof UpstreamError ? world : world.failure;
    // A passing fault is no reason to let the rest of the world vanish for a minute.
    if (!(world instanceof UpstreamError) && failure?.fault !== 'refused') {
      return worldwide(withRegion(world.value, near?.value), failure);
    }
    if (point) {
      const region = near ?? (await aircraftRound(services, point).catch(() => null));
      if (region) return regional(region.value, failure!);
    }
    if (!(world instanceof UpstreamError)) return worldwide(world.value, failure);
    throw tellRefusal(world, openSky.auth);
  }

  return [
    {
      method: 'GET',
      path: '/api/flights',
      async handle(request) {
        const query = new URL(request.url).searchParams;
        const isPlace = query.has('lat') || query.has('lon');
        const { flights, headers } = await getFlights(isPlace ? readPoint(query) : null);
        const ageMs = flights.time === null ? null : Math.max(0, services.now() - flights.time * 1000);
        if (!packed.has(flights)) packed.set(flights, packJson({ ...flights }));
        return packedResponse(request, packed.get(flights)!, {
          headers: { ...headers, ...(ageMs !== null && { 'x-feed-age-ms': `${ageMs}` }) },
        });
      },
    },
    {
      method: 'GET',
      path: '/api/flights/track',
      timeLimitMs: 8 * SECOND_MS,
      async handle(request) {
        const address = readAddress(new URL(request.url).searchParams.get('icao24'));
        const track = await getTrack(address);
        if (!track?.path.length) throw new HttpError(404, 'Nobody has heard this aircraft lately.');
        return Response.json(track);
      },
    },
  ];
};

interface FlightsAnswer {
  readonly flights: Flights;
  readonly headers: Readonly<Record<string, string>>;
}

const worldwide = (flights: Flights, failure: UpstreamError | undefined): FlightsAnswer => ({
  flights,
  headers: {
    'x-flight-source': 'OpenSky Network',
    'x-flight-coverage': 'worldwide upstream snapshot',
    ...(failure && { 'x-flight-trouble': reasonOf(failure) }),
  },
});

/** The newer position wins. `time` stays the worldwide snapshot's, as most rows are that old. */
function mergeRegion({ time, states }: Flights, { takenAt, aircraft }: ReadsbPicture): Flights {
  const rows = new Map(states.map((row) => [row[0], row]));
  for (const craft of aircraft) {
    const fresh = toStateVector(craft, takenAt / 1000);
    const old = rows.get(craft.hex);
    if (!old) rows.set(craft.hex, fresh);
    else if (fresh[3]! > (old[3] ?? 0)) {
      const [id, callsign, , ...rest] = fresh;
      rows.set(id, [id, callsign ?? old[1], old[2], ...rest]); // only OpenSky tells the country
    }
  }
  return { time, states: [...rows.values()] };
}

function regional({ takenAt, aircraft }: ReadsbPicture, failure: UpstreamError): FlightsAnswer {
  const time = takenAt / 1000;
  const coverage = `regional fallback, ${CIRCLE_NAUTICAL_MILES} nautical miles around the view: ${reasonOf(failure)}`;
  return {
    flights: { time: Math.floor(time), states: aircraft.map((craft) => toStateVector(craft, time)) },
    headers: { 'x-flight-source': AIRCRAFT_AGGREGATOR, 'x-flight-coverage': coverage },
  };
}

function reasonOf({ status }: UpstreamError): string {
  if (status === 429) return "OpenSky's credits are used up";
  if (status === 401 || status === 400) return 'OpenSky refused the credentials';
  return status === 403 ? 'OpenSky refuses this server' : 'OpenSky does not answer';
}

const CATEGORIES = ['A1', 'A2', 'A3', 'A4', 'A5', 'A6', 'A7', 'B1', 'B2', 'B3', 'B4', '', 'B6'];

function toStateVector(craft: ReadsbAircraft, time: number): StateVector {
  const { hex, flight, lat, lon, alt_baro, alt_geom, gs, track, baro_rate, seen_pos, seen, category } = craft;
  const times = (value: number | undefined, factor: number) => (value === undefined ? null : rounded(value * factor));
  const index = category ? CATEGORIES.indexOf(category) : -1;
  return [
    hex,
    flight?.trim() || null,
    null,
    rounded(time - (seen_pos ?? 0)),
    rounded(time - (seen ?? 0)),
    lon,
    lat,
    alt_baro === 'ground' ? null : times(alt_baro, METRES_PER_FOOT),
    alt_baro === 'ground',
    times(gs, MPS_PER_KNOT),
    track ?? null,
    times(baro_rate, METRES_PER_FOOT / 60),
    null,
    times(alt_geom, METRES_PER_FOOT),
    null,
    null,
    null,
    index < 0 ? null : index + 2,
  ];
}

const rounded = (value: number) => Math.round(value * 100) / 100;

/** A trace holds the whole day. Silences say nothing: over the sea they last for hours. */
function lastFlight({ timestamp, trace, lastLegAfter }: DayTrace): FlightTrack {
  const leg = trace.filter(([after]) => after >= lastLegAfter);
  return {
    path: leg.map(([after, lat, lon, altitude]) => {
      const isOnGround = altitude === 'ground';
      return [timestamp + after, lat, lon, isOnGround ? null : rounded(altitude * METRES_PER_FOOT), null, isOnGround];
    }),
  };
}

function asUpstreamError(error: unknown): UpstreamError {
  if (error instanceof UpstreamError) return error;
  throw error;
}

function tellRefusal(failure: UpstreamError, { mode, reason }: OpenSkyAuth): Error {
  const { status = 0, retryAfterMs, message } = failure;
  const isDenied = [400, 401, 403].includes(status);
  if (!isDenied && status !== 429) return failure;
  const headers: Record<string, string> = {
    'x-opensky-auth-mode-used': mode,
    ...(isDenied && { 'x-opensky-auth-reason': reason }),
    'retry-after': String(Math.ceil((retryAfterMs || 60_000) / 1000)),
  };
  return new HttpError(isDenied ? 401 : 429, message, { headers, cause: failure });
}
