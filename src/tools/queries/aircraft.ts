import type { AircraftType, FlightRoute } from '../../../contract/flights.ts';
import { LiveSourceError } from '../../app/sources/liveSource.ts';
import type { AircraftContact } from '../../layers/aircraft/contacts.ts';
import { capitalized } from '../../lib/capitalized.ts';
import { ToolError } from '../runtime/toolError.ts';
import { areaCenter, pointOf, resolveArea } from './shared/areas.ts';
import { describeTrack, feedMeta } from './shared/contactFeeds.ts';
import { type QueryContext, queryTool } from './shared/queryTool.ts';
import {
  askAll,
  capRows,
  exactlyOne,
  isoTime,
  nearestRows,
  roundPoint,
  roundTo,
  STALE_NOTE,
  sentence,
} from './shared/results.ts';
import { layerView, toolView } from './shared/views.ts';

const NO_MILITARY_FEED = 'The military aircraft feed is not available here';

export const aircraftInArea = queryTool('aircraft_in_area', ['aircraft'], async (args, context) => {
  const { military, airborne_only, min_altitude_m = -Infinity, max_altitude_m = Infinity } = args;
  const { services, signal } = context;
  const area = await resolveArea(args.area, context);
  const { lat, lon } = areaCenter(area);
  const snapshot = await aircraftFeed(services, military).getSnapshot({ latitude: lat, longitude: lon }, { signal });
  const wanted = snapshot.records.filter((contact) => {
    const altitudeM = altitudeOf(contact) ?? 0;
    return !(airborne_only && contact.onGround) && altitudeM >= min_altitude_m && altitudeM <= max_altitude_m;
  });
  const rows = nearestRows(area, wanted, { at: pointOf, row: aircraftRow });
  return {
    summary: sentence(
      `${rows.length} ${military ? 'military aircraft' : 'aircraft'} in ${area.label}`,
      /regional/i.test(snapshot.coverage) && `regional feed: ${snapshot.coverage}`,
      snapshot.freshness === 'stale' && STALE_NOTE,
    ),
    data: {
      view: layerView(services, military ? 'military' : 'flights', area),
      ...capRows(rows, args.limit),
      ...feedMeta(snapshot),
    },
  };
});

export const findAircraft = queryTool('find_aircraft', ['aircraft'], async (args, { services, signal }) => {
  const [key, value] = exactlyOne(args, 'callsign', 'icao24', 'registration');
  const needle = value.trim().toUpperCase();
  // The civil feed knows no registrations.
  const names = [...(key === 'registration' ? [] : ['civil']), ...(services.military ? ['military'] : [])];
  if (names.length === 0) throw new ToolError('unavailable', NO_MILITARY_FEED);
  const outcomes = await askAll(names, signal, (name) =>
    aircraftFeed(services, name === 'military').getSnapshot({}, { signal }),
  );
  const answered = outcomes.flatMap(({ feed, value }) => (value ? [{ feed, snapshot: value }] : []));
  if (answered.length === 0) throw outcomes[0]!.failure;

  const matches = new Map<string, { feed: string; contact: AircraftContact }>();
  for (const { feed, snapshot } of answered) {
    for (const contact of snapshot.records) {
      const isMatch = contact[key === 'icao24' ? 'id' : key]?.trim().toUpperCase() === needle;
      if (isMatch && !matches.has(contact.id)) matches.set(contact.id, { feed, contact });
    }
  }
  const found = [...matches.values()];
  const only = found.length === 1 ? found[0]! : null;
  const failed = outcomes.filter(({ value }) => !value).map(({ feed }) => feed);
  const stale = answered.filter(({ snapshot }) => snapshot.freshness === 'stale').map(({ feed }) => feed);
  const regional = answered.find(({ snapshot }) => /regional/i.test(snapshot.coverage));
  const sentences = [
    found.length > 0
      ? `Found ${found.length} aircraft with ${key} ${needle}.`
      : `No aircraft with ${key} ${needle} is currently reported.`,
    failed.length > 0 && `The ${failed.join(' and ')} feed did not answer.`,
    stale.length > 0 && `The ${stale.join(' and ')} feed data may be stale.`,
    found.length === 0 && regional && `The ${regional.feed} feed covers only one region right now.`,
  ];
  return {
    summary: sentences.filter(Boolean).join(' '),
    data: {
      view:
        only &&
        toolView(services, { point: pointOf(only.contact), follow: follow(only.contact.id, only.feed === 'military') }),
      ...capRows(
        found.map(({ contact }) => aircraftRow(contact)),
        args.limit,
      ),
      unavailable_feeds: failed,
      stale_feeds: stale,
      feeds: answered.map(({ feed, snapshot }) => ({ feed, ...feedMeta(snapshot) })),
    },
  };
});

