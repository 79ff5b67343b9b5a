import { Cartesian3, Ellipsoid } from '@cesium/engine';
import { degrees, wrapDeg360 } from '../../contract/geo.ts';

const { x: RX, y: RY, z: RZ } = Ellipsoid.WGS84.oneOverRadiiSquared;

/** East and north at a place on or above the ground. At the poles any direction may be east. */
export function localAxes({ x, y, z }: Cartesian3, east: Cartesian3, north: Cartesian3): void {
  const length = Math.sqrt(x * x + y * y);
  const isPole = length <= 1;
  east.x = isPole ? 0 : -y / length;
  east.y = isPole ? 1 : x / length;
  east.z = 0;
  // Up and east at right angles; written out, since it runs for every icon.
  const [ux, uy, uz] = [x * RX, y * RY, z * RZ];
  const scale = 1 / Math.sqrt(ux * ux + uy * uy + uz * uz);
  north.x = -uz * east.y * scale;
  north.y = uz * east.x * scale;
  north.z = (ux * east.y - uy * east.x) * scale;
}

const scratchOffset = new Cartesian3();
const scratchEast = new Cartesian3();
const scratchNorth = new Cartesian3();

/** The course from one place to another, in degrees; null when they are too close to tell. */
export function courseBetween(from: Cartesian3, to: Cartesian3, minimumM = 25): number | null {
  const offset = Cartesian3.subtract(to, from, scratchOffset);
  if (!(Cartesian3.magnitude(offset) >= minimumM)) return null;
  localAxes(from, scratchEast, scratchNorth);
  return courseOf(Cartesian3.dot(offset, scratchEast), Cartesian3.dot(offset, scratchNorth));
}

/** Null when there is no horizontal part to speak of. */
function courseOf(east: number, north: number): number | null {
  if (Math.hypot(east, north) < 1) return null;
  return wrapDeg360(degrees(Math.atan2(east, north)));
}
