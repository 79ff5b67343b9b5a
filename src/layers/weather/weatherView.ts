import { Cartesian2, type Cartesian3 } from '@cesium/engine';
import type { Box, LatLon } from '../../../contract/geo.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { boxOf, latLonOf } from '../../engine/inDegrees.ts';

/** What the camera sees, in degrees; across the antimeridian west is greater than east. */
export function viewBounds({ camera, scene }: GlobeViewer): Box | null {
  const view = camera.computeViewRectangle(scene.ellipsoid);
  return view ? boxOf(view) : null;
}

/** The point of the ellipsoid under the middle of the canvas; null when that looks at space. */
export function mapCentre({ camera, scene }: GlobeViewer): (LatLon & { position: Cartesian3 }) | null {
  const middle = new Cartesian2(scene.canvas.clientWidth / 2, scene.canvas.clientHeight / 2);
  const position = middle.x > 0 && middle.y > 0 && camera.pickEllipsoid(middle, scene.ellipsoid);
  if (!position) return null;
  return { ...latLonOf(scene.ellipsoid.cartesianToCartographic(position)), position };
}
