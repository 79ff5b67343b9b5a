/** Between the camera's view and an imagery box. */

import { Cartesian3, Cartographic, type PerspectiveFrustum } from '@cesium/engine';
import type { Box, LatLon } from '../../../../contract/geo.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { boxOf, latLonOf } from '../../../engine/inDegrees.ts';
import { pickViewMiddle } from '../../../engine/viewMiddle.ts';
import { clamp } from '../../../lib/clamp.ts';

const FIT_VIEW_WIDTH_KM = 400;
const FIT_HEIGHT_KM_RANGE = [5, 400] as const;
const ZOOM_FIT_FLIGHT_S = 1.2;

export function boxOfView({ camera }: GlobeViewer): Box | null {
  const view = camera.computeViewRectangle();
  if (!view) return null;
  return boxOf(view);
}

export function viewCenterOnGround(viewer: GlobeViewer): LatLon | null {
  const ground = pickViewMiddle(viewer);
  return ground ? latLonOf(Cartographic.fromCartesian(ground)) : null;
}

/** Flies to where the whole view makes a valid box. Returns that height in metres. */
export function flyToFit(viewer: GlobeViewer, { lon, lat }: LatLon): number {
  const heightM = fitHeightForView(viewer);
  viewer.camera.flyTo({
    destination: Cartesian3.fromDegrees(lon, lat, heightM),
    orientation: { heading: 0, pitch: -Math.PI / 2, roll: 0 },
    duration: ZOOM_FIT_FLIGHT_S,
  });
  return heightM;
}

function fitHeightForView({ camera, canvas }: GlobeViewer): number {
  const { fovy = Number.NaN } = camera.frustum as PerspectiveFrustum;
  const tangent = Math.tan(fovy / 2) * (canvas.clientWidth / canvas.clientHeight) || Math.tan(Math.PI / 6);
  return 1000 * clamp(FIT_VIEW_WIDTH_KM / (2 * tangent), ...FIT_HEIGHT_KM_RANGE);
}
