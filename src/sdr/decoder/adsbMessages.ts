import { degrees } from '../../../contract/geo.ts';
import type { CprFrame } from './cpr.ts';
import { FRAME_BYTES, modeSCrc24 } from './modeSFrames.ts';

/** What one frame tells; whatever it doesn't tell is absent. */
export interface AdsbMessage {
  /** Six upper-case hex digits. */
  readonly icao: string;
  readonly typeCode: number;
  readonly receivedAt: number;
  readonly callsign?: string;
  readonly category?: string;
  readonly onGround?: boolean;
  readonly altitudeFt?: number;
  readonly speedKt?: number;
  readonly headingDeg?: number;
  readonly verticalRateFpm?: number;
  readonly cpr?: CprFrame;
}

const CALLSIGN_CHARACTERS = '#ABCDEFGHIJKLMNOPQRSTUVWXYZ#####_###############0123456789######';

/** Null for anything but a sound extended squitter. */
export function parseAdsbFrame(frame: Uint8Array, { receivedAt = Date.now() } = {}): AdsbMessage | null {
  if (frame.length !== FRAME_BYTES) return null;
  const format = bits(frame, 0, 5);
  if ((format !== 17 && format !== 18) || modeSCrc24(frame) !== 0) return null;
  const typeCode = bits(frame, 32, 5);
  const message = { icao: bits(frame, 8, 24).toString(16).toUpperCase().padStart(6, '0'), typeCode, receivedAt };

  if (typeCode >= 1 && typeCode <= 4) {
    return { ...message, callsign: callsignOf(frame), category: `${'DCBA'[typeCode - 1]}${bits(frame, 37, 3)}` };
  }
  if (typeCode >= 5 && typeCode <= 8) {
    return {
      ...message,
      onGround: true,
      speedKt: decodeSurfaceMovement(bits(frame, 37, 7)),
      headingDeg: bits(frame, 44, 1) ? (bits(frame, 45, 7) * 360) / 128 : undefined,
      cpr: cprOf(frame, true, receivedAt),
    };
  }
  if (typeCode >= 9 && typeCode <= 18) {
    return { ...message, onGround: false, altitudeFt: altitudeOf(frame), cpr: cprOf(frame, false, receivedAt) };
  }
  return typeCode === 19 ? { ...message, ...decodeAdsbVelocity(frame) } : message;
}

/** Speed over ground only: the subtypes with airspeed give nothing. */
function decodeAdsbVelocity(frame: Uint8Array): Pick<AdsbMessage, 'speedKt' | 'headingDeg' | 'verticalRateFpm'> {
  const subtype = bits(frame, 37, 3);
  if (subtype !== 1 && subtype !== 2) return {};
  const knotsPerStep = subtype === 2 ? 4 : 1;
  const east = signed(frame, 45, 10, knotsPerStep);
  const north = signed(frame, 56, 10, knotsPerStep);
  if (east === undefined || north === undefined) return {};
  return {
    speedKt: Math.hypot(east, north),
    headingDeg: (degrees(Math.atan2(east, north)) + 360) % 360,
    verticalRateFpm: signed(frame, 68, 9, 64),
  };
}

/** From the highest down: the first code of a range, its speed, and the knots that each further code adds. */
const MOVEMENT_RANGES = [
  [124, 175, 0],
  [109, 100, 5],
  [94, 70, 2],
  [39, 15, 1],
  [13, 2, 0.5],
  [9, 1, 0.25],
  [1, 0, 0.125],
] as const;

/** Knots. */
export function decodeSurfaceMovement(code: number): number | undefined {
  const range = code <= 124 ? MOVEMENT_RANGES.find(([first]) => code >= first) : undefined;
  return range && range[1] + (code - range[0]) * range[2];
}

function callsignOf(frame: Uint8Array): string {
  const characters = Array.from({ length: 8 }, (_, index) => CALLSIGN_CHARACTERS[bits(frame, 40 + 6 * index, 6)]);
  return characters.join('').replace(/[_#]/g, ' ').trim();
}

/** Only in steps of 25 ft; the older code in steps of 100 ft isn't read. */
function altitudeOf(frame: Uint8Array): number | undefined {
  return bits(frame, 47, 1) ? (bits(frame, 40, 7) * 16 + bits(frame, 48, 4)) * 25 - 1_000 : undefined;
}

function cprOf(frame: Uint8Array, surface: boolean, receivedAt: number): CprFrame {
  const odd = bits(frame, 53, 1) === 1;
  return { surface, odd, latitude: bits(frame, 54, 17), longitude: bits(frame, 71, 17), receivedAt };
}

/** A sign bit, then a count that begins at 1, since 0 means unknown. */
function signed(frame: Uint8Array, signBit: number, length: number, step: number): number | undefined {
  const value = bits(frame, signBit + 1, length);
  if (value === 0) return undefined;
  return (bits(frame, signBit, 1) ? 1 - value : value - 1) * step;
}

/** Bit 0 is the highest bit of the first byte. */
function bits(frame: Uint8Array, first: number, length: number): number {
  let value = 0;
  for (let bit = first; bit < first + length; bit++) value = (value << 1) | ((frame[bit >> 3]! >> (7 - (bit & 7))) & 1);
  return value;
}
