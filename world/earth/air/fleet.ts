/*
 * Builds all aircraft for a seed and gives each a round of legs to repeat. buildFleet passes one
 * add function to the steps for airlines, small aircraft and armed forces; they choose types,
 * airports and callsigns, while add sets index, address, registration and times. The choices come
 * from chance keyed by counters and fixed salts, so the order of steps and tables is part of the
 * result. Later wayOf gives a single flight its via points and cruise height, from the aircraft's
 * index and the flight's count.
 */
import { chance } from '../noise.ts';
import { courseTo, distanceM, type Spot, spotAt, turned } from '../sphere.ts';
import { massif } from '../terrain.ts';
import { type AircraftType, aircraftType } from './aircraftTypes.ts';
import { AIRLINES, type Airline } from './airlines.ts';
import { type Airport, allAirports } from './airports.ts';
import { hasRegister, type Register, registerOf, registration } from './registers.ts';

export interface Aircraft {
  /**
   * Place in the fleet's array. It also keys later draws, such as those for ways and squawks, so
   * an aircraft inserted early changes the behaviour of those after it.
   */
  readonly index: number;
  /** 24 bits in six hexadecimal digits. */
  readonly address: string;
  readonly registration: string;
  readonly register: Register;
  readonly type: AircraftType;
  readonly operator: string;
  readonly airline: Airline | null;
  readonly isMilitary: boolean;
  /** It flies these again and again, for ever. */
  readonly round: readonly Leg[];
  /**
   * The end of the last leg, standing time included, after which the round starts again.
   */
  readonly roundS: number;
}

export interface Leg {
  readonly callsign: string;
  readonly from: Airport;
  readonly to: Airport;
  /** From the beginning of the round to that of the next leg, standing time included. */
  readonly startS: number;
  readonly lengthS: number;
  readonly task: Task;
}

/** What the way between the two airports is like. */
type Task = 'transport' | 'tour' | 'watch';

/** All aircraft of an Earth; the same for the same seed. */
export function fleetOf(seed: number): readonly Aircraft[] {
  const fleet = fleets.get(seed) ?? buildFleet(seed);
  fleets.set(seed, fleet);
  return fleet;
}
const fleets = new Map<number, readonly Aircraft[]>();

function buildFleet(seed: number): Aircraft[] {
  const fleet: Aircraft[] = [];
  // Last number given out in each book; a country has one book for civil and one for military
  // aircraft.
  const taken = new Map<string, number>();
  const add: Add = ({ country, type, operator, airline = null, isMilitary = false, legs }) => {
    const index = fleet.length;
    const register = registerOf(country);
    const book = `${country}${isMilitary}`;
    // Moves on by 1 to 3, so numbers leave gaps but do not repeat within a book. After 10, a
    // chance of 0.5 gives 10 + 1 + 1 = 12.
    const number = (taken.get(book) ?? 0) + 1 + Math.floor(3 * chance(index, seed, 611));
    taken.set(book, number);
    const first = isMilitary ? register.firstMilitaryAddress : register.firstAddress;
    // There must be at least one leg, as roundS is read from the last one.
    const round = timed(legs, aircraftType(type));
    fleet.push({
      index,
      // Now and then two transponders were given one address by mistake.
      address: index % 997 === 996 ? fleet[index - 1]!.address : (first + number).toString(16).padStart(6, '0'),
      registration: isMilitary ? `${String(number).padStart(2, '0')}-${1000 + index}` : registration(register, number),
      register,
      type: aircraftType(type),
      operator,
      airline,
      isMilitary,
      round,
      roundS: round.at(-1)!.startS + round.at(-1)!.lengthS,
    });
  };
  for (const airline of AIRLINES) addAirline(airline, seed, add);
  addSmallAircraft(seed, add);
  addForces(seed, add);
  return fleet;
}

interface Order {
  country: string;
  type: string;
  operator: string;
  airline?: Airline | null;
  isMilitary?: boolean;
  legs: readonly Omit<Leg, 'startS' | 'lengthS'>[];
}

