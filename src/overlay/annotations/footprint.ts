import { Cartesian3, Cartographic, type Scene } from '@cesium/engine';
import { type LonLat, METRES_PER_DEGREE, radians } from '../../../contract/geo.ts';
import { attempt } from '../../lib/attempt.ts';

/** The outline of a building stands so far outside its walls. */
const MARGIN_M = 3;
/** Heights outside this range come from stray pieces of a tile. */
const BELIEVABLE_M = { lowest: -430, highest: 9000 } as const;
/** Around the footprint, east and north. Several, because trees and neighbours stand in the way. */
const PROBES: readonly LonLat[] = [
  [1, 0],
  [-1, 0],
  [0, 1],
  [0, -1],
  [0.7, 0.7],
  [-0.7, -0.7],
  [0.7, -0.7],
  [-0.7, 0.7],
];
const BASE_PERCENTILE = 0.3;

/** A level sheet of metres around the middle of a ring. */
interface Plan {
  readonly points: readonly LonLat[];
  toLonLat(east: number, north: number): LonLat;
}

function plan(ring: readonly LonLat[]): Plan {
  const [firstLon] = ring[0]!;
  // A ring across the antimeridian has its points at both ends of the scale.
  const lons = ring.map(([lon]) => lon - 360 * Math.round((lon - firstLon) / 360));
  const middleLon = mean(lons);
  const middleLat = mean(ring.map(([, lat]) => lat));
  const eastM = METRES_PER_DEGREE * Math.cos(radians(middleLat));
  return {
    points: ring.map(([, lat], index) => [(lons[index]! - middleLon) * eastM, (lat - middleLat) * METRES_PER_DEGREE]),
    toLonLat: (east, north) => [middleLon + east / eastM, middleLat + north / METRES_PER_DEGREE],
  };
}

/** The ring a little larger, so that the walls of the building don't cover it. */
export function expandFootprint(ring: readonly LonLat[]): LonLat[] {
  const { points, toLonLat } = plan(ring);
  return points.map(([east, north]) => {
    const distanceM = Math.hypot(east, north);
    const scale = distanceM > 0 ? (distanceM + MARGIN_M) / distanceM : 1;
    return toLonLat(east * scale, north * scale);
  });
}

/** At most so many of the ring's points, evenly chosen. */
export function thinRing(ring: readonly LonLat[], most: number): readonly LonLat[] {
  if (ring.length <= most) return ring;
  return Array.from({ length: most }, (_, index) => ring[Math.floor((index * ring.length) / most)]!);
}

/** The height of the ground around a building as it is drawn; unknown when that can't be measured. */
export function estimateFootprintBaseHeight(
  scene: Pick<Scene, 'clampToHeight' | 'clampToHeightSupported'>,
  ring: readonly LonLat[],
  /** What stands there but is not ground. */
  objectsToExclude: object[] = [],
): number | undefined {
  if (!scene.clampToHeightSupported) return undefined;
  const { points, toLonLat } = plan(ring);
  const distanceM = 1.5 * Math.max(...points.map(([east, north]) => Math.hypot(east, north))) + 12;
  const heights = PROBES.map(([east, north]) => {
    const [lon, lat] = toLonLat(east * distanceM, north * distanceM);
    return groundHeight(scene, Cartesian3.fromDegrees(lon, lat), objectsToExclude);
  })
    .filter((height) => height >= BELIEVABLE_M.lowest && height <= BELIEVABLE_M.highest)
    .sort((a, b) => a - b);
  return heights[Math.floor(heights.length * BASE_PERCENTILE)];
}

function groundHeight(scene: Pick<Scene, 'clampToHeight'>, position: Cartesian3, objectsToExclude: object[]): number {
  const clamped = attempt(() => scene.clampToHeight(position, objectsToExclude));
  return clamped ? Cartographic.fromCartesian(clamped).height : Number.NaN;
}

function mean(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0) / values.length;
}
