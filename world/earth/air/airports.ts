import { readFileSync } from 'node:fs';
import { chance } from '../noise.ts';
import { type Spot, spotAt } from '../sphere.ts';

export interface Airport extends Spot {
  readonly icao: string;
  /** Three letters; empty where no airline flies. */
  readonly iata: string;
  readonly name: string;
  readonly town: string;
  /** Two letters. */
  readonly country: string;
  /** A hub of airlines, a small field, or an air base. */
  readonly kind: 'hub' | 'field' | 'base';
  /** In thousands, within 50 km. */
  readonly people: number;
  /** Above the sea, where the simulated ground lies. */
  readonly elevationM: number;
}

/** The airports with the most people round them first. They are real; their runways are not. */
export function allAirports(): readonly Airport[] {
  airports ??= readAirports();
  return airports;
}
let airports: Airport[] | undefined;

type Row = [
  string,
  string,
  string,
  string,
  string,
  lat: number,
  lon: number,
  Airport['kind'],
  people: number,
  m: number,
];

function readAirports(): Airport[] {
  const rows = JSON.parse(readFileSync(new URL('../packs/airports.json', import.meta.url), 'utf8')) as Row[];
  return rows.map(([icao, iata, name, town, country, lat, lon, kind, people, elevationM]) => {
    return { icao, iata, name, town, country, lat, lon, kind, people, elevationM };
  });
}

/** One of the two directions in which the runway is used, 0 to 180. */
export function runwayCourse({ lat, lon }: Spot): number {
  return 10 * Math.floor(18 * chance(Math.round(lat * 1e4), Math.round(lon * 1e4), 601));
}

/** A spot on the airfield, `alongM` down the runway from its middle and `acrossM` to its right. */
export const spotOnField = (airport: Spot, course: number, alongM: number, acrossM: number): Spot =>
  spotAt(spotAt(airport, course, alongM), course + 90, acrossM);
