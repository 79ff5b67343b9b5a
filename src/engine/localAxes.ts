import { Cartesian3, Ellipsoid } from '@cesium/engine';

const scratchUp = new Cartesian3();

/** East and north at a place on or above the ground. At the poles any direction may be east. */
export function localAxes(position: Cartesian3, east: Cartesian3, north: Cartesian3): void {
  const up = Ellipsoid.WGS84.geodeticSurfaceNormal(position, scratchUp) ?? Cartesian3.UNIT_Z;
  const length = Math.hypot(position.x, position.y);
  if (length > 1) Cartesian3.fromElements(-position.y / length, position.x / length, 0, east);
  else Cartesian3.clone(Cartesian3.UNIT_Y, east);
  Cartesian3.cross(up, east, north);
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
  return ((((Math.atan2(east, north) * 180) / Math.PI) % 360) + 360) % 360;
}
