import { type Cartesian3, Cartographic } from '@cesium/engine';
import type { Box, LatLon } from '../../../contract/geo.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { boxOf, latLonOf } from '../../engine/inDegrees.ts';
import { pickViewMiddle } from '../../engine/viewMiddle.ts';

/** What the camera sees, in degrees; across the antimeridian west is greater than east. */
export function viewBounds({ camera, scene }: GlobeViewer): Box | null {
  const view = camera.computeViewRectangle(scene.ellipsoid);
  return view ? boxOf(view) : null;
}

/** The point of the ellipsoid under the middle of the canvas; null when that looks at space. */
export function mapCentre(viewer: GlobeViewer): (LatLon & { position: Cartesian3 }) | null {
  const position = pickViewMiddle(viewer);
  return position ? { ...latLonOf(Cartographic.fromCartesian(position)), position } : null;
}
