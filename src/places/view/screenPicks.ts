/** What the camera looks at. */

import { Cartesian2, Cartesian3, Cartographic, Ellipsoid } from '@cesium/engine';
import { degrees, type LatLon } from '../../../contract/geo.ts';
import type { LatitudeLongitude } from '../../../contract/places.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { latLonOf } from '../../engine/inDegrees.ts';
import { pickDrawnPosition } from '../../engine/scenePicks.ts';
import { attempt } from '../../lib/attempt.ts';
import { clamp } from '../../lib/clamp.ts';
import { scenePointAt } from '../../overlay/styleLens.ts';

/** Fractions of the canvas: the centre first, then the upper two. */
const SAMPLE_POINTS = [
  [0.5, 0.5],
  [0.25, 0.35],
  [0.75, 0.35],
  [0.25, 0.65],
  [0.75, 0.65],
  [0.5, 0.25],
  [0.5, 0.75],
] as const;

/** An empty depth buffer yields positions inside the Earth or far out in space. */
export function isPickedWorldPosition(position: Cartesian3 | null | undefined): position is Cartesian3 {
  const radiusM = position ? Cartesian3.magnitude(position) : 0;
  return radiusM >= 6e6 && radiusM <= 1e9;
}

export function pickScreenCenter(viewer: GlobeViewer): Cartesian3 | null {
  return pickPosition(viewer, 0.5, 0.5);
}

/** The point of the world that is seen at these fractions of the canvas, also through a style's lens. */
export function pickWorldFromScreen(viewer: GlobeViewer, fx: number, fy: number): (LatLon & { height: number }) | null {
  const position = pickPosition(viewer, fx, fy);
  if (!position) return null;
  const place = Cartographic.fromCartesian(position);
  return { ...latLonOf(place), height: place.height || 0 };
}

/** The ground at the centre of the screen, else under the camera. */
export function viewCentre(viewer: GlobeViewer): LatLon {
  return pickWorldFromScreen(viewer, 0.5, 0.5) ?? latLonOf(viewer.camera.positionCartographic);
}

/** Up to seven points of the ground across the screen. */
export function sampleViewport(viewer: GlobeViewer): LatitudeLongitude[] {
  return SAMPLE_POINTS.flatMap(([fx, fy]) => {
    const point = screenPoint(viewer, fx, fy);
    const position = point && attempt(() => viewer.camera.pickEllipsoid(point, Ellipsoid.WGS84));
    return isPickedWorldPosition(position) ? [roundedPoint(Cartographic.fromCartesian(position), 4)] : [];
  });
}

/** The view as geocoders take it: `south,west|north,east`. */
export function viewportBias({ camera }: GlobeViewer): string | null {
  const view = attempt(() => camera.computeViewRectangle());
  if (!view || Number.isNaN(view.south + view.west + view.north + view.east)) return null;
  const [south, west, north, east] = [view.south, view.west, view.north, view.east].map((side) =>
    degrees(side).toFixed(4),
  );
  return `${south},${west}|${north},${east}`;
}

/** The height of the drawn ground or roof; 0 where nothing is loaded. */
export function sampleGroundHeight({ scene }: GlobeViewer, lon: number, lat: number): number {
  const clamped = scene.clampToHeightSupported && attempt(() => scene.clampToHeight(Cartesian3.fromDegrees(lon, lat)));
  const heightM = clamped ? Cartographic.fromCartesian(clamped)?.height : undefined;
  if (Number.isFinite(heightM)) return heightM!;
  return Math.max(0, attempt(() => scene.globe.getHeight(Cartographic.fromDegrees(lon, lat))) || 0);
}

export function roundedPoint(place: Cartographic, decimals: number): LatitudeLongitude {
  const { lat, lon } = latLonOf(place);
  return { latitude: Number(lat.toFixed(decimals)), longitude: Number(lon.toFixed(decimals)) };
}

function pickPosition(viewer: GlobeViewer, fx: number, fy: number): Cartesian3 | null {
  const { scene, camera } = viewer;
  const seen = screenPoint(viewer, fx, fy);
  if (!seen) return null;
  const point = scenePointAt(scene, seen);
  const picks = [
    () => pickDrawnPosition(scene, point),
    () => camera.pickEllipsoid(point, Ellipsoid.WGS84),
    () => scene.globe.pick(camera.getPickRay(point)!, scene),
  ];
  for (const pick of picks) {
    const position = attempt(pick);
    if (isPickedWorldPosition(position)) return position;
  }
  return null;
}

function screenPoint({ canvas }: GlobeViewer, fx: number, fy: number): Cartesian2 | null {
  const [width, height] = [canvas.clientWidth || canvas.width, canvas.clientHeight || canvas.height];
  return width && height ? new Cartesian2(clamp(fx, 0, 1) * width, clamp(fy, 0, 1) * height) : null;
}
