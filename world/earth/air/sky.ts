import { chance } from '../noise.ts';
import { type Aircraft, type Leg, wayOf } from './fleet.ts';
import { createFlight, type Flight, type Motion } from './flight.ts';

/** One aircraft at one moment, whether or not anybody hears it. */
export interface Moment extends Motion {
  readonly aircraft: Aircraft;
  readonly leg: Leg;
  /** Seconds since 1970: when this flight left its stand, and when it reaches the next. */
  readonly startedS: number;
  readonly endsS: number;
}

/** Null while it stands with everything switched off. Any moment can be asked for, past or future. */
export function aircraftAt(aircraft: Aircraft, timeS: number): Moment | null {
  const shifted = timeS + aircraft.roundS * chance(aircraft.index, 1, 661);
  const round = Math.floor(shifted / aircraft.roundS);
  const intoRoundS = shifted - round * aircraft.roundS;
  const legIndex = aircraft.round.findLastIndex(({ startS }) => startS <= intoRoundS);
  const leg = aircraft.round[legIndex]!;
  const number = round * aircraft.round.length + legIndex;
  const delayS = SWITCHED_ON_S + 900 * chance(aircraft.index, number, 662) ** 3;
  const flownS = intoRoundS - leg.startS - delayS;
  if (flownS < -SWITCHED_ON_S) return null;
  const flight = flightOf(aircraft, leg, number);
  if (flownS > flight.durationS + SWITCHED_ON_S) return null;
  const startedS = timeS - flownS;
  return { ...flight.at(flownS), aircraft, leg, startedS, endsS: startedS + flight.durationS };
}

/** Before it leaves, and after it has arrived. */
const SWITCHED_ON_S = 120;

const MAX_FLIGHTS = 15_000;
const flights = new Map<string, Flight>();

function flightOf(aircraft: Aircraft, leg: Leg, number: number): Flight {
  const key = `${aircraft.registration} ${aircraft.index} ${number}`;
  const known = flights.get(key);
  if (known) return known;
  const flight = createFlight({
    ...wayOf(aircraft, leg, number),
    type: aircraft.type,
    from: leg.from,
    to: leg.to,
    stands: [chance(aircraft.index, number, 663), chance(aircraft.index, number + 1, 663)],
  });
  if (flights.size >= MAX_FLIGHTS) flights.delete(flights.keys().next().value!);
  flights.set(key, flight);
  return flight;
}
