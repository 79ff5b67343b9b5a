import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import GeoJSONVT from 'geojson-vt';
import { feature, mesh } from 'topojson-client';
import type { GeometryCollection, Topology } from 'topojson-specification';
import { Coverage } from './coverage.ts';
import { metresPerWorld, type TileId, xOfLongitude, yOfLatitude } from './mercator.ts';
import { noiseAt } from './noise.ts';

/** x, y, x, y … in widths of the tile that was asked for, from its upper left corner. */
export type Path = number[];

export interface River {
  readonly name: string;
  readonly widthM: number;
  readonly path: Path;
}

/** Outlines reach a little over the tile's border. Holes run the other way round than outer rings. */
export const landIn = (tile: TileId): Path[] => pathsIn(land(), tile).map(({ path }) => path);
export const lakesIn = (tile: TileId): Path[] => pathsIn(lakes(), tile).map(({ path }) => path);
export const riversIn = (tile: TileId): River[] =>
  pathsIn(rivers(), tile).map(({ tags, path }) => ({ name: tags.name as string, widthM: tags.widthM as number, path }));

/** Borders between countries. */
export const bordersIn = (tile: TileId): Path[] => pathsIn(borders(), tile).map(({ path }) => path);

/**
 * How much of the few hundred metres round a place is land. Half is the shore.
 */
export function landShare(x: number, y: number): number {
  const wrapped = x - Math.floor(x);
  const [column, row] = [Math.floor(wrapped * SHORE_TILES), Math.floor(y * SHORE_TILES)];
  if (row < 0) return 0;
  if (row >= SHORE_TILES) return 1;
  const shares = shoreTile(column, row);
  const u = (wrapped * SHORE_TILES - column) * SHORE_PIXELS + SHORE_MARGIN - 0.5;
  const v = (y * SHORE_TILES - row) * SHORE_PIXELS + SHORE_MARGIN - 0.5;
  const [left, top] = [Math.floor(u), Math.floor(v)];
  const [s, t] = [u - left, v - top];
  const at = top * SHORE_SIZE + left;
  const upper = shares[at]! + (shares[at + 1]! - shares[at]!) * s;
  const lower = shares[at + SHORE_SIZE]! + (shares[at + SHORE_SIZE + 1]! - shares[at + SHORE_SIZE]!) * s;
  return (upper + (lower - upper) * t) / 255;
}

const SHORE_LEVEL = 9;
const SHORE_TILES = 2 ** SHORE_LEVEL;
const SHORE_PIXELS = 128;
const SHORE_MARGIN = 4;
const SHORE_SIZE = SHORE_PIXELS + 2 * SHORE_MARGIN;
const shoreTiles = new Map<number, Uint8Array>();
const shore = new Coverage(SHORE_SIZE);

function shoreTile(column: number, row: number): Uint8Array {
  const key = row * SHORE_TILES + column;
  let shares = shoreTiles.get(key);
  if (shares) return shares;
  shares = drawnShore(landIn({ z: SHORE_LEVEL, x: column, y: row }));
  // A few thousand square kilometres each: enough for any one view, and bounded.
  if (shoreTiles.size >= 1024) shoreTiles.delete(shoreTiles.keys().next().value!);
  shoreTiles.set(key, shares);
  return shares;
}

const ALL_WATER = new Uint8Array(SHORE_SIZE ** 2);
const ALL_LAND = ALL_WATER.map(() => 255);

function drawnShore(outlines: readonly Path[]): Uint8Array {
  // Most tiles have no shore: drawing them would take the simulated Earth seconds.
  const [outline] = outlines;
  if (!outline) return ALL_WATER;
  if (outlines.length === 1 && runsOutside(outline)) return areaOf(outline) > 1 ? ALL_LAND : ALL_WATER;
  shore.shares.fill(0);
  for (const path of outlines) shore.polygon(path.map((value) => value * SHORE_PIXELS + SHORE_MARGIN));
  shore.resolve();
  return blurred(shore.shares, SHORE_SIZE);
}

/** Whether an outline keeps clear of the tile, so that it either runs round all of it or encloses none of it. */
function runsOutside(path: Path): boolean {
  const [least, most] = [-SHORE_MARGIN / SHORE_PIXELS, 1 + SHORE_MARGIN / SHORE_PIXELS];
  for (let i = 0, last = path.length - 2; i < path.length; last = i, i += 2) {
    const [x, y, lastX, lastY] = [path[i]!, path[i + 1]!, path[last]!, path[last + 1]!];
    const isBeside = (x < least && lastX < least) || (x > most && lastX > most);
    if (!isBeside && !(y < least && lastY < least) && !(y > most && lastY > most)) return false;
  }
  return true;
}

