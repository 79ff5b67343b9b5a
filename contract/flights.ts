/** The community network that lists military aircraft, and all aircraft round a place when OpenSky fails. */
export const AIRCRAFT_AGGREGATOR = 'adsb.lol';

/** The page's layers of aircraft that come from the network. They look and behave alike. */
export const AIRCRAFT_LAYERS = ['flights', 'military'] as const;

/** `/api/flights`: each address once, and only with a position. Times are seconds since 1970. */
export interface Flights {
  /** When the picture was taken. */
  readonly time: number | null;
  readonly states: readonly StateVector[];
}

export type StateVector = readonly [
  icao24: string,
  callsign: string | null,
  country: string | null,
  positionAt: number | null,
  contactAt: number | null,
  lon: number,
  lat: number,
  baroAltM: number | null,
  onGround: boolean,
  speedMps: number | null,
  trackDeg: number | null,
  climbMps: number | null,
  sensors: unknown,
  geoAltM: number | null,
  squawk: unknown,
  spi: unknown,
  positionSource: unknown,
  /** 2–7 by weight, 8 rotorcraft, 9 glider, 10 balloon, 11 parachutist, 12 ultralight, 14 drone, 16–20 on the ground. */
  category: number | null,
];

/** `/api/flights/track`, oldest first. */
export interface FlightTrack {
  readonly path: readonly (readonly [
    at: number,
    lat: number,
    lon: number,
    baroAltM: number | null,
    trackDeg: number | null,
    onGround: boolean,
  ])[];
}

/** `/api/military`. What is unknown is left out. */
export interface MilitaryAircraft {
  readonly ac: readonly ReadsbAircraft[];
}

/** An aircraft as the receiver software readsb describes it. */
export interface ReadsbAircraft {
  readonly hex: string;
  readonly flight?: string;
  readonly lat: number;
  readonly lon: number;
  /** Feet. */
  readonly alt_baro?: number | 'ground';
  readonly alt_geom?: number;
  /** Knots. */
  readonly gs?: number;
  readonly track?: number;
  /** Feet a minute. */
  readonly baro_rate?: number;
  /** Seconds since the position, and since any message, when the picture was taken. */
  readonly seen_pos?: number;
  readonly seen?: number;
  readonly category?: string;
  /** Type designator, registration, operator. */
  readonly t?: string;
  readonly r?: string;
  readonly ownOp?: string;
}

/** `/api/military/track`, oldest first. */
export interface MilitaryTrack {
  /** Seconds since 1970, from which the rows count. */
  readonly timestamp: number;
  readonly trace: readonly (readonly [secondsAfter: number, lat: number, lon: number, altFt: number | 'ground'])[];
}

/** `/api/adsbdb/type/<icao24>` */
export type AircraftType =
  | { readonly found: false }
  | { readonly found: true; readonly typeCode: string; readonly typeName: string; readonly registration: string };

/** `/api/adsbdb/route/<CALLSIGN>` */
export type FlightRoute =
  | { readonly found: false }
  | {
      readonly found: true;
      readonly airline: string;
      readonly origin: RouteAirport | null;
      readonly destination: RouteAirport | null;
    };

export interface RouteAirport {
  /** The three letters on tickets, else the four of pilots. */
  readonly code: string;
  readonly name: string;
  readonly lat: number;
  readonly lon: number;
}