export const getAircraftTrack = queryTool('get_aircraft_track', ['aircraft'], async (args, { services, signal }) => {
  const icao24 = args.icao24.toLowerCase();
  const { records } = await aircraftFeed(services, args.military)
    .getTrack(icao24, { signal })
    .catch((cause: unknown) => {
      if (cause instanceof LiveSourceError && cause.status === 404) return { records: [] };
      throw cause;
    });
  const { summary, newest, track } = describeTrack(icao24, records, ({ baroAltitudeM, onGround }) => ({
    altitude_m: roundTo(baroAltitudeM, 0),
    on_ground: onGround,
  }));
  const view = newest && toolView(services, { point: newest, follow: follow(icao24, args.military) });
  return { summary, data: { view, icao24, ...track } };
});

export const getAircraftInfo = queryTool('get_aircraft_info', ['aircraft'], async (args, { services, signal }) => {
  const [icao24, callsign] = [args.icao24?.toLowerCase(), args.callsign?.toUpperCase()];
  if (!icao24 && !callsign) throw new ToolError('invalid_arguments', 'Give icao24, callsign or both');
  const ask = (kind: 'type' | 'route', id?: string) =>
    id ? services.aircraft.getEnrichment({ kind, id }, { signal }) : null;
  const [type, flight] = (await Promise.all([ask('type', icao24), ask('route', callsign)])) as [
    AircraftType | null,
    FlightRoute | null,
  ];

  const aircraft = type?.found
    ? {
        icao24,
        type_code: type.typeCode || null,
        type_name: type.typeName || null,
        registration: type.registration || null,
      }
    : null;
  const route = flight?.found
    ? {
        callsign,
        airline: flight.airline || null,
        origin: airportRow(flight.origin),
        destination: airportRow(flight.destination),
      }
    : null;
  const typeText = aircraft
    ? `aircraft ${icao24} is ${aircraft.type_name ?? aircraft.type_code ?? 'an aircraft of unknown type'}${inBrackets(aircraft.registration)}`
    : `no type is known for ${icao24}`;
  const routeText = route
    ? `flight ${callsign} flies ${airportName(route.origin)} to ${airportName(route.destination)}${inBrackets(route.airline)}`
    : `no route is known for ${callsign}`;
  const parts = [icao24 && typeText, callsign && routeText];
  return { summary: `${capitalized(parts.filter(Boolean).join('; '))}.`, data: { aircraft, route } };
});

function aircraftFeed(services: QueryContext<'aircraft'>['services'], military = false) {
  const feed = military ? services.military : services.aircraft;
  if (!feed) throw new ToolError('unsupported', NO_MILITARY_FEED);
  return feed;
}

function aircraftRow(contact: AircraftContact) {
  return {
    id: contact.id,
    callsign: contact.callsign || null,
    ...roundPoint(pointOf(contact)),
    altitude_m: roundTo(altitudeOf(contact), 0),
    on_ground: contact.onGround,
    speed_mps: roundTo(contact.speedMps, 1),
    course_deg: roundTo(contact.courseDeg, 0),
    vertical_rate_mps: roundTo(contact.verticalRateMps, 1),
    type_code: contact.typeCode || null,
    registration: contact.registration || null,
    operator: contact.operator || null,
    origin_country: contact.originCountry || null,
    last_contact: isoTime(contact.contactTimeMs ?? contact.positionTimeMs),
  };
}

function altitudeOf({ baroAltitudeM, ellipsoidAltitudeM }: AircraftContact): number | null {
  return baroAltitudeM ?? ellipsoidAltitudeM;
}

function follow(id: string, military = false) {
  return { kind: military ? 'military_aircraft' : 'aircraft', id } as const;
}

function airportRow(
  airport?: { code?: string | null; name?: string | null; lat?: number | null; lon?: number | null } | null,
) {
  return airport
    ? { code: airport.code || null, name: airport.name || null, lat: airport.lat ?? null, lon: airport.lon ?? null }
    : null;
}

function airportName(airport: ReturnType<typeof airportRow>): string {
  return airport?.code ?? airport?.name ?? 'an unknown airport';
}

function inBrackets(text: string | null): string {
  return text ? ` (${text})` : '';
}
