/** Which tiles the camera sees, and whether a view is as good as loaded. */

import { Cartesian2, Cartographic, Matrix4, type Scene, Transforms } from '@cesium/engine';
import {
  bearingDeg,
  degrees,
  destinationOf,
  haversineKm,
  type LatLon,
  type LonLat,
  radians,
  wrapLongitude,
} from '../../../../../contract/geo.ts';
import { type Bounds, type Tile, tileBounds, tilesForBounds } from '../../../../app/vectorTiles/tileMaths.ts';
import { cameraNadir, latLonOf } from '../../../../engine/inDegrees.ts';
import { clamp } from '../../../../lib/clamp.ts';
import type { ViewBounds } from '../roads/trafficRoad.ts';

export const TRAFFIC_LOCAL_ROADS_MAX_ALTITUDE_M = 4_500;
const TRAFFIC_COVERAGE_RANGE_KM = 10;
const TRAFFIC_COVERAGE_MAX_TILES = 16;
const TRAFFIC_FETCH_PULL_MAX_KM = 12;
const TRAFFIC_VIEW_REUSE_OVERLAP = 0.6;
const TRAFFIC_VIEW_REUSE_CENTER_KM = 0.35;
const MAX_BOX_DEG = 0.05;
const KM_PER_DEGREE = 111.195;

/** With its tiles, or near the antimeridian and the poles a plain box. Null when the camera sees no ground. */
export function viewBoundsOf(scene: Scene, groundM: number): ViewBounds | null {
  return coverageOf(scene, groundM) ?? fallbackBoxOf(scene);
}

export function boundsKey({ coverage, south, west, north, east }: ViewBounds): string {
  return coverage?.key ?? [south, west, north, east].map((edge) => edge.toFixed(4)).join(',');
}

export function isSameView(next: ViewBounds, loaded: ViewBounds): boolean {
  if (next.coverage) return boundsKey(next) === boundsKey(loaded) && next.coverage.viewKey === loaded.coverage?.viewKey;
  const width = Math.max(0, Math.min(next.east, loaded.east) - Math.max(next.west, loaded.west));
  const height = Math.max(0, Math.min(next.north, loaded.north) - Math.max(next.south, loaded.south));
  const [from, to] = [centerOf(next), centerOf(loaded)];
  return (
    width * height >= TRAFFIC_VIEW_REUSE_OVERLAP * (next.east - next.west) * (next.north - next.south) &&
    haversineKm(from.lat, from.lon, to.lat, to.lon) < TRAFFIC_VIEW_REUSE_CENTER_KM
  );
}

function coverageOf(scene: Scene, groundM: number): ViewBounds | null {
  const { camera } = scene;
  const near = cameraNadir(camera);
  const { latitude, longitude, height } = camera.positionCartographic;
  const kmPerLon = KM_PER_DEGREE * Math.max(0.05, Math.cos(latitude));
  // High land meets a slanted ray long before the ellipsoid does, so what is seen lies nearer by this share.
  const share = height > 0 ? clamp(1 - groundM / height, 0, 1) : 1;
  const offsets = groundOffsetsKm(scene, near, kmPerLon).flatMap(([east, north]) =>
    [1, share].map((factor) => [east * factor, north * factor] as const),
  );
  for (let rangeKm = TRAFFIC_COVERAGE_RANGE_KM; ; rangeKm *= 0.8) {
    const polygon = convexHull(
      offsets.map(([east, north]): LonLat => {
        const scale = Math.min(1, rangeKm / Math.hypot(east, north));
        return [near.lon + (east * scale) / kmPerLon, near.lat + (north * scale) / KM_PER_DEGREE];
      }),
    );
    if (polygon.length < 3 || !polygon.every(([lon, lat]) => Math.abs(lon) <= 180 && Math.abs(lat) <= 85)) return null;
    const coarse = coverTiles(polygon, 12, near);
    if (coarse.length > TRAFFIC_COVERAGE_MAX_TILES) continue;
    const isLow = height <= TRAFFIC_LOCAL_ROADS_MAX_ALTITUDE_M;
    const detail = isLow ? coverTiles(polygon, 14, near).slice(0, TRAFFIC_COVERAGE_MAX_TILES) : [];
    const key = [...coarse, ...detail]
      .map(({ z, x, y }) => `${z}/${x}/${y}`)
      .sort()
      .join('|');
    const pose = [latitude, longitude, height / 10_000, camera.heading, camera.pitch];
    return {
      ...boxOf(polygon),
      coverage: { rangeKm, coarse, detail, key, viewKey: pose.map((n) => n.toFixed(7)).join() },
    };
  }
}

