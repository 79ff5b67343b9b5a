import { chance } from '../noise.ts';
import { type Aircraft, fleetOf } from './fleet.ts';
import { aircraftAt, type Moment } from './sky.ts';

/** What the receivers on the ground know of an aircraft. */
export interface Report {
  readonly aircraft: Aircraft;
  /** Seconds since 1970 of the last message of any kind. */
  readonly contactS: number;
  readonly callsign: string;
  /** Four octal digits that controllers tell it by. 7700 is an emergency, 7600 a broken radio. */
  readonly squawk: string;
  /** The last position that came through, and when; null when it never tells one. */
  readonly position: Moment | null;
  readonly positionS: number | null;
}

/** An aircraft unheard for so long is struck off. */
const FORGOTTEN_AFTER_S = 300;

export const reportsAt = (seed: number, timeS: number): Report[] =>
  fleetOf(seed).flatMap((aircraft) => reportOf(aircraft, timeS) ?? []);

function reportOf(aircraft: Aircraft, timeS: number): Report | null {
  const contactS = lastContact(aircraft, timeS);
  if (timeS - contactS > FORGOTTEN_AFTER_S) return null;
  const heard = aircraftAt(aircraft, contactS);
  if (!heard) return null;
  const { index } = aircraft;
  const isLate = chance(index, Math.floor(contactS / 60), 674) < 0.05;
  const positionS = contactS - (isLate ? 45 : 1.5) * chance(index, Math.floor(contactS / 10), 675);
  // Old transponders tell their height and no more.
  const position = index % 83 === 82 ? null : aircraftAt(aircraft, positionS);
  return {
    aircraft,
    contactS,
    callsign: heard.leg.callsign,
    squawk: squawkOf(heard, contactS),
    position,
    positionS: position && positionS,
  };
}

/** A few in ten thousand are in distress, each for up to an hour. */
function squawkOf({ aircraft: { index }, isOnGround }: Moment, timeS: number): string {
  const luck = chance(index, Math.floor(timeS / 3600), 676);
  if (!isOnGround && luck < 0.0008) return luck < 0.0002 ? '7600' : '7700';
  return Math.floor(0o7000 * chance(index, 1, 681))
    .toString(8)
    .padStart(4, '0');
}

/** Where it flew and was heard, at about every `stepS` seconds; changes of course and height are never skipped. */
export function trailOf(
  aircraft: Aircraft,
  fromS: number,
  untilS: number,
  stepS: number,
): (Moment & { atS: number })[] {
  const trail: (Moment & { atS: number })[] = [];
  for (let atS = Math.ceil(fromS / 10) * 10; atS <= untilS; atS += 10) {
    if (lastContact(aircraft, atS) < atS - 5) continue;
    const moment = aircraftAt(aircraft, atS);
    const last = trail.at(-1);
    if (!moment || (last && !isNews(last, moment, atS - last.atS, stepS))) continue;
    trail.push({ ...moment, atS });
  }
  return trail;
}

function isNews(last: Moment, next: Moment, passedS: number, stepS: number): boolean {
  if (next.isOnGround !== last.isOnGround || passedS >= stepS) return true;
  const turn = Math.abs(((next.course - last.course + 540) % 360) - 180);
  return next.speedMps > 1 && (turn >= 2.5 || Math.abs(next.heightM - last.heightM) >= 100);
}

/** Now and then nobody hears an aircraft for a minute or two, and sometimes for longer than it is remembered. */
function lastContact({ index }: Aircraft, timeS: number): number {
  const heardS = timeS - 3 * chance(index, Math.floor(timeS / 5), 671);
  return Math.min(heardS, silenceBefore(index, heardS, 3600, 0.03), silenceBefore(index, heardS, 300, 0.06));
}

/** When the silence began that lasts at this moment; infinite if there is none. In each span there may be one. */
function silenceBefore(index: number, timeS: number, spanS: number, share: number): number {
  const span = Math.floor(timeS / spanS);
  if (chance(index, span, 672 + spanS) > share) return Infinity;
  const beginS = (span + 0.6 * chance(index, span, 673 + spanS)) * spanS;
  return timeS > beginS && timeS < beginS + 0.3 * spanS ? beginS : Infinity;
}
