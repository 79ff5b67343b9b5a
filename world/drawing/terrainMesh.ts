import { cartesian, EQUATOR_M, POLE_M, type Point } from '../earth/ellipsoid.ts';
import { xOfLongitude, yOfLatitude } from '../earth/mercator.ts';
import { elevationAt, geoidM } from '../earth/terrain.ts';

const CELLS = 32;
const CORNERS = CELLS + 1;
const HIGHEST = 32_767;

/**
 * A tile of the globe engine's "quantized mesh": level 0 has two tiles, each a hemisphere wide; x counts from 180° W
 * and y from the south pole. Heights are above the ellipsoid.
 */
export function terrainMesh(level: number, x: number, y: number): Uint8Array<ArrayBuffer> {
  const width = 180 / 2 ** level;
  const [west, south] = [x * width - 180, y * width - 90];
  const { positions, heights } = survey(west, south, width, level);
  const lowest = Math.min(...heights);
  const highest = Math.max(...heights, lowest + 1);
  const { order, triangles } = layOut();

  const writer = new Writer(88 + 4 + order.length * 6 + 8 + triangles.length * 2 + 4 * (4 + CORNERS * 2));
  const { centre, radius } = sphereAround(positions);
  writer.doubles(centre);
  writer.floats([lowest, highest]);
  writer.doubles([...centre, radius]);
  writer.doubles(horizonPoint(centre, positions));
  writer.whole(order.length);
  writer.differences(order.map((corner) => Math.round(((corner % CORNERS) / CELLS) * HIGHEST)));
  writer.differences(order.map((corner) => Math.round((Math.floor(corner / CORNERS) / CELLS) * HIGHEST)));
  writer.differences(order.map((corner) => Math.round(((heights[corner]! - lowest) / (highest - lowest)) * HIGHEST)));
  writer.whole(triangles.length / 3);
  writer.indices(triangles);
  const place = new Map(order.map((corner, i) => [corner, i]));
  const side = (cornerAt: (i: number) => number) => {
    writer.whole(CORNERS);
    for (let i = 0; i < CORNERS; i++) writer.short(place.get(cornerAt(i))!);
  };
  side((i) => i * CORNERS);
  side((i) => i);
  side((i) => i * CORNERS + CELLS);
  side((i) => CELLS * CORNERS + i);
  return writer.bytes();
}

/** Corner 0 is the south-western one; they run eastwards, then northwards. */
function survey(west: number, south: number, width: number, level: number) {
  const positions: Point[] = [];
  const heights: number[] = [];
  for (let row = 0; row < CORNERS; row++) {
    const lat = south + (row / CELLS) * width;
    for (let column = 0; column < CORNERS; column++) {
      const lon = west + (column / CELLS) * width;
      // Hills narrower than the mesh would only make it jagged.
      const height = elevationAt(xOfLongitude(lon), yOfLatitude(lat), level + 5) + geoidM(lat, lon);
      heights.push(height);
      positions.push(cartesian(lat, lon, height));
    }
  }
  return { positions, heights };
}

let layout: { order: number[]; triangles: number[] } | undefined;

/** Corners in the order in which the triangles first need them, which the format's coding relies on. */
function layOut() {
  if (layout) return layout;
  const order: number[] = [];
  const place = new Map<number, number>();
  const triangles: number[] = [];
  for (let row = 0; row < CELLS; row++) {
    for (let column = 0; column < CELLS; column++) {
      const corner = row * CORNERS + column;
      for (const next of [corner, corner + 1, corner + CORNERS, corner + CORNERS, corner + 1, corner + CORNERS + 1]) {
        if (!place.has(next)) {
          place.set(next, order.length);
          order.push(next);
        }
        triangles.push(place.get(next)!);
      }
    }
  }
  layout = { order, triangles };
  return layout;
}

function sphereAround(positions: readonly Point[]): { centre: Point; radius: number } {
  const centre = [0, 1, 2].map((axis) => {
    const values = positions.map((position) => position[axis]!);
    return (Math.min(...values) + Math.max(...values)) / 2;
  }) as Point;
  const distances = positions.map(([x, y, z]) => Math.hypot(x - centre[0], y - centre[1], z - centre[2]));
  return { centre, radius: Math.max(...distances) };
}

/** While this point is below the horizon, so is the whole tile. It is given for an ellipsoid squeezed to a ball of radius 1. */
function horizonPoint(centre: Point, positions: readonly Point[]): Point {
  const squeeze = ([x, y, z]: Point): Point => [x / EQUATOR_M, y / EQUATOR_M, z / POLE_M];
  const scaled = squeeze(centre);
  const length = Math.hypot(...scaled);
  const direction = scaled.map((value) => value / length) as Point;
  let farthest = 0;
  for (const position of positions) {
    const [x, y, z] = squeeze(position);
    const distance = Math.max(1, Math.hypot(x, y, z));
    const cosineAlpha = Math.min(1, (x * direction[0] + y * direction[1] + z * direction[2]) / distance);
    const cosineBeta = 1 / distance;
    const reach =
      cosineAlpha * cosineBeta - Math.sqrt(1 - cosineAlpha ** 2) * Math.sqrt(Math.max(0, 1 - cosineBeta ** 2));
    // Tiles that reach round the globe never sink.
    farthest = reach > 0.001 ? Math.max(farthest, 1 / reach) : 1000;
  }
  return direction.map((value) => value * farthest) as Point;
}

class Writer {
  readonly #view: DataView<ArrayBuffer>;
  #at = 0;

  constructor(size: number) {
    this.#view = new DataView(new ArrayBuffer(size));
  }

  doubles(values: readonly number[]): void {
    for (const value of values) {
      this.#view.setFloat64(this.#at, value, true);
      this.#at += 8;
    }
  }

  floats(values: readonly number[]): void {
    for (const value of values) {
      this.#view.setFloat32(this.#at, value, true);
      this.#at += 4;
    }
  }

  whole(value: number): void {
    this.#view.setUint32(this.#at, value, true);
    this.#at += 4;
  }

  short(value: number): void {
    this.#view.setUint16(this.#at, value, true);
    this.#at += 2;
  }

  /** Each value as its difference from the one before, small ones of either sign as small numbers. */
  differences(values: readonly number[]): void {
    let last = 0;
    for (const value of values) {
      const step = value - last;
      this.short(step < 0 ? -2 * step - 1 : 2 * step);
      last = value;
    }
  }

  /** Each index as its distance from the highest so far. */
  indices(values: readonly number[]): void {
    let highest = 0;
    for (const value of values) {
      this.short(highest - value);
      if (value === highest) highest++;
    }
  }

  bytes(): Uint8Array<ArrayBuffer> {
    return new Uint8Array(this.#view.buffer, 0, this.#at);
  }
}
