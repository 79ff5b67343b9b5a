import { type LonLat, wrapLongitude } from '../../../../../contract/geo.ts';
import type { TerrainHeights } from '../../../../app/ground/terrainHeights.ts';
import { RecentMap } from '../../../../lib/recentMap.ts';
import { DENSIFY_STEP_DEG, densifyPolyline, FINE_DENSIFY_STEP_DEG } from './lines.ts';

const GROUND_CAST_STEP_DEG = 0.001;
const GROUND_CAST_CACHE_MAX = 50_000;
/** A request that needs more is refused; a tile of the finest zoom needs about half. */
const GROUND_CAST_MAX_CORNERS = 1024;
const GROUND_CAST_LIFT_M = 2;
/** A surface of the 3D tiles this near to the terrain is the road. Higher ones are trees, roofs and bridges. */
const TRUSTED_OFFSET_M = { min: -30, max: 3 };
const MESH_CLEARANCE_M = 1;
const GAP_SPAN = 8;

export type HeightLookup = (lon: number, lat: number) => number | null;

/** The terrain's height at a point, and that of the 3D tiles if known. */
export interface SurfaceSample {
  readonly dem: number;
  readonly mesh: number | null;
}

export type GroundCaster = ReturnType<typeof createGroundCaster>;

/** Terrain heights on a grid, fetched ahead, so that whole lines can be laid on the ground from memory. */
export function createGroundCaster({ terrain }: { terrain: Pick<TerrainHeights, 'resolveEllipsoidalGround'> }) {
  const corners = new RecentMap<number, number>(GROUND_CAST_CACHE_MAX);
  const keyOf = (column: number, row: number) => column * 200_000 + row;
  const toDegrees = (index: number) => Number((index * GROUND_CAST_STEP_DEG).toFixed(6));
  let lastRequest = Promise.resolve(true);

  async function fetchCorners(points: readonly LonLat[], signal?: AbortSignal): Promise<boolean> {
    signal?.throwIfAborted();
    const missing = new Map<number, { lon: number; lat: number }>();
    for (const [lon, lat] of points) {
      for (let corner = 0; corner < 4; corner++) {
        const column = Math.floor(lon / GROUND_CAST_STEP_DEG) + (corner & 1);
        const row = Math.floor(lat / GROUND_CAST_STEP_DEG) + (corner >> 1);
        const key = keyOf(column, row);
        if (corners.get(key) !== undefined || missing.has(key)) continue;
        missing.set(key, { lon: wrapLongitude(toDegrees(column)), lat: toDegrees(row) });
      }
      if (missing.size > GROUND_CAST_MAX_CORNERS) return false;
    }
    const keys = [...missing.keys()];
    const heights = await terrain.resolveEllipsoidalGround([...missing.values()], { signal });
    for (const [index, { ellipsoid, source }] of heights.entries()) {
      // An estimate from the geoid would bury the lines in any hill.
      if (source === 'reearth' && ellipsoid !== null) corners.set(keys[index]!, ellipsoid);
    }
    return keys.every((key) => corners.peek(key) !== undefined);
  }

  /** True when `groundAt` now knows every point. Requests run one after another, so no corner is fetched twice. */
  function prepare(points: readonly LonLat[], { signal }: { signal?: AbortSignal } = {}): Promise<boolean> {
    lastRequest = lastRequest.then(() => fetchCorners(points, signal)).catch(() => false);
    return lastRequest;
  }

  const groundAt: HeightLookup = (lon, lat) => {
    const [x, y] = [lon / GROUND_CAST_STEP_DEG, lat / GROUND_CAST_STEP_DEG];
    const [column, row] = [Math.floor(x), Math.floor(y)];
    const at = (east: number, north: number) => corners.peek(keyOf(column + east, row + north)) ?? Number.NaN;
    const alongRow = (north: number) => at(0, north) * (column + 1 - x) + at(1, north) * (x - column);
    const heightM = alongRow(0) * (row + 1 - y) + alongRow(1) * (y - row);
    return Number.isNaN(heightM) ? null : heightM;
  };

  /** How high to draw each point; null when the terrain under any is unknown. */
  function castPoints(points: readonly LonLat[], meshAt?: HeightLookup): number[] | null {
    const samples: SurfaceSample[] = [];
    for (const [lon, lat] of points) {
      const dem = groundAt(lon, lat);
      if (dem === null) return null;
      samples.push({ dem, mesh: meshAt?.(lon, lat) ?? null });
    }
    return castSurfaceHeights(samples);
  }

  return {
    prepare,
    prepareLines(lines: readonly (readonly LonLat[])[], options?: { signal?: AbortSignal }): Promise<boolean> {
      const steps = [DENSIFY_STEP_DEG, FINE_DENSIFY_STEP_DEG];
      const points = steps.flatMap((step) => lines.flatMap((line) => densifyPolyline(line, step)));
      return prepare(points, options);
    },
    groundAt,
    castPoints,
    /** Longitude, latitude and height of each point in one flat list. */
    castLine(line: readonly LonLat[], { meshAt }: { meshAt?: HeightLookup } = {}): number[] | null {
      const points = densifyPolyline(line, meshAt ? FINE_DENSIFY_STEP_DEG : DENSIFY_STEP_DEG);
      return castPoints(points, meshAt)?.flatMap((heightM, index) => [...points[index]!, heightM]) ?? null;
    },
  };
}

/** Follows the road where the 3D tiles show it, passes under short obstacles, and elsewhere floats over the terrain. */
export function castSurfaceHeights(samples: readonly SurfaceSample[]): number[] {
  const offsets = samples.map(({ dem, mesh }) => (mesh === null ? Number.NaN : mesh - dem));
  const isTrusted = (index: number) =>
    offsets[index]! >= TRUSTED_OFFSET_M.min && offsets[index]! <= TRUSTED_OFFSET_M.max;
  const stepsToTrusted = (index: number, direction: number) => {
    for (let steps = 1; steps <= GAP_SPAN; steps++) if (isTrusted(index + direction * steps)) return steps;
    return 0;
  };
  return samples.map(({ dem }, index) => {
    if (isTrusted(index)) return dem + offsets[index]! + MESH_CLEARANCE_M;
    const back = offsets[index]! > TRUSTED_OFFSET_M.max ? stepsToTrusted(index, -1) : 0;
    const ahead = back && stepsToTrusted(index, 1);
    if (!ahead) return dem + GROUND_CAST_LIFT_M;
    return dem + (offsets[index - back]! * ahead + offsets[index + ahead]! * back) / (back + ahead) + MESH_CLEARANCE_M;
  });
}
