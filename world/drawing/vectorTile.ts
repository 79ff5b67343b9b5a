/*
 * Gathers what a tile shows into named layers and writes them as a binary vector tile. Paths are
 * flat x, y lists in fractions of the tile, and stay so until they are rounded to the integer grid
 * during encoding. Water is cut to a frame slightly larger than the tile, with land as holes in
 * the ocean, while roads lose the points that lie in sea or lake. Ring direction matters from the
 * cutting to the output, since it tells a hole from an outline.
 */
import Pbf from 'pbf';
import { standingBuildings } from '../earth/buildingGround.ts';
import { Coverage } from '../earth/coverage.ts';
import { type HighwayKind, highwaysIn } from '../earth/highways.ts';
import type { TileId } from '../earth/mercator.ts';
import { placesToName } from '../earth/places.ts';
import { type LandUse, townPlan } from '../earth/town.ts';
import { lakesIn, landIn, type Path, riversIn, tileWidthM } from '../earth/water.ts';

const EXTENT = 4096;
/** Shapes reach a little over the border, so that wide strokes meet. */
const BUFFER = 64 / EXTENT;

/**
 * A polygon's first path is its outline; further ones must wind the other way to count as holes.
 */
export interface Feature {
  readonly id?: number;
  readonly kind: 'point' | 'line' | 'polygon';
  readonly paths: readonly Path[];
  readonly tags: Readonly<Record<string, string | number | boolean>>;
}

/** A Mapbox vector tile in the OpenMapTiles schema, of the same Earth as the pictures. */
export function vectorTile(tile: TileId): Uint8Array<ArrayBuffer> {
  const { z } = tile;
  const plan = z >= 11 ? townPlan(tile, { sideStreets: z >= 13, buildings: z >= 14 }) : undefined;
  const isDry = landTest(tile);
  const roads = (tags: Feature['tags'], path: Path): Feature[] =>
    dryParts(path, isDry).map((part) => ({ kind: 'line', paths: [part], tags }));

  const layers: Record<string, Feature[]> = {
    water: waterIn(tile),
    waterway: riversIn(tile).map(({ name, path }) => ({ kind: 'line', paths: [path], tags: { class: 'river', name } })),
    landuse: (plan?.parcels ?? []).flatMap(({ id, use, path }) =>
      // The last digit says "way", as it does in the real tiles.
      CLASSES[use] ? [{ id: id * 10 + 2, kind: 'polygon', paths: [path], tags: { class: CLASSES[use] } }] : [],
    ),
    transportation: [
      ...(plan?.streets ?? []).flatMap(({ kind, path }) => roads({ class: kind }, path)),
      ...HIGHWAYS.filter(({ from }) => z >= from).flatMap(({ kind }) =>
        highwaysIn(tile, [kind]).flatMap(({ path }) =>
          kind === 'motorway' && z >= 12
            ? carriageways(path, tile).flatMap((side) => roads({ class: kind, oneway: 1 }, side))
            : roads({ class: kind }, path),
        ),
      ),
    ],
    building: standingBuildings(tile, plan?.buildings ?? []).map(({ heightM, path }) => ({
      kind: 'polygon',
      paths: [path],
      tags: { render_height: Math.round(heightM), render_min_height: 0 },
    })),
    place: placesToName(tile).map(({ name, population, x, y }) => ({
      kind: 'point',
      paths: [[x * 2 ** z - tile.x, y * 2 ** z - tile.y]],
      tags: {
        class: population > 100_000 ? 'city' : population > 5_000 ? 'town' : 'village',
        name,
        'name:latin': name,
      },
    })),
  };
  return encode(layers);
}

const CLASSES: Partial<Record<LandUse, string>> = {
  homes: 'residential',
  centre: 'commercial',
  shops: 'retail',
  industry: 'industrial',
  school: 'school',
  military: 'military',
};

const HIGHWAYS: readonly { kind: HighwayKind; from: number }[] = [
  { kind: 'motorway', from: 4 },
  { kind: 'trunk', from: 6 },
  { kind: 'primary', from: 8 },
];

