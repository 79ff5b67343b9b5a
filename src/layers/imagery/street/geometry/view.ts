/** What the camera sees of the ground. */

import { Cartesian2, Cartesian3, type Cartographic, Ellipsoid } from '@cesium/engine';
import { degrees, type LatLon, METRES_PER_DEGREE, radians, wrapLongitude } from '../../../../../contract/geo.ts';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { cameraNadir, latLonOf } from '../../../../engine/inDegrees.ts';
import { clamp } from '../../../../lib/clamp.ts';
import type { ViewBox } from './coverageTiles.ts';
import type { GroundCaster } from './groundCaster.ts';

/** The screen is probed at the corners of so many cells each way. */
const GRID = 5;
const LOWEST_LAND_M = -500;

export interface ViewOptions {
  /** Metres above the ellipsoid. */
  groundHeight?: number;
  /** Ground farther from the camera doesn't count. */
  maxRange?: number;
  /** Ground this near to the point below the camera always counts. */
  nearRange?: number;
}

export function computeViewBounds(viewer: GlobeViewer, options: ViewOptions = {}): ViewBox | null {
  const points: LatLon[] = [];
  for (let column = 0; column <= GRID; column++) {
    for (let row = 0; row <= GRID; row++) {
      const point = groundOnScreen(viewer, column / GRID, row / GRID, options);
      if (point) points.push(point);
    }
  }
  if (options.nearRange) points.push(...squareAround(cameraNadir(viewer.camera), options.nearRange));
  if (points.length >= 4) return boxAround(points);
  const view = viewer.camera.computeViewRectangle();
  return view ? [degrees(view.west), degrees(view.south), degrees(view.east), degrees(view.north)] : null;
}

export function viewCentre(viewer: GlobeViewer): LatLon {
  const box = computeViewBounds(viewer);
  if (!box) return cameraNadir(viewer.camera);
  const [west, south, east, north] = box;
  return { lat: (south + north) / 2, lon: wrapLongitude((west + east + (west > east ? 360 : 0)) / 2) };
}

/** 0 while nobody knows. */
export function groundHeightUnderCamera(viewer: GlobeViewer, caster: Pick<GroundCaster, 'groundAt'>): number {
  const { globe } = viewer.scene;
  const { lon, lat } = cameraNadir(viewer.camera);
  const drawnM = globe.show ? globe.getHeight(viewer.camera.positionCartographic) : undefined;
  // Until finer terrain has loaded, the drawn globe sags kilometres below any land.
  return drawnM !== undefined && drawnM > LOWEST_LAND_M ? drawnM : (caster.groundAt(lon, lat) ?? 0);
}

/** The ground at these fractions of the canvas. */
export function groundOnScreen(
  { camera, canvas }: GlobeViewer,
  across: number,
  down: number,
  { groundHeight = 0, maxRange = Number.POSITIVE_INFINITY }: ViewOptions,
): LatLon | null {
  const { x, y, z } = Ellipsoid.WGS84.radii;
  const ground = new Ellipsoid(x + groundHeight, y + groundHeight, z + groundHeight);
  const hit = camera.pickEllipsoid(new Cartesian2(canvas.clientWidth * across, canvas.clientHeight * down), ground);
  if (!hit || Cartesian3.distance(hit, camera.positionWC) > maxRange) return null;
  const place: Cartographic | undefined = ground.cartesianToCartographic(hit);
  return place ? latLonOf(place) : null;
}

function squareAround({ lon, lat }: LatLon, reachM: number): LatLon[] {
  const north = reachM / METRES_PER_DEGREE;
  const east = north / Math.max(0.05, Math.cos(radians(lat)));
  return [lon - east, lon + east].flatMap((side) =>
    [lat - north, lat + north].map((end) => ({ lon: wrapLongitude(side), lat: clamp(end, -85, 85) })),
  );
}

function boxAround(points: readonly LatLon[]): ViewBox {
  const span = (values: number[]) => Math.max(...values) - Math.min(...values);
  const lats = points.map(({ lat }) => lat);
  const plain = points.map(({ lon }) => lon);
  const turned = plain.map((lon) => (lon < 0 ? lon + 360 : lon));
  const lons = span(plain) > 180 && span(turned) < span(plain) ? turned : plain;
  const back = (lon: number) => (lon > 180 ? lon - 360 : lon);
  return [back(Math.min(...lons)), Math.min(...lats), back(Math.max(...lons)), Math.max(...lats)];
}