type Add = (order: Order) => void;

/**
 * Lays the legs end to end, each with its standing time. Lengths of 6000 and 7000 s give starts of
 * 0 and 6000, and a round of 13,000 s.
 */
function timed(legs: Order['legs'], type: AircraftType): Leg[] {
  let startS = 0;
  return legs.map((leg) => {
    const lengthS = roughDurationS(leg, type) + (leg.task === 'transport' ? 45 : 90) * 60;
    startS += lengthS;
    return { ...leg, startS: startS - lengthS, lengthS };
  });
}

/** A little more than it can take. */
function roughDurationS({ from, to, task }: Omit<Leg, 'startS' | 'lengthS'>, { cruiseMps }: AircraftType): number {
  if (task === 'watch') return WATCH_S + 3600;
  if (task === 'tour') return TOUR_S + 1200;
  // Forty minutes for taxiing, climb and descent, then a way 6 % longer at 95 % of cruise speed.
  // For 1000 km at 231 m/s that is 2400 + 4830, about 7230 s.
  return 2400 + (1.06 * distanceM(from, to)) / (0.95 * cruiseMps);
}

// --- Airlines

const RANGE_M: Readonly<Record<string, readonly [least: number, most: number]>> = {
  A2: [90_000, 900_000],
  A3: [250_000, 4_500_000],
  A5: [1_500_000, 13_000_000],
};

function addAirline(airline: Airline, seed: number, add: Add): void {
  const hubs = airline.hubs.map((iata) => allAirports().find((airport) => airport.iata === iata)!);
  // Aircraft with the same hub and category share one sorted list, which saves measuring and
  // sorting all the hubs again for each of them.
  const waysFrom = new Map<string, Airport[]>();
  for (let i = 0; i < airline.aircraft; i++) {
    // The second and third letters of the code set airlines apart; the first is Z for all of them
    // and would add nothing.
    const luck = (salt: number) => chance(i, seed, salt + airline.icao.charCodeAt(1) * 31 + airline.icao.charCodeAt(2));
    // The power pulls draws towards the first hub: with five hubs it gets about 32 % instead of 20
    // %.
    const hub = hubs[Math.floor(hubs.length * luck(621) ** 1.4)]!;
    const type = airline.types[Math.floor(airline.types.length * luck(622))]!;
    const { category } = aircraftType(type);
    const key = hub.iata + category;
    const ways = waysFrom.get(key) ?? destinations(hub, category);
    waysFrom.set(key, ways);
    const turns = category === 'A5' ? 1 : 2;
    const legs = Array.from({ length: turns }, (_, turn) => {
      const there = ways[Math.floor(ways.length * luck(623 + turn) ** 2)]!;
      // Each aircraft has a block of four numbers, so callsigns do not repeat within an airline.
      // For i = 3 the turns go out as 112 and 114 and come back as 113 and 115.
      const number = 100 + 4 * i + 2 * turn;
      return [
        { callsign: `${airline.icao}${number}`, from: hub, to: there, task: 'transport' as const },
        { callsign: `${airline.icao}${number + 1}`, from: there, to: hub, task: 'transport' as const },
      ];
    }).flat();
    add({ country: airline.country, type, operator: airline.name, airline, legs });
  }
}

/** Those that many people want to reach come first. */
function destinations(hub: Airport, category: string): Airport[] {
  // Only A2, A3 and A5 have a range; an airline type of another category would fail here.
  const [least, most] = RANGE_M[category]!;
  const others = allAirports()
    .filter((airport) => airport.kind === 'hub' && airport !== hub)
    .map((airport) => ({ airport, distance: distanceM(hub, airport) }));
  // Widens the range for a remote hub: if the nearest other hub is 3000 km away, an A3 may go 6000
  // km instead of 4500.
  const nearest = Math.min(...others.map(({ distance }) => distance));
  return others
    .filter(({ distance }) => distance > least && distance < Math.max(most, 2 * nearest))
    .sort((a, b) => attraction(b) - attraction(a))
    .map(({ airport }) => airport);
}