/** The two sides of a motorway, each in its own direction; traffic keeps to the right. */
function carriageways(path: Path, tile: TileId): [Path, Path] {
  const offset = 11 / tileWidthM(tile);
  const shifted = (side: number) => {
    const result: Path = [];
    for (let i = 0; i < path.length; i += 2) {
      // The direction at a point runs from the neighbour before it to the one after; an end point
      // uses its single segment.
      const [from, to] = [Math.max(0, i - 2), Math.min(path.length - 2, i + 2)];
      const [dx, dy] = [path[to]! - path[from]!, path[to + 1]! - path[from + 1]!];
      // Where both neighbours coincide the length is 0; dividing by 1 instead leaves the point
      // unshifted.
      const length = Math.hypot(dx, dy) || 1;
      // With y running south, a path heading east has dx / length = 1, so side 1 moves it south,
      // to the right of travel.
      result.push(path[i]! - (dy / length) * offset * side, path[i + 1]! + (dx / length) * offset * side);
    }
    return result;
  };
  // The second side lies to the left of the path, and is reversed so that its order of points
  // gives the opposite direction of travel.
  return [shifted(1), reversed(shifted(-1))];
}

export function reversed(path: Path): Path {
  const result: Path = [];
  for (let i = path.length - 2; i >= 0; i -= 2) result.push(path[i]!, path[i + 1]!);
  return result;
}

// --- Water

const FRAME: Path = [-BUFFER, -BUFFER, 1 + BUFFER, -BUFFER, 1 + BUFFER, 1 + BUFFER, -BUFFER, 1 + BUFFER];

function waterIn(tile: TileId): Feature[] {
  const land = landIn(tile)
    .map(clipped)
    .filter((path) => path.length > 5);
  const lakes = lakesIn(tile)
    .map(clipped)
    .filter((path) => path.length > 5);
  // Land rings must wind like the frame for their areas to count as positive. A tile wholly inland
  // comes to a share of 1 and gets no ocean; the limit just below 1 leaves room for rounding.
  const landShare = land.reduce((sum, path) => sum + area(path), 0) / area(FRAME);
  return [
    ...(landShare > 0.9999
      ? []
      : [{ kind: 'polygon' as const, paths: [FRAME, ...land.map(reversed)], tags: { class: 'ocean' } }]),
    ...lakes.map((path) => ({ kind: 'polygon' as const, paths: [path], tags: { class: 'lake' } })),
  ];
}

/**
 * Half the sum of cross products, with a sign: positive for rings that wind like the frame, so the
 * square 0,0 1,0 1,1 0,1 gives 1, and its reverse -1.
 */
function area(path: Path): number {
  let sum = 0;
  for (let i = 0, last = path.length - 2; i < path.length; last = i, i += 2) {
    sum += path[last]! * path[i + 1]! - path[i]! * path[last + 1]!;
  }
  return sum / 2;
}

/** Cuts a ring at the four sides of the frame, one after the other. */
function clipped(path: Path): Path {
  let result = path;
  for (const [axis, limit, sign] of [
    [0, -BUFFER, 1],
    [0, 1 + BUFFER, -1],
    [1, -BUFFER, 1],
    [1, 1 + BUFFER, -1],
  ] as const) {
    const input = result;
    result = [];
    for (let i = 0, last = input.length - 2; i < input.length; last = i, i += 2) {
      const before = (input[last + axis]! - limit) * sign;
      const now = (input[i + axis]! - limit) * sign;
      // Just one end is inside here, so before - now can't be 0. With before = 0.03 and now =
      // -0.01, t is 0.75 and the cut lies three quarters of the way along the edge.
      if (before > 0 !== now > 0) {
        const t = before / (before - now);
        result.push(
          input[last]! + (input[i]! - input[last]!) * t,
          input[last + 1]! + (input[i + 1]! - input[last + 1]!) * t,
        );
      }
      if (now > 0) result.push(input[i]!, input[i + 1]!);
    }
  }
  return result;
}

const CELLS = 128;

/** Tells whether a spot of the tile is on land. */
function landTest(tile: TileId): (x: number, y: number) => boolean {
  const shares = (paths: readonly Path[]) => {
    const coverage = new Coverage(CELLS);
    for (const path of paths) coverage.polygon(path.map((value) => value * CELLS));
    coverage.resolve();
    return coverage.shares;
  };
  const land = shares(landIn(tile));
  const lakes = shares(lakesIn(tile));
  // Roads can reach past the border, so values outside take the nearest edge cell: 1.01 gives 129,
  // which is held at 127.
  const cell = (value: number) => Math.max(0, Math.min(CELLS - 1, Math.floor(value * CELLS)));
  return (x, y) => {
    const at = cell(y) * CELLS + cell(x);
    return land[at]! > 0.5 && lakes[at]! < 0.5;
  };
}