/** Where a grid over the screen's middle square meets the ground, east and north of the camera. Sky counts as far. */
function groundOffsetsKm({ camera, canvas }: Scene, near: LatLon, kmPerLon: number): (readonly [number, number])[] {
  const side = Math.min(canvas.clientWidth, canvas.clientHeight);
  const toLocal = Matrix4.inverseTransformation(Transforms.eastNorthUpToFixedFrame(camera.positionWC), new Matrix4());
  return Array.from({ length: 25 }, (_, i) => {
    const pixel = new Cartesian2(
      canvas.clientWidth / 2 + side * ((i % 5) / 4 - 0.5),
      canvas.clientHeight / 2 + side * (Math.floor(i / 5) / 4 - 0.5),
    );
    const hit = groundAt(camera, pixel);
    if (hit) return [wrapLongitude(hit.lon - near.lon) * kmPerLon, (hit.lat - near.lat) * KM_PER_DEGREE];
    const direction = camera.getPickRay(pixel)?.direction;
    const { x, y } = direction ? Matrix4.multiplyByPointAsVector(toLocal, direction, direction) : Cartesian2.ZERO;
    const scale = TRAFFIC_COVERAGE_RANGE_KM / (Math.hypot(x, y) || 1);
    return [x * scale, y * scale];
  });
}

function groundAt(camera: Scene['camera'], pixel: Cartesian2): LatLon | null {
  const hit = camera.pickEllipsoid(pixel);
  const place = hit && Cartographic.fromCartesian(hit);
  return place ? latLonOf(place) : null;
}

/** The tiles that meet a convex, counter-clockwise polygon, the nearest first. */
function coverTiles(polygon: readonly LonLat[], zoom: number, near: LatLon): Tile[] {
  const lonScale = Math.cos(radians(near.lat));
  return tilesForBounds(boxOf(polygon), zoom, { maxTiles: 4_096 })
    .flatMap((tile) => {
      const box = tileBounds(tile.z, tile.x, tile.y);
      const corners = [box.west, box.east].flatMap((lon): LonLat[] => [
        [lon, box.south],
        [lon, box.north],
      ]);
      const isOutside = polygon.some((from, i) =>
        corners.every((corner) => cross(from, polygon[(i + 1) % polygon.length]!, corner) < -1e-12),
      );
      const { lat, lon } = centerOf(box);
      return isOutside ? [] : { tile, distance: Math.hypot((lon - near.lon) * lonScale, lat - near.lat) };
    })
    .sort((a, b) => a.distance - b.distance)
    .map(({ tile }) => tile);
}

function fallbackBoxOf({ camera, canvas }: Scene): Bounds | null {
  const view = camera.computeViewRectangle();
  if (!view) return null;
  const nadir = cameraNadir(camera);
  const hit = groundAt(camera, new Cartesian2(canvas.clientWidth / 2, canvas.clientHeight / 2)) ?? nadir;
  const pullKm = Math.min(TRAFFIC_FETCH_PULL_MAX_KM, haversineKm(nadir.lat, nadir.lon, hit.lat, hit.lon));
  const { lat, lon } = destinationOf(
    nadir.lat,
    nadir.lon,
    bearingDeg(nadir.lat, nadir.lon, hit.lat, hit.lon),
    pullKm * 1000,
  );
  const [width, height] = [Math.min(degrees(view.width), MAX_BOX_DEG), Math.min(degrees(view.height), MAX_BOX_DEG)];
  const [west, south] = [clamp(lon - width / 2, -180, 180 - width), clamp(lat - height / 2, -85, 85 - height)];
  return { west, east: Math.min(180, west + width), south, north: south + height };
}

const cross = (from: LonLat, to: LonLat, point: LonLat) =>
  (to[0] - from[0]) * (point[1] - from[1]) - (to[1] - from[1]) * (point[0] - from[0]);

/** Counter-clockwise. */
function convexHull(points: readonly LonLat[]): LonLat[] {
  const sorted = points.toSorted((a, b) => a[0] - b[0] || a[1] - b[1]);
  return [sorted, sorted.toReversed()].flatMap((half) => {
    const chain: LonLat[] = [];
    for (const point of half) {
      while (chain.length > 1 && cross(chain.at(-2)!, chain.at(-1)!, point) <= 0) chain.pop();
      chain.push(point);
    }
    return chain.slice(0, -1);
  });
}

function boxOf(points: readonly LonLat[]): Bounds {
  const [lons, lats] = [points.map(([lon]) => lon), points.map(([, lat]) => lat)];
  return { west: Math.min(...lons), east: Math.max(...lons), south: Math.min(...lats), north: Math.max(...lats) };
}

const centerOf = ({ south, west, north, east }: Bounds): LatLon => ({
  lat: (south + north) / 2,
  lon: (west + east) / 2,
});
