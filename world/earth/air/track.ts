import { courseTo, distanceM, type Spot, spotAt, turnBetween, turned } from '../sphere.ts';

export interface Corner extends Spot {
  /** How tightly the way bends here, if there is room. */
  readonly radiusM: number;
}

/** A way over the ground: straight from corner to corner, and round each of them. */
export interface Track {
  readonly lengthM: number;
  /** How far along the way each corner is passed. */
  readonly marks: readonly number[];
  at(distance: number): Spot & { readonly course: number };
}

interface Piece {
  readonly from: Spot;
  readonly course: number;
  readonly startM: number;
  readonly lengthM: number;
  /** Degrees, left negative; 0 is straight. */
  readonly turn: number;
}

export function createTrack(corners: readonly Corner[]): Track {
  const pieces: Piece[] = [];
  const marks = [0];
  let lengthM = 0;
  let here: Spot = corners[0]!;
  const add = (course: number, pieceM: number, turn: number) => {
    const piece = { from: here, course, startM: lengthM, lengthM: pieceM, turn };
    pieces.push(piece);
    lengthM += pieceM;
    here = spotOn(piece, pieceM);
  };
  for (let i = 1; i < corners.length; i++) {
    const corner = corners[i]!;
    const next = corners[i + 1];
    const [course, wayM] = [courseTo(here, corner), distanceM(here, corner)];
    if (!next) {
      add(course, wayM, 0);
      marks.push(lengthM);
      break;
    }
    const arrival = turned(courseTo(corner, here) + 180);
    const turn = turnBetween(arrival, courseTo(corner, next));
    const bend = Math.tan((Math.min(170, Math.abs(turn)) / 2) * RADIANS);
    const cutM = Math.min(corner.radiusM * bend, 0.45 * wayM, 0.45 * distanceM(corner, next));
    add(course, wayM - cutM, 0);
    const arcM = bend > 0.0001 ? (cutM / bend) * Math.abs(turn) * RADIANS : 0;
    marks.push(lengthM + arcM / 2);
    if (arcM > 0) add(arrival, arcM, turn);
  }
  return {
    lengthM,
    marks,
    at(distance) {
      const piece = pieces[pieceAt(pieces, distance)]!;
      const onM = Math.max(0, Math.min(piece.lengthM, distance - piece.startM));
      const spot = spotOn(piece, onM);
      return { ...spot, course: courseOn(piece, spot, onM) };
    },
  };
}

const RADIANS = Math.PI / 180;

function spotOn({ from, course, lengthM, turn }: Piece, onM: number): Spot {
  if (turn === 0) return spotAt(from, course, onM);
  const turnedBy = (turn * onM) / lengthM;
  const radiusM = lengthM / (Math.abs(turn) * RADIANS);
  return spotAt(from, course + turnedBy / 2, 2 * radiusM * Math.sin((Math.abs(turnedBy) / 2) * RADIANS));
}

function courseOn({ from, course, lengthM, turn }: Piece, spot: Spot, onM: number): number {
  if (turn !== 0) return turned(course + (turn * onM) / lengthM);
  // The shortest way over a globe changes its course as it goes.
  return onM < 1000 ? course : turned(courseTo(spot, from) + 180);
}

function pieceAt(pieces: readonly Piece[], distance: number): number {
  let [low, high] = [0, pieces.length - 1];
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (pieces[middle]!.startM <= distance) low = middle;
    else high = middle - 1;
  }
  return low;
}
