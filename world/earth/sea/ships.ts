/*
 * Builds a fixed fleet from a file of sea lanes and works out where a ship is at a given moment.
 * `createShips` draws kind, name, speed and phase from the ship's index and the seed. `shipAt`
 * needs only that record and a time, and treats the lane as a loop of twice its length: out, then
 * back along the same line.
 */
import { readFileSync } from 'node:fs';
import { bearingDeg, destinationOf, type LatLon } from '../../../contract/geo.ts';
import { MPS_PER_KNOT } from '../../../contract/units.ts';
import { chance } from '../noise.ts';

/** A straight stretch of water. */
export type SeaLane = readonly [lat: number, lon: number, course: number, lengthKm: number, port: string];

export interface Ship {
  /**
   * The index fills the last six digits from 100000 up, so numbers stay distinct whichever country
   * digits are drawn.
   */
  readonly mmsi: number;
  readonly name: string;
  /** The AIS ship-type code. */
  readonly type: number;
  /** Small craft send class B messages. */
  readonly isSmall: boolean;
  /**
   * NFD splits accents from their letters, so the filter drops only the accent: Ålesund becomes
   * ALESUND. Cut to 20 characters.
   */
  readonly destination: string;
  readonly knots: number;
  readonly lane: SeaLane;
  /** How much of the way there and back it had sailed in 1970. */
  readonly phase: number;
}

const SHIPS_PER_LANE = 4;
const COUNTRY_DIGITS = [211, 219, 232, 244, 257, 311, 351, 366, 413, 431, 538, 563, 636];
const FIRST_WORDS = 'NORDIC PACIFIC GOLDEN SILVER OCEAN CAPE BLUE ROYAL AMBER POLAR CORAL GRAND EASTERN'.split(' ');
const SECOND_WORDS = 'TRADER STAR SPIRIT DAWN HERON VOYAGER PEARL WIND HORIZON PIONEER TERN BAY MERIDIAN'.split(' ');
/** Type code and usual speed in knots. */
const COASTAL_KINDS = [
  [30, 7],
  [52, 9],
  [50, 16],
  [60, 19],
  [36, 5],
  [37, 11],
  [70, 11],
  [80, 0],
] as const;
const SEAGOING_KINDS = [
  [70, 14],
  [71, 20],
  [79, 12],
  [80, 13],
  [84, 17],
  [69, 21],
  [30, 8],
] as const;

/** Some four thousand ships, each sailing up and down one lane. */
export function createShips(seed: number): Ship[] {
  const lanes = JSON.parse(readFileSync(new URL('../packs/seaLanes.json', import.meta.url), 'utf8')) as SeaLane[];
  return Array.from({ length: lanes.length * SHIPS_PER_LANE }, (_, index) => {
    // Each trait has its own salt, so one draw doesn't decide another.
    const pick = <Item>(items: readonly Item[], salt: number) =>
      items[Math.floor(chance(index, seed, salt) * items.length)]!;
    const lane = lanes[index % lanes.length]!;
    // Lanes under 100 km get coastal kinds. The usual speed is then scaled by 0.85 to 1.15: 14
    // knots gives 11.9 to 16.1.
    const [type, knots] = pick<readonly [number, number]>(lane[3] < 100 ? COASTAL_KINDS : SEAGOING_KINDS, 1);
    return {
      mmsi: pick(COUNTRY_DIGITS, 2) * 1_000_000 + 100_000 + index,
      name: `${pick(FIRST_WORDS, 3)} ${pick(SECOND_WORDS, 4)}`,
      type,
      isSmall: type === 36 || type === 37,
      destination: lane[4]
        .normalize('NFD')
        .replace(/[^\w ]/g, '')
        .toUpperCase()
        .slice(0, 20),
      knots: Math.round(knots * (8.5 + 3 * chance(index, seed, 5))) / 10,
      lane,
      phase: chance(index, seed, 6),
    };
  });
}

/** A ship's place is a function of the time alone. */
export function shipAt({ lane, knots, phase }: Ship, timeMs: number): LatLon & { readonly course: number } {
  const [lat, lon, laneCourse, lengthKm] = lane;
  const lengthM = lengthKm * 1000;
  // On a 100 km lane, phase 0.75 starts at 150 km of 200, which is 50 km from the lane's start and
  // homeward bound.
  const sailedM = (phase * 2 * lengthM + (knots * MPS_PER_KNOT * timeMs) / 1000) % (2 * lengthM);
  const isOutbound = sailedM < lengthM;
  const alongM = isOutbound ? sailedM : 2 * lengthM - sailedM;
  const here = destinationOf(lat, lon, laneCourse, alongM);
  // A point 100 m further on in the direction of travel gives the course here, which turns round
  // on the way back.
  const ahead = destinationOf(lat, lon, laneCourse, alongM + (isOutbound ? 100 : -100));
  return { ...here, course: bearingDeg(here.lat, here.lon, ahead.lat, ahead.lon) };
}
