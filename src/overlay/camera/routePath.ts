import { Cartesian3, Cartographic, Math as CesiumMath } from '@cesium/engine';
import { clamp } from '../../lib/clamp.ts';

/** A line through the world, measured along its straight pieces. */
export interface RoutePath {
  readonly pts: readonly Cartesian3[];
  /** Metres from the start to each point. */
  readonly cumM: readonly number[];
  readonly totalM: number;
}

export interface GroundPoint {
  readonly lat: number;
  readonly lon: number;
}

const CELL_STEP_M = 55;
const CELLS_PER_DEG = 1000;

export function measureRoute(pts: readonly Cartesian3[]): RoutePath {
  let totalM = 0;
  const cumM = pts.map((point, index) => {
    if (index > 0) totalM += Cartesian3.distance(pts[index - 1]!, point);
    return totalM;
  });
  return { pts, cumM, totalM };
}

export function routePointAt({ pts, cumM, totalM }: RoutePath, distanceM: number, result: Cartesian3): Cartesian3 {
  const traveledM = clamp(distanceM, 0, totalM);
  let from = 0;
  let to = pts.length - 1;
  while (to - from > 1) {
    const middle = (from + to) >> 1;
    if (cumM[middle]! <= traveledM) from = middle;
    else to = middle;
  }
  const lengthM = cumM[to]! - cumM[from]!;
  const share = lengthM < 1e-6 ? 0 : (traveledM - cumM[from]!) / lengthM;
  return Cartesian3.lerp(pts[from]!, pts[to]!, share, result);
}

const start = new Cartesian3();
const climb = new Cartesian3();

/** The level direction from one place on the route to another; none when they are the same place. */
export function routeHorizontalDirection(
  path: RoutePath,
  fromM: number,
  toM: number,
  up: Cartesian3,
  result: Cartesian3,
): Cartesian3 | undefined {
  routePointAt(path, fromM, start);
  Cartesian3.subtract(routePointAt(path, toM, result), start, result);
  return levelled(result, up, 1e-3);
}

/** Takes the climb out of a direction, in place; none when hardly anything is left of it. */
export function levelled(direction: Cartesian3, up: Cartesian3, leastLength: number): Cartesian3 | undefined {
  Cartesian3.multiplyByScalar(up, Cartesian3.dot(direction, up), climb);
  Cartesian3.subtract(direction, climb, direction);
  return Cartesian3.magnitude(direction) > leastLength ? Cartesian3.normalize(direction, direction) : undefined;
}

const onTheWay = new Cartesian3();
const place = new Cartographic();

/** The pieces of ground that a stretch of the route passes, in walking order. */
export function routeCorridorCells(path: RoutePath, fromM: number, lengthM: number, most = 96): GroundPoint[] {
  const cells = new Map<string, GroundPoint>();
  if (!(path.totalM > 0 && lengthM > 0)) return [];
  const endM = clamp(fromM + lengthM, 0, path.totalM) + 1e-6;
  for (let m = clamp(fromM, 0, path.totalM); m <= endM && cells.size < most; m += CELL_STEP_M) {
    Cartographic.fromCartesian(routePointAt(path, m, onTheWay), undefined, place);
    const cell = { lat: toCell(place.latitude), lon: toCell(place.longitude) };
    const key = `${cell.lat},${cell.lon}`;
    if (!cells.has(key)) cells.set(key, cell);
  }
  return [...cells.values()];
}

function toCell(angle: number): number {
  return Math.round(CesiumMath.toDegrees(angle) * CELLS_PER_DEG) / CELLS_PER_DEG;
}