/** What is left of a road where it would run into the sea. */
function dryParts(path: Path, isDry: (x: number, y: number) => boolean): Path[] {
  const parts: Path[] = [];
  let part: Path = [];
  for (let i = 0; i < path.length; i += 2) {
    const [x, y] = [path[i]!, path[i + 1]!];
    if (isDry(x, y)) {
      part.push(x, y);
    } else {
      // A wet point ends the part and isn't kept. Dry, dry, wet, dry leaves one part of two
      // points: the filter below drops empty parts and the lone last point, which make no line.
      parts.push(part);
      part = [];
    }
  }
  parts.push(part);
  return parts.filter((candidate) => candidate.length > 2);
}

// --- The format

const TYPES = { point: 1, line: 2, polygon: 3 };

export function encode(layers: Readonly<Record<string, readonly Feature[]>>): Uint8Array<ArrayBuffer> {
  const tile = new Pbf();
  for (const [name, features] of Object.entries(layers)) {
    if (features.length) tile.writeMessage(3, (_, layer) => writeLayer(layer, name, features), undefined);
  }
  return new Uint8Array(tile.finish());
}

function writeLayer(layer: Pbf, name: string, features: readonly Feature[]): void {
  // Tags are stored as pairs of indices into the layer's two tables, so a key or value shared by
  // many features is written once.
  const keys = new Map<string, number>();
  const values = new Map<string | number | boolean, number>();
  const indexOf = <T>(known: Map<T, number>, item: T) => {
    if (!known.has(item)) known.set(item, known.size);
    return known.get(item)!;
  };
  layer.writeVarintField(15, 2);
  layer.writeStringField(1, name);
  layer.writeVarintField(5, EXTENT);
  for (const { id, kind, paths, tags } of features) {
    const geometry = commands(kind, paths);
    if (!geometry.length) continue;
    layer.writeMessage(
      2,
      (_, feature) => {
        if (id !== undefined) feature.writeVarintField(1, id);
        feature.writePackedVarint(
          2,
          Object.entries(tags).flatMap(([key, value]) => [indexOf(keys, key), indexOf(values, value)]),
        );
        feature.writeVarintField(3, TYPES[kind]);
        feature.writePackedVarint(4, geometry);
      },
      undefined,
    );
  }
  // Indices are handed out while the features are written, so the tables must follow them. A Map
  // keeps insertion order, which puts each key at the index it was given, counting from 0.
  for (const key of keys.keys()) layer.writeStringField(3, key);
  for (const value of values.keys()) {
    layer.writeMessage(
      4,
      (_, message) =>
        typeof value === 'string'
          ? message.writeStringField(1, value)
          : typeof value === 'boolean'
            ? message.writeBooleanField(7, value)
            : Number.isInteger(value)
              ? message.writeVarintField(5, value)
              : message.writeDoubleField(3, value),
      undefined,
    );
  }
}

/** Move to, line to and close, each point as its distance from the last. */
function commands(kind: Feature['kind'], paths: readonly Path[]): number[] {
  const result: number[] = [];
  // The pen starts at 0, 0 for each feature and carries over from one path to the next.
  let [lastX, lastY] = [0, 0];
  const step = (x: number, y: number) => {
    const [dx, dy] = [x - lastX, y - lastY];
    [lastX, lastY] = [x, y];
    // Zigzag coding puts the sign in the lowest bit, so small steps either way stay short: 3
    // becomes 6 and -3 becomes 5.
    result.push((dx << 1) ^ (dx >> 31), (dy << 1) ^ (dy >> 31));
  };
  for (const path of paths) {
    const points: [number, number][] = [];
    for (let i = 0; i < path.length; i += 2) {
      const point: [number, number] = [Math.round(path[i]! * EXTENT), Math.round(path[i + 1]! * EXTENT)];
      const last = points.at(-1);
      if (last?.[0] !== point[0] || last[1] !== point[1]) points.push(point);
    }
    // The type numbers 1, 2 and 3 double as the fewest points that a point, line and polygon need.
    // A path skipped here leaves the pen where it was.
    if (points.length < TYPES[kind]) continue;
    result.push((1 << 3) | 1);
    step(...points[0]!);
    if (kind === 'point') continue;
    // The count sits above the three bits of the command: five points give (4 << 3) | 2 = 34.
    result.push(((points.length - 1) << 3) | 2);
    for (const point of points.slice(1)) step(...point);
    // Closing joins the ring without moving the pen, so the next path is still measured from the
    // last point written.
    if (kind === 'polygon') result.push((1 << 3) | 7);
  }
  return result;
}
