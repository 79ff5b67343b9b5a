import { Cartesian3 } from '@cesium/engine';
import { BHOTE_KOSHI_FLOOD_PATH } from '../../../../contract/bhoteKoshiFloodPath.ts';
import type { FloodEventPack } from '../../../../contract/floodEvent.ts';
import { type LatLon, type LonLat, radians } from '../../../../contract/geo.ts';
import { mix } from '../easing.ts';
import { WITNESS_PATH_SITE_IDS } from '../witnessSites.ts';

const MAX_SITE_DISTANCE_M = 1_000;
const METRES_PER_DEGREE = 111_195;
const LIFT_M = 8;
const UPSTREAM_SITES = WITNESS_PATH_SITE_IDS.slice(0, 2);
const DOWNSTREAM_SITES = WITNESS_PATH_SITE_IDS.slice(2);

type Site = LatLon & { readonly fallbackElevationM?: number; readonly elevationM?: number };
export type WitnessPathSegment = readonly (LatLon & { readonly fallbackElevationM: number })[];

/** A line to draw, and the share of it that is already history when the beat begins. */
export interface EvidencePath {
  readonly positions: readonly Cartesian3[];
  readonly start: number;
}

/** -1 when no vertex lies within a kilometre. */
function nearestPathIndex({ lon, lat }: LatLon, path: readonly LonLat[]): number {
  const shrink = Math.cos(radians(lat));
  const distances = path.map(([x, y]) => Math.hypot((x - lon) * shrink, y - lat) * METRES_PER_DEGREE);
  const least = Math.min(...distances);
  return least < MAX_SITE_DISTANCE_M ? distances.indexOf(least) : -1;
}

/** Each upstream site owns the stretch that leaves it, each downstream site the one that arrives at it. */
export function buildWitnessPathSegments(
  pack: FloodEventPack,
  path = BHOTE_KOSHI_FLOOD_PATH,
): Map<string, WitnessPathSegment> {
  const site = (id: string | undefined) => pack.evidenceSpine.find((each) => each.id === id);
  const segments = new Map<string, WitnessPathSegment>();
  const add = (id: string, from: Site | undefined, to: Site | undefined, joins = false) => {
    const segment = from && to && cutSegment(path, from, to, joins);
    if (segment) segments.set(id, segment);
  };
  for (const [i, id] of UPSTREAM_SITES.entries())
    add(id, site(id), site(UPSTREAM_SITES[i + 1] ?? 'gyirong-border-gate'));
  for (const [i, id] of DOWNSTREAM_SITES.entries()) {
    add(id, i === 0 ? pack.reconstruction.corridor.at(-1) : site(DOWNSTREAM_SITES[i - 1]), site(id), i === 0);
  }
  return segments;
}

/**
 * The lines that the story draws. The same question gets the same list, so that nothing is rebuilt for it.
 * They are draped on the ground, so the pack's own heights are good enough.
 */
export function createRiverPaths(pack: FloodEventPack) {
  const lifted = (lon: number, lat: number, heightM: number) => Cartesian3.fromDegrees(lon, lat, heightM + LIFT_M);
  const corridor = pack.reconstruction.corridor.map(({ lon, lat, elevationM }) => lifted(lon, lat, elevationM));
  const segments = buildWitnessPathSegments(pack);
  const known = new Map<string, EvidencePath>();
  const stretchOf = (id: string) =>
    segments.get(id)?.map(({ lon, lat, fallbackElevationM }) => lifted(lon, lat, fallbackElevationM)) ?? [];

  function withHistory(siteId: string): EvidencePath {
    const isUpstream = UPSTREAM_SITES.includes(siteId);
    const group = isUpstream ? UPSTREAM_SITES : DOWNSTREAM_SITES;
    const positions = isUpstream ? [] : [...corridor];
    let joinIndex = positions.length - 1;
    for (const id of group.slice(0, group.indexOf(siteId) + 1)) {
      joinIndex = positions.length - 1;
      positions.push(...stretchOf(id).slice(positions.length > 0 ? 1 : 0));
    }
    return { positions, start: Math.max(0, joinIndex) / Math.max(1, positions.length - 1) };
  }

  return {
    corridor,
    pathTo(siteId: string, hasHistory: boolean): EvidencePath {
      const key = `${hasHistory} ${siteId}`;
      if (!known.has(key))
        known.set(key, hasHistory ? withHistory(siteId) : { positions: stretchOf(siteId), start: 0 });
      return known.get(key)!;
    },
  };
}

function cutSegment(path: readonly LonLat[], from: Site, to: Site, joins: boolean): WitnessPathSegment | null {
  let first = nearestPathIndex(from, path);
  const last = nearestPathIndex(to, path);
  const fromM = from.fallbackElevationM ?? from.elevationM;
  const toM = to.fallbackElevationM ?? to.elevationM;
  if (first < 0 || last <= first || fromM === undefined || toM === undefined) return null;
  if (joins && liesDownstream(from, path[first]!, path[first + 1]!)) first++;
  const vertices = path.slice(first, last + 1);
  if (joins && (vertices[0]![0] !== from.lon || vertices[0]![1] !== from.lat)) vertices.unshift([from.lon, from.lat]);
  return vertices.map(([lon, lat], i) => ({
    lon,
    lat,
    fallbackElevationM: mix(fromM, toM, i / (vertices.length - 1)),
  }));
}

function liesDownstream({ lon, lat }: LatLon, [x0, y0]: LonLat, [x1, y1]: LonLat): boolean {
  return (lon - x0) * (x1 - x0) * Math.cos(radians(lat)) ** 2 + (lat - y0) * (y1 - y0) > 0;
}