/**
 * People count by their square root, and the 400 km keep very near places from winning outright.
 * With 8000 thousand people at 600 km it gives 90 / 1,000,000, less than 2400 thousand at 100 km
 * with 50 / 500,000.
 */
const attraction = ({ airport, distance }: { airport: Airport; distance: number }) =>
  Math.sqrt(airport.people + 100) / (distance + 400_000);

// --- Small aircraft

const SMALL_TYPES = 'C172 C172 C172 P28A SR22 DA42 PC12 DUOD B06 EC35 A139 C25A CL35 GLF6'.split(' ');

function addSmallAircraft(seed: number, add: Add): void {
  const fields = allAirports().filter(({ kind, country }) => kind !== 'base' && hasRegister(country));
  for (const [i, field] of fields.entries()) {
    // Most people who fly for pleasure live in these countries; and the camera starts in Texas.
    const isNearStart = distanceM(field, { lat: 30.27, lon: -97.74 }) < 160_000;
    const count = isNearStart ? 4 : /US|CA|GB|DE|FR|AU/.test(field.country) ? 2 : 1;
    for (let j = 0; j < count; j++) {
      // j stays below 8, so adding seed * 8 keeps the draws of different seeds apart.
      const type = SMALL_TYPES[Math.floor(SMALL_TYPES.length * chance(i, j + seed * 8, 631))]!;
      const { code, category, cruiseMps } = aircraftType(type);
      const isJet = cruiseMps > 200;
      const { prefix } = registerOf(field.country);
      const callsign = `${prefix.replace('-', '')}${code === 'A139' ? 'RSC' : 'XY'}${10 + j}${i % 10}`;
      const there = isJet ? fields[Math.floor(fields.length * chance(i, j, 632))]! : field;
      const isFar = distanceM(field, there) < 9_000_000;
      // A jet that draws its own field, or one 9000 km away or more, makes a tour like the others.
      const legs: Order['legs'] =
        isJet && isFar && there !== field
          ? [
              { callsign, from: field, to: there, task: 'transport' },
              { callsign, from: there, to: field, task: 'transport' },
            ]
          : [{ callsign, from: field, to: field, task: 'tour' }];
      add({
        country: field.country,
        type,
        operator: category === 'A7' ? `${field.town} Rotors` : 'Private owner',
        legs,
      });
    }
  }
}

// --- Armed forces

const FORCES = 'C17 C130 C130 A400 K35R K35R E3TF F16 F16 H60 H60 Q9'.split(' ');

function addForces(seed: number, add: Add): void {
  const bases = allAirports().filter(({ kind, country }) => kind === 'base' && hasRegister(country));
  for (const [i, base] of bases.entries()) {
    for (let j = 0; j < (base.country === 'US' ? 4 : 2); j++) {
      const type = FORCES[Math.floor(FORCES.length * chance(i, j + seed * 8, 641))]!;
      const task: Task = /K35R|E3TF|Q9/.test(type) ? 'watch' : /F16|H60/.test(type) ? 'tour' : 'transport';
      // Spreads the partners over the list without a draw. It can land on the base itself, and
      // then the return leg is left out below.
      const there = task === 'transport' ? bases[(i * 7 + j * 31 + 11) % bases.length]! : base;
      const callsign = `${FORCE_WORDS[(i + j) % FORCE_WORDS.length]}${10 + ((i * 4 + j) % 90)}`;
      const legs: Order['legs'] = [
        { callsign, from: base, to: there, task },
        ...(there === base ? [] : [{ callsign, from: there, to: base, task }]),
      ];
      const operator = `${registerOf(base.country).name} Air Force`;
      add({ country: base.country, type, operator, isMilitary: true, legs });
    }
  }
}

