import * as v from 'valibot';
import type { AircraftType, FlightRoute, RouteAirport } from '../../contract/flights.ts';
import { HttpError } from '../http/httpError.ts';
import { DAY_MS, type UpstreamAnswer, type UpstreamCall } from '../upstream/upstream.ts';
import type { Feed } from './feed.ts';
import { readAddress } from './military.ts';

/** What an aircraft is, and where a flight goes. The page asks once for each, whatever comes back. */
export const adsbdb: Feed = ({ settings, upstream }) => {
  const lookUp = <T extends { found: boolean }>(path: string, read: UpstreamCall<T | typeof UNKNOWN>['read']) => ({
    url: `${settings.addresses.adsbdb}/${path}`,
    accept: [404],
    retry: true,
    read: (answer: UpstreamAnswer) => (answer.status === 404 ? UNKNOWN : read(answer)),
  });

  return [
    {
      method: 'GET',
      path: '/api/adsbdb/type/:icao24',
      async handle(_, { segments }) {
        const call = {
          ...lookUp(`aircraft/${readAddress(segments.icao24)}`, readType),
          staleMs: 60 * DAY_MS,
          disk: true,
        };
        const known = await upstream.get({ ...call, freshMs: 30 * DAY_MS });
        // It learns new aircraft all the time.
        const { value } = known.value.found ? known : await upstream.get({ ...call, freshMs: DAY_MS });
        return Response.json(value);
      },
    },
    {
      method: 'GET',
      path: '/api/adsbdb/route/:callsign',
      async handle(_, { segments }) {
        const callsign = segments.callsign!.toUpperCase();
        if (!/^[A-Z0-9]{2,8}$/.test(callsign))
          throw new HttpError(400, 'A callsign has two to eight letters and digits.');
        // In memory only: their licence forbids copies.
        const { value } = await upstream.get({ ...lookUp(`callsign/${callsign}`, readRoute), freshMs: DAY_MS });
        return Response.json(value);
      },
    },
  ];
};

const UNKNOWN = { found: false } as const;

const text = v.fallback(v.string(), '');

const Aircraft = v.object({
  response: v.object({ aircraft: v.object({ type: text, icao_type: text, manufacturer: text, registration: text }) }),
});

function readType(answer: UpstreamAnswer): AircraftType {
  const { type, icao_type, manufacturer, registration } = v.parse(Aircraft, answer.json()).response.aircraft;
  const typeName = type.startsWith(manufacturer) ? type : `${manufacturer} ${type}`.trim();
  return { found: true, typeCode: icao_type, typeName, registration };
}

const Airport = v.fallback(
  v.nullable(
    v.object({
      iata_code: text,
      icao_code: text,
      name: text,
      latitude: v.number(),
      longitude: v.number(),
    }),
  ),
  null,
);

const Route = v.object({
  response: v.object({
    flightroute: v.object({
      airline: v.fallback(v.object({ name: text }), { name: '' }),
      origin: Airport,
      destination: Airport,
    }),
  }),
});

function readRoute(answer: UpstreamAnswer): FlightRoute {
  const { airline, origin, destination } = v.parse(Route, answer.json()).response.flightroute;
  return { found: true, airline: airline.name, origin: readAirport(origin), destination: readAirport(destination) };
}

function readAirport(airport: v.InferOutput<typeof Airport>): RouteAirport | null {
  if (!airport) return null;
  const { iata_code, icao_code, name, latitude: lat, longitude: lon } = airport;
  return { code: iata_code || icao_code, name, lat, lon };
}
