import { degrees, type LonLat, METRES_PER_DEGREE, radians } from '../../../../../contract/geo.ts';
import { clamp } from '../../../../lib/clamp.ts';
import type { FlowSegment } from './flowTiles.ts';

/** The longest piece, and the side of a cell. */
const FLOW_MATCH_PIECE_M = 100;
export const FLOW_MATCH_MAX_DIST_M = 35;
const FLOW_MATCH_MAX_BEARING_DEG = 30;

/** A straight piece of a flow line, in metres east and north. */
interface FlowPiece {
  readonly x: number;
  readonly y: number;
  readonly dx: number;
  readonly dy: number;
  readonly bearing: number;
  readonly segment: FlowSegment;
}

export interface NearestFlow {
  readonly best: FlowSegment | null;
  /** Another line lies as near, and says something else. */
  readonly ambiguous: boolean;
}

/** A line in the index's plane, that can be walked by distance. */
export interface MeasuredLine {
  readonly lengthM: number;
  /** From the start to each point. */
  readonly distances: readonly number[];
  /** The flow that runs along the line at this distance, in this direction. */
  flowAt(distanceM: number, direction: number, reachM?: (segment: FlowSegment) => number): NearestFlow;
}

/** Finds the flow that runs along a road, by a grid over a flat plane. */
export class FlowIndex {
  readonly #cells = new Map<number, FlowPiece[]>();
  readonly #origin: LonLat;
  readonly #metresPerLon: number;

  constructor(segments: readonly FlowSegment[]) {
    this.#origin = segments[0]?.coords[0] ?? [0, 0];
    this.#metresPerLon = METRES_PER_DEGREE * Math.cos(radians(this.#origin[1]));
    for (const segment of segments) {
      const points = segment.coords.map(this.#project);
      for (let i = 1; i < points.length; i++) this.#add(segment, points[i - 1]!, points[i]!);
    }
  }

  measure(coords: readonly LonLat[]): MeasuredLine {
    const points = coords.map(this.#project);
    const distances = [0];
    for (let i = 1; i < points.length; i++) {
      distances.push(distances[i - 1]! + Math.hypot(points[i]!.x - points[i - 1]!.x, points[i]!.y - points[i - 1]!.y));
    }
    return {
      lengthM: distances.at(-1)!,
      distances,
      flowAt: (distanceM, direction, reachM) => {
        const { index, share } = locateAlong(distances, distanceM);
        const { x, y } = points[index]!;
        const dx = points[index + 1]!.x - x;
        const dy = points[index + 1]!.y - y;
        return this.#nearest(
          x + dx * share,
          y + dy * share,
          degrees(Math.atan2(dx * direction, dy * direction)),
          reachM,
        );
      },
    };
  }

  readonly #project = ([lon, lat]: LonLat) => ({
    x: (lon - this.#origin[0]) * this.#metresPerLon,
    y: (lat - this.#origin[1]) * METRES_PER_DEGREE,
  });

  #add(segment: FlowSegment, from: { x: number; y: number }, to: { x: number; y: number }): void {
    const count = Math.ceil(Math.hypot(to.x - from.x, to.y - from.y) / FLOW_MATCH_PIECE_M);
    const [dx, dy] = [(to.x - from.x) / count, (to.y - from.y) / count];
    for (let i = 0; i < count; i++) {
      const piece = { x: from.x + i * dx, y: from.y + i * dy, dx, dy, bearing: degrees(Math.atan2(dx, dy)), segment };
      const key = cellKey(piece.x + dx / 2, piece.y + dy / 2);
      const cell = this.#cells.get(key);
      if (cell) cell.push(piece);
      else this.#cells.set(key, [piece]);
    }
  }

  #nearest(x: number, y: number, bearing: number, reachM?: (segment: FlowSegment) => number): NearestFlow {
    let best: FlowSegment | null = null;
    let bestSq = FLOW_MATCH_MAX_DIST_M ** 2;
    let ambiguous = false;
    for (let north = -1; north <= 1; north++) {
      for (let east = -1; east <= 1; east++) {
        const cell = this.#cells.get(cellKey(x + east * FLOW_MATCH_PIECE_M, y + north * FLOW_MATCH_PIECE_M));
        if (!cell) continue;
        for (const piece of cell) {
          const turn = Math.abs(piece.bearing - bearing);
          if (Math.min(turn, 360 - turn) >= FLOW_MATCH_MAX_BEARING_DEG) continue;
          const { segment } = piece;
          const distanceSq = distanceToPieceSq(x, y, piece);
          if (distanceSq > (reachM?.(segment) ?? FLOW_MATCH_MAX_DIST_M) ** 2) continue;
          if (distanceSq < bestSq - 1) {
            best = segment;
            bestSq = distanceSq;
            ambiguous = false;
          } else if (distanceSq <= bestSq + 1) {
            best ??= segment;
            ambiguous ||= best.level !== segment.level || best.closure !== segment.closure;
          }
        }
      }
    }
    return { best, ambiguous };
  }
}

/** The piece of a line that holds a distance, and how far along that piece it lies. */
export function locateAlong(distances: readonly number[], distanceM: number): { index: number; share: number } {
  let index = 0;
  while (index < distances.length - 2 && distances[index + 1]! < distanceM) index++;
  const share = (distanceM - distances[index]!) / (distances[index + 1]! - distances[index]!);
  return { index, share: clamp(share || 0, 0, 1) };
}

/** Small enough to stay an integer in the engine; the grid repeats after 1,600 km. */
function cellKey(x: number, y: number): number {
  return ((Math.floor(x / FLOW_MATCH_PIECE_M) & 0x3fff) << 14) | (Math.floor(y / FLOW_MATCH_PIECE_M) & 0x3fff);
}

function distanceToPieceSq(pointX: number, pointY: number, { x, y, dx, dy }: FlowPiece): number {
  const share = clamp(((pointX - x) * dx + (pointY - y) * dy) / (dx * dx + dy * dy), 0, 1);
  return (pointX - x - share * dx) ** 2 + (pointY - y - share * dy) ** 2;
}
