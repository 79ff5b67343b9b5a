import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { Horizon } from '../world/horizon.ts';

/** What every layer asks once in each pass over its sprites. */

type Camera = GlobeViewer['camera'];

const horizon = new Horizon();

/** Tells by `isPointVisible` what the Earth hides from the camera. One object for all, valid until the next call. */
export function cameraHorizonOccluder({ positionWC }: Camera): Horizon {
  horizon.setCamera(positionWC);
  return horizon;
}

/** Stays the same while the camera moves less than about 10 m and hardly turns. */
export function cameraPoseSignature({ positionWC: { x, y, z }, heading, pitch, roll }: Camera): string {
  const place = [x, y, z].map((metres) => Math.round(metres / 10));
  return [...place, ...[heading, pitch, roll].map((angle) => angle.toFixed(3))].join(':');
}
