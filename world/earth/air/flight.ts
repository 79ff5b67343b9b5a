/*
 * Tells where an aircraft is, and how it moves, at a given second of one flight. createFlight
 * joins stands, runways and via points into a track, and createSteps divides its length into steps
 * with place, speed, rise and time. For a moment, at finds the step by its time and moves through
 * it with constant acceleration, so that place, speed and height agree. The steps are settled at
 * creation, so moments can be asked for in any order.
 */
import { courseTo, type Spot, turnBetween } from '../sphere.ts';
import { massif } from '../terrain.ts';
import type { AircraftType } from './aircraftTypes.ts';
import { type Airport, runwayCourse, spotOnField } from './airports.ts';
import { type Corner, createTrack } from './track.ts';

/** From one stand to another: taxiing, take-off, climb, cruise, descent, landing, taxiing. */
export interface Flight {
  readonly durationS: number;
  at(seconds: number): Motion;
}

export interface Motion extends Spot {
  readonly course: number;
  readonly speedMps: number;
  /** Above the sea. */
  readonly heightM: number;
  readonly climbMps: number;
  readonly isOnGround: boolean;
}

export interface FlightPlan {
  readonly type: AircraftType;
  readonly from: Airport;
  readonly to: Airport;
  readonly via: readonly Spot[];
  /** Above the sea; lowered where the way is too short for it. */
  readonly cruiseM: number;
  /** 0 to 1, for each end: which stand. */
  readonly stands: readonly [number, number];
}

export function createFlight({ type, from, to, via, cruiseM, stands }: FlightPlan): Flight {
  const departure = fieldWay(type, from, via[0] ?? to, stands[0]);
  const arrival = fieldWay(type, to, via.at(-1) ?? from, stands[1]);
  const turnM = radiusM(type.cruiseMps);
  const track = createTrack([
    ...departure.toRunway,
    departure.beyond,
    ...via.map((spot) => ({ ...spot, radiusM: turnM })),
    // A landing is a take-off backwards, as far as places go.
    arrival.beyond,
    ...arrival.toRunway.toReversed(),
  ]);
  // The last corner of toRunway is where the take-off roll begins, so the aircraft leaves the
  // ground one roll farther on. The landing mirrors this from the other end.
  const liftOff = track.marks[departure.toRunway.length - 1]! + type.rollM;
  const touchDown = track.marks.at(-arrival.toRunway.length)! - type.rollM;
  // Keeps climb and descent to about two fifths of the airborne way each. Over 100 km from ground
  // at sea level the top is at most 0.4 * 0.055 * 100,000 = 2200 m, reached after 40 km.
  const highest = Math.min(cruiseM, roughGroundM(from) + 0.4 * SLOPE * (touchDown - liftOff));
  const topM = Math.max(highest, roughGroundM(from) + 150, roughGroundM(to) + 150);
  const steps = createSteps(type, track.lengthM, liftOff, touchDown, topM / SLOPE);

  return {
    durationS: steps.at(-1)!.atS,
    at(seconds) {
      const i = stepAt(steps, seconds);
      const [step, next] = [steps[i]!, steps[i + 1]!];
      // Held within the step, so a time before the start or after the end leaves the aircraft at
      // its stand.
      const passedS = Math.max(0, Math.min(next.atS - step.atS, seconds - step.atS));
      const gain = (next.speedMps - step.speedMps) / (next.atS - step.atS);
      const speedMps = step.speedMps + gain * passedS;
      const wayM = (step.speedMps + (gain * passedS) / 2) * passedS;
      // The ground changes from one airport to the other halfway. In cruise rise is 1 and the
      // height is topM with either, so nothing jumps.
      const groundM = (next.placeM < track.lengthM / 2 ? from : to).elevationM;
      const slope = (next.rise - step.rise) / (next.placeM - step.placeM);
      return {
        ...track.at(step.placeM + wayM),
        speedMps,
        heightM: groundM + (step.rise + slope * wayM) * (topM - groundM),
        climbMps: slope * (topM - groundM) * speedMps,
        isOnGround: step.isOnGround,
      };
    },
  };
}