function areaOf(path: Path): number {
  let twice = 0;
  for (let i = 0, last = path.length - 2; i < path.length; last = i, i += 2) {
    twice += path[last]! * path[i + 1]! - path[i]! * path[last + 1]!;
  }
  return Math.abs(twice) / 2;
}

function blurred(shares: Float32Array, size: number): Uint8Array {
  const result = new Uint8Array(size * size);
  for (let y = 1; y < size - 1; y++) {
    for (let x = 1; x < size - 1; x++) {
      let sum = 0;
      for (let j = -1; j <= 1; j++) {
        const at = (y + j) * size + x;
        sum += (2 - Math.abs(j)) * (shares[at - 1]! + 2 * shares[at]! + shares[at + 1]!);
      }
      result[y * size + x] = (sum * 255) / 16;
    }
  }
  return result;
}

const DEEPEST = 12;
const BUFFER = 640 / 4096;

/** Looks the shapes up in the tile or, beyond the deepest stored one, in its ancestor, and lets them meander. */
function pathsIn(index: GeoJSONVT, { z, x, y }: TileId): { tags: Record<string, unknown>; path: Path }[] {
  const deeper = Math.max(0, z - DEEPEST);
  const scale = 2 ** deeper;
  const tile = index.getTileRaw(z - deeper, Math.floor(x / scale), Math.floor(y / scale));
  const [offsetX, offsetY] = [x % scale, y % scale];
  const result: { tags: Record<string, unknown>; path: Path }[] = [];
  for (const shape of tile?.features ?? []) {
    if (shape.type !== 2 && shape.type !== 3) continue;
    for (const line of shape.geometry) {
      const path = Array.from(line, (value, i) => (value / 4096) * scale - (i % 2 ? offsetY : offsetX));
      result.push({
        tags: shape.tags ?? {},
        path: z > 8 && !shape.tags?.isExact ? meandering(path, { z, x, y }) : path,
      });
    }
  }
  return result;
}

/**
 * The stored lines are straight for a kilometre or more. Near the ground they follow waves that depend on the place
 * alone, so that shore, river and border stay together and every tile agrees.
 */
function meandering(path: Path, { z, x, y }: TileId): Path {
  const tiles = 2 ** z;
  const result: Path = [];
  const add = (u: number, v: number) => {
    const [worldX, worldY] = [(x + u) / tiles, (y + v) / tiles];
    result.push(
      u + MEANDER * tiles * noiseAt(worldX, worldY, { salt: 311, first: 12, last: Math.min(19, z + 6), gain: 0.55 }),
      v + MEANDER * tiles * noiseAt(worldX, worldY, { salt: 733, first: 12, last: Math.min(19, z + 6), gain: 0.55 }),
    );
  };
  for (let i = 0; i < path.length; i += 2) {
    const [u, v] = [path[i]!, path[i + 1]!];
    if (i >= 2) {
      const [lastU, lastV] = [path[i - 2]!, path[i - 1]!];
      const near =
        Math.min(u, lastU) < 1 + BUFFER &&
        Math.max(u, lastU) > -BUFFER &&
        Math.min(v, lastV) < 1 + BUFFER &&
        Math.max(v, lastV) > -BUFFER;
      const steps = near ? Math.min(2000, Math.ceil(Math.hypot(u - lastU, v - lastV) * 40)) : 1;
      for (let step = 1; step < steps; step++) {
        add(lastU + ((u - lastU) * step) / steps, lastV + ((v - lastV) * step) / steps);
      }
    }
    add(u, v);
  }
  return result;
}
const MEANDER = 0.045 / 2 ** 12;

const indexed = (data: GeoJSON.GeoJSON, tolerance: number) =>
  new GeoJSONVT(data, { maxZoom: DEEPEST, indexMaxZoom: 4, tolerance, buffer: 640 });

const land = once(() => {
  const topology = createRequire(import.meta.url)('world-atlas/land-10m.json') as Topology;
  const { features } = feature(topology, topology.objects.land as GeometryCollection);
  const polygons = features.flatMap(({ geometry }) => (geometry as GeoJSON.MultiPolygon).coordinates);
  return indexed({ type: 'MultiPolygon', coordinates: polygons.map((rings) => rings.map(unrolled)) }, 1);
});

/** The stored rings cross the date line as if the map were round; on the flat map they run on beyond its side. */
function unrolled(ring: GeoJSON.Position[]): GeoJSON.Position[] {
  let turns = 0;
  const result = ring.map(([lon, lat], i) => {
    const step = i ? lon! - ring[i - 1]![0]! : 0;
    if (Math.abs(step) > 180) turns -= Math.sign(step);
    return [lon! + 360 * turns, lat!];
  });
  // Round the south pole.
  if (turns) result.push([result.at(-1)![0]!, -90], [result[0]![0]!, -90], result[0]!);
  return result;
}

