/** The units that pilots use. */

import { FEET_PER_METRE } from '../../../contract/units.ts';

/** From here up, heights are told as flight levels. */
const TRANSITION_FT = 18_000;

export function wholeFeet(metres: number): number {
  return Math.round(metres * FEET_PER_METRE);
}

export function flightLevelOrFeet(metres: number): string {
  const feet = wholeFeet(metres);
  return feet >= TRANSITION_FT ? `FL${Math.round(feet / 100)}` : `${feet} ft`;
}