const roughGroundM = ({ lat, lon }: Spot) => massif(lat, lon).meanM;

/** The turn that a bank of 25 degrees gives. */
const radiusM = (speedMps: number) => speedMps ** 2 / 4.57;

/** From the stand to the end of the runway, and the spot in the air where the way to or from elsewhere begins. */
function fieldWay({ liftOffMps, rollM }: AircraftType, airport: Airport, elsewhere: Spot, stand: number) {
  const course = runwayCourse(airport);
  const isAhead = Math.abs(turnBetween(course, courseTo(airport, elsewhere))) < 90;
  const direction = isAhead ? course : course + 180;
  const half = 0.7 * rollM;
  // Small rolls bring the taxiway closer: a roll of 40 m gives 28 m instead of 250.
  const apart = Math.min(250, half);
  const on = (alongM: number, acrossM: number, radiusM: number): Corner => ({
    ...spotOnField(airport, direction, alongM, acrossM),
    radiusM,
  });
  const standM = (stand - 0.5) * half;
  return {
    toRunway: [on(standM, apart * 2.5, 0), on(standM, apart, 30), on(-half, apart, 30), on(-half, 0, 30)],
    beyond: on(half + Math.max(200, 2.5 * liftOffMps ** 2), 0, radiusM(1.4 * liftOffMps)),
  };
}

interface Step {
  readonly placeM: number;
  readonly speedMps: number;
  /** 0 on the ground, 1 at the top. */
  readonly rise: number;
  readonly isOnGround: boolean;
  readonly atS: number;
}

const SLOPE = 0.055;
/** Shares of the way up, of the height reached there, and of the speed won. */
const CLIMB = [
  [0.08, 0.12, 0.35],
  [0.28, 0.38, 0.62],
  [0.64, 0.74, 0.88],
  [1, 1, 1],
] as const;

function createSteps(
  { cruiseMps, liftOffMps, rollM }: AircraftType,
  lengthM: number,
  liftOff: number,
  touchDown: number,
  climbM: number,
): Step[] {
  const taxiMps = Math.min(8, liftOffMps);
  const speedAt = (share: number) => liftOffMps + share * (cruiseMps - liftOffMps);
  const steps: Step[] = [{ placeM: 0, speedMps: 0, rise: 0, isOnGround: true, atS: 0 }];
  const add = (placeM: number, speedMps: number, rise: number, isOnGround = false) => {
    const last = steps.at(-1)!;
    // Drops steps that do not lead forward. Places must rise strictly, as at divides by the
    // distance and the time between steps.
    if (placeM <= last.placeM) return;
    // Time at the mean of both speeds: the first 20 m, from 0 to 8 m/s, take 40 / 8 = 5 s.
    const atS = last.atS + (2 * (placeM - last.placeM)) / (last.speedMps + speedMps);
    steps.push({ placeM, speedMps, rise, isOnGround, atS });
  };
  add(20, taxiMps, 0, true);
  add(liftOff - rollM, taxiMps, 0, true);
  // The flag holds for the stretch after a step, so the roll before this place still counts as on
  // the ground.
  add(liftOff, liftOffMps, 0);
  for (const [way, rise, speed] of CLIMB) add(liftOff + way * climbM, speedAt(speed), rise);
  for (const [way, rise, speed] of CLIMB.toReversed()) add(touchDown - way * climbM, speedAt(speed), rise);
  add(touchDown, 0.93 * liftOffMps, 0, true);
  add(touchDown + rollM, taxiMps, 0, true);
  add(lengthM - 20, taxiMps, 0, true);
  add(lengthM, 0, 0, true);
  return steps;
}

/**
 * Finds the last step begun by then. It stops at the last but one, because the caller also needs
 * the step after it; rounding the middle up lets low advance when two are left.
 */
function stepAt(steps: readonly Step[], seconds: number): number {
  let [low, high] = [0, steps.length - 2];
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (steps[middle]!.atS <= seconds) low = middle;
    else high = middle - 1;
  }
  return low;
}
