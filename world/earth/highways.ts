/*
 * Builds a road network once from the list of towns and hands out the part that a tile needs. The
 * first call of highwaysIn runs connect, which triangulates the towns for each kind of road, thins
 * out the edges and keeps the links in roads with an index of their boxes; later calls reuse both.
 * The index knows the links as straight lines, and bent curves them afresh for each request, so
 * the search box is widened by BEND.
 */
import Delaunator from 'delaunator';
import Flatbush from 'flatbush';
import { latitudeOfY, longitudeOfX, metresPerWorld, type TileId } from './mercator.ts';
import { noiseAt } from './noise.ts';
import { allPlaces, type Place } from './places.ts';
import { massif } from './terrain.ts';
import type { Path } from './water.ts';

export type HighwayKind = 'motorway' | 'trunk' | 'primary';

export interface Highway {
  readonly kind: HighwayKind;
  readonly ref: string;
  readonly path: Path;
}

/** Roads from town to town that touch a tile, in widths of the tile from its upper left corner. */
export function highwaysIn({ z, x, y }: TileId, kinds: readonly HighwayKind[]): Highway[] {
  roads ??= connect();
  const { links, index } = roads;
  const tiles = 2 ** z;
  const margin = 0.1;
  // Roads come back whole, not clipped, so a path may run far outside 0 to 1. Even positions hold
  // x and odd ones y: at z 2 and x 1, a world x of 0.375 becomes 0.375 * 4 - 1 = 0.5.
  return index
    .search(
      (x - margin) / tiles - BEND,
      (y - margin) / tiles - BEND,
      (x + 1 + margin) / tiles + BEND,
      (y + 1 + margin) / tiles + BEND,
    )
    .map((i) => links[i]!)
    .filter(({ kind }) => kinds.includes(kind))
    .map(({ kind, ref, from, to }) => ({
      kind,
      ref,
      path: bent(from, to).map((value, i) => value * tiles - (i % 2 ? y : x)),
    }));
}

interface Link {
  readonly kind: HighwayKind;
  readonly ref: string;
  readonly from: Place;
  readonly to: Place;
}

let roads: { links: Link[]; index: Flatbush } | undefined;

/** Each net joins the towns of its size with their neighbours, but goes round where a third town lies on the way. */
function connect(): { links: Link[]; index: Flatbush } {
  const links: Link[] = [];
  // Shared by all three nets, so two towns joined by a motorway are not joined again by a trunk or
  // primary road.
  const known = new Set<string>();
  for (const { kind, leastPopulation, letter } of [
    { kind: 'motorway', leastPopulation: 200_000, letter: 'M' },
    { kind: 'trunk', leastPopulation: 30_000, letter: 'A' },
    { kind: 'primary', leastPopulation: 4_000, letter: 'B' },
  ] as const) {
    const towns = allPlaces().filter(({ population }) => population >= leastPopulation);
    const { triangles, halfedges } = new Delaunator(Float64Array.from(towns.flatMap(({ x, y }) => [x, y])));
    const third = (edge: number) => towns[triangles[edge % 3 === 2 ? edge - 2 : edge + 1] ?? 0];
    for (let edge = 0; edge < triangles.length; edge++) {
      const opposite = halfedges[edge]!;
      // An inner edge is listed twice, once for each triangle beside it, and is taken at its
      // higher number. On the rim the opposite is -1, which passes here and is skipped as a side
      // below.
      if (opposite > edge) continue;
      const from = towns[triangles[edge]!]!;
      const to = towns[triangles[next(edge)]!]!;
      const length = Math.hypot(from.x - to.x, from.y - to.y);
      const lengthM = length * metresPerWorld((from.y + to.y) / 2);
      // The far corner of each adjoining triangle is the third town. With ends 100 km apart and
      // that town 80 and 90 km from them, 90 < 100 drops the edge.
      const isDetourShort = [edge, opposite].some((side) => {
        if (side < 0) return false;
        const town = third(next(side))!;
        return (
          Math.max(Math.hypot(town.x - from.x, town.y - from.y), Math.hypot(town.x - to.x, town.y - to.y)) < length
        );
      });
      const key = `${from.name} ${from.x} ${to.x}`;
      // The sea test comes last because it samples the terrain along the whole link.
      if (isDetourShort || lengthM > 500_000 || known.has(key) || crossesSea(from, to, lengthM)) continue;
      known.add(key);
      known.add(`${to.name} ${to.x} ${from.x}`);
      links.push({ kind, ref: `${letter}${1 + (links.length % 97)}`, from, to });
    }
  }
  const index = new Flatbush(links.length);
  for (const { from, to } of links) {
    index.add(Math.min(from.x, to.x), Math.min(from.y, to.y), Math.max(from.x, to.x), Math.max(from.y, to.y));
  }
  index.finish();
  return { links, index };
}

const next = (edge: number) => (edge % 3 === 2 ? edge - 2 : edge + 1);

function crossesSea(from: Place, to: Place, lengthM: number): boolean {
  // One sample for each 20 km, ends left out. A link of 100 km has four, and two wet ones exceed 5
  // * 0.25 = 1.25; one of 20 km or less has none and passes.
  const samples = Math.ceil(lengthM / 20_000);
  let wet = 0;
  for (let i = 1; i < samples; i++) {
    const t = i / samples;
    const { meanM } = massif(latitudeOfY(from.y + (to.y - from.y) * t), longitudeOfX(from.x + (to.x - from.x) * t));
    if (meanM < 1) wet++;
  }
  return wet > samples * 0.25;
}

/** Farthest that a road leaves the straight line. */
const BEND = 0.12 / 2 ** 10;

/**
 * The shift depends on position alone, so roads that meet in a town stay joined there. The octaves
 * add up to less than 1.8, which times half of BEND stays within the allowance of the search.
 */
function bent(from: Place, to: Place): Path {
  const path: Path = [];
  const steps = Math.max(2, Math.ceil(Math.hypot(to.x - from.x, to.y - from.y) * 2 ** 15));
  for (let step = 0; step <= steps; step++) {
    const x = from.x + ((to.x - from.x) * step) / steps;
    const y = from.y + ((to.y - from.y) * step) / steps;
    path.push(
      x + (BEND / 2) * noiseAt(x, y, { salt: 401, first: 10, last: 14, gain: 0.45 }),
      y + (BEND / 2) * noiseAt(x, y, { salt: 809, first: 10, last: 14, gain: 0.45 }),
    );
  }
  return path;
}