const FORCE_WORDS = 'ANVIL BISON COBALT DRAKE EMBER FALCO GRANIT HUSKY IRON JOKER KNIFE LANCE'.split(' ');

// --- The way between

const TOUR_S = 3000;
/**
 * Used both for the leg's length and for the number of laps, so the two change together.
 */
const WATCH_S = 6 * 3600;

export interface Way {
  readonly via: readonly Spot[];
  readonly cruiseM: number;
}

/** Each flight goes a little differently: `flight` counts them. */
export function wayOf({ index, type }: Aircraft, { from, to, task }: Leg, flight: number): Way {
  // Each flight has 32 draws to itself; an i of 32 or more would reuse those of the next flight.
  const luck = (i: number) => chance(index, flight * 32 + i, 651);
  if (task === 'transport') {
    const wayM = distanceM(from, to);
    // One point for about every 500 km, from 1 to 12. A way of 1700 km gets 3, at 425, 850 and
    // 1275 km.
    const count = Math.max(1, Math.min(12, Math.round(wayM / 500_000)));
    const course = courseTo(from, to);
    // Beacons lie a little beside the straight line.
    const via = Array.from({ length: count }, (_, i) => {
      const on = spotAt(from, course, (wayM * (i + 1)) / (count + 1));
      return spotAt(on, turned(courseTo(on, to) + 90), (luck(i) - 0.5) * Math.min(80_000, 0.12 * wayM));
    });
    return { via, cruiseM: flightLevel(type.ceilingM * (0.82 + 0.16 * luck(20)), courseTo(from, to)) };
  }
  if (task === 'watch') {
    const station = spotAt(from, 360 * luck(0), 150_000 + 250_000 * luck(1));
    const axis = 360 * luck(2);
    // Once round a rectangle of 80 by 30 km. It must follow the 40 and 15 km offsets below, or the
    // laps no longer fill the time.
    const lapM = 220_000;
    // What remains of the watch after flying out and back. At 205 m/s with the station 250 km
    // away, (4,428,000 - 500,000) / 220,000 gives 17 laps.
    const laps = Math.floor((WATCH_S * type.cruiseMps - 2 * distanceM(from, station)) / lapM);
    const lap = [spotAt(station, axis, 40_000), spotAt(station, axis + 180, 40_000)].flatMap((end, i) => {
      const corners = [spotAt(end, axis + 90, 15_000), spotAt(end, axis - 90, 15_000)];
      // The far end is taken in reverse, so that the path goes round the rectangle instead of
      // crossing it.
      return i ? corners.toReversed() : corners;
    });
    return { via: Array.from({ length: Math.max(1, laps) }, () => lap).flat(), cruiseM: type.ceilingM * 0.9 };
  }
  const reachM = Math.min(90_000, (TOUR_S * type.cruiseMps) / 7);
  const start = 360 * luck(0);
  const via = [0, 1, 2, 3].map((i) => spotAt(from, start + 75 * i, reachM * (0.35 + 0.65 * luck(i + 1))));
  const groundM = Math.max(...[from, ...via].map(({ lat, lon }) => groundTopM(lat, lon)));
  // For a C172 this is 250 + 750 = 1000 m above the highest ground estimated at the field and the
  // corners.
  return { via, cruiseM: Math.min(type.ceilingM + groundM, groundM + 250 + 0.25 * type.ceilingM) };
}

/** Eastwards odd thousands of feet, westwards even ones. */
function flightLevel(heightM: number, course: number): number {
  // Rounds down, so the result does not exceed the height asked for. 10,500 m is 34 thousand feet:
  // westwards it stays 34, eastwards it becomes 33.
  const thousands = Math.floor(heightM / 304.8);
  return 304.8 * (thousands - ((thousands + (course < 180 ? 1 : 0)) % 2));
}

function groundTopM(lat: number, lon: number): number {
  const { meanM, roughnessM } = massif(lat, lon);
  return meanM + 1.5 * roughnessM;
}