const borders = once(() => {
  const topology = createRequire(import.meta.url)('world-atlas/countries-10m.json') as Topology;
  return indexed(
    mesh(topology, topology.objects.countries as GeometryCollection, (a, b) => a !== b),
    1,
  );
});

const lakes = once(() => indexed(readData('lakes.json') as GeoJSON.GeoJSON, 1));

const rivers = once(() => indexed({ type: 'FeatureCollection', features: riverLines() }, 1));

/** Some rivers come in several stretches, each with the names of its country. */
export const riverLines = once(() => {
  const features: RiverLine[] = [];
  for (const [name, rank, ...lines] of readData('rivers.json') as [string, number, ...number[][]][]) {
    const coordinates = lines.map((line) => {
      const points: GeoJSON.Position[] = [];
      let [lon, lat] = [0, 0];
      for (let i = 0; i < line.length; i += 2) {
        lon += line[i]!;
        lat += line[i + 1]!;
        points.push([lon / 1000, lat / 1000]);
      }
      return points;
    });
    features.push(river(name, 900 * 0.68 ** rank, coordinates));
  }
  for (const { name, widthM, line } of RIVERS_NEAR_THE_START) {
    features.push(river(name, widthM, [rounded(rounded(line))], true));
  }
  return features;
});

type RiverLine = GeoJSON.Feature<GeoJSON.MultiLineString, { name: string; widthM: number; isExact: boolean }>;

const river = (name: string, widthM: number, coordinates: GeoJSON.Position[][], isExact = false): RiverLine => ({
  type: 'Feature',
  properties: { name, widthM, isExact },
  geometry: { type: 'MultiLineString', coordinates },
});

/** Cuts every corner. */
function rounded(line: readonly GeoJSON.Position[]): GeoJSON.Position[] {
  const cuts = line.slice(1).flatMap(([lon, lat], i) => {
    const [lastLon, lastLat] = line[i]!;
    return [0.25, 0.75].map((t) => [lastLon! + (lon! - lastLon!) * t, lastLat! + (lat! - lastLat!) * t]);
  });
  return [line[0]!, ...cuts.slice(1, -1), line.at(-1)!];
}

/** The stored rivers leave out the one that the opening view looks down on. */
const RIVERS_NEAR_THE_START = [
  {
    name: 'Lake Travis',
    widthM: 700,
    line: [
      [-98.27, 30.57],
      [-98.18, 30.51],
      [-98.12, 30.45],
      [-98.05, 30.47],
      [-97.98, 30.43],
      [-97.95, 30.46],
      [-97.91, 30.41],
    ],
  },
  {
    name: 'Lake Austin',
    widthM: 190,
    line: [
      [-97.91, 30.41],
      [-97.886, 30.383],
      [-97.905, 30.35],
      [-97.875, 30.325],
      [-97.845, 30.33],
      [-97.832, 30.36],
      [-97.797, 30.351],
      [-97.783, 30.325],
      [-97.8, 30.305],
      [-97.786, 30.294],
    ],
  },
  {
    name: 'Lady Bird Lake',
    widthM: 260,
    line: [
      [-97.786, 30.294],
      [-97.778, 30.281],
      [-97.7725, 30.2745],
      [-97.7563, 30.2645],
      [-97.7455, 30.261],
      [-97.7365, 30.2505],
      [-97.725, 30.2475],
      [-97.7135, 30.2505],
    ],
  },
  {
    name: 'Colorado River',
    widthM: 110,
    line: [
      [-97.7135, 30.2505],
      [-97.69, 30.2475],
      [-97.66, 30.23],
      [-97.63, 30.238],
      [-97.6, 30.21],
      [-97.54, 30.22],
      [-97.48, 30.18],
      [-97.4, 30.17],
      [-97.32, 30.105],
      [-97.1, 30.04],
      [-96.87, 29.9],
      [-96.7, 29.86],
      [-96.54, 29.71],
      [-96.4, 29.58],
      [-96.1, 29.31],
      [-95.99, 28.98],
      [-95.97, 28.6],
    ],
  },
];

function readData(name: string): unknown {
  return JSON.parse(readFileSync(new URL(`./packs/${name}`, import.meta.url), 'utf8'));
}

function once<T>(make: () => T): () => T {
  let made: T | undefined;
  return () => {
    made ??= make();
    return made;
  };
}

/** Whether a place lies on land that no lake covers. */
export const isLandAt = (x: number, y: number) => landShare(x, y) > 0.5;
export const isLand = (lat: number, lon: number) => isLandAt(xOfLongitude(lon), yOfLatitude(lat));

/** Metres in one width of a tile. */
export const tileWidthM = ({ z, y }: TileId) => metresPerWorld((y + 0.5) / 2 ** z) / 2 ** z;
