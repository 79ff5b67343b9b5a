import type { Airport } from '../earth/air/airports.ts';
import { fleetOf, type Leg } from '../earth/air/fleet.ts';
import { chance } from '../earth/noise.ts';
import type { WorldService } from '../service.ts';

/** adsbdb: what an aircraft is, and where a flight goes. It doesn't know every one. */
export const adsbdb: WorldService = {
  name: 'adsbdb',
  settings: { ZLM_ADSBDB_URL: '/v0' },

  handle(_, path, { seed }) {
    const [, kind, key] = /^\/v0\/(aircraft|callsign)\/([A-Za-z0-9-]+)$/.exec(path) ?? [];
    if (!kind || !key) return Response.json({ response: 'invalid path' }, { status: 400 });
    return kind === 'aircraft' ? describeAircraft(key.toLowerCase(), seed) : describeRoute(key.toUpperCase(), seed);
  },
};

const unknown = (what: string) => Response.json({ response: `unknown ${what}` }, { status: 404 });

const countries = new Intl.DisplayNames(['en'], { type: 'region' });

function describeAircraft(key: string, seed: number): Response {
  const aircraft = fleetOf(seed).find(
    ({ address, registration }) => address === key || registration.toLowerCase() === key,
  );
  if (!aircraft || chance(aircraft.index, seed, 691) < 0.06) return unknown('aircraft');
  const { type, address, registration, register, operator, airline } = aircraft;
  return Response.json({
    response: {
      aircraft: {
        type: type.name,
        icao_type: type.code,
        manufacturer: type.maker,
        mode_s: address.toUpperCase(),
        registration,
        registered_owner_country_iso_name: register.country,
        registered_owner_country_name: register.name,
        registered_owner_operator_flag_code: airline?.icao ?? null,
        registered_owner: operator,
        url_photo: null,
        url_photo_thumbnail: null,
      },
    },
  });
}

function describeRoute(callsign: string, seed: number): Response {
  const aircraft = fleetOf(seed).find(
    ({ airline, round }) => airline && round.some((leg) => leg.callsign === callsign),
  );
  const leg = aircraft?.round.find((candidate) => candidate.callsign === callsign);
  if (!aircraft?.airline || !leg) return unknown('callsign');
  const { icao, iata, name, spoken, country } = aircraft.airline;
  return Response.json({
    response: {
      flightroute: {
        callsign,
        callsign_icao: callsign,
        callsign_iata: callsign.replace(icao, iata),
        airline: { name, icao, iata, country: countries.of(country), country_iso: country, callsign: spoken },
        origin: describeAirport(leg.from),
        destination: describeAirport(leg.to),
      },
    },
  });
}

function describeAirport({ icao, iata, name, town, country, lat, lon }: Leg['from'] & Airport) {
  return {
    country_iso_name: country,
    country_name: countries.of(country),
    elevation: 0,
    iata_code: iata,
    icao_code: icao,
    latitude: lat,
    longitude: lon,
    municipality: town,
    name,
  };
}
