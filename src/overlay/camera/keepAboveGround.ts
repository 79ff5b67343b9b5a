import { Cartesian3, Matrix4 } from '@cesium/engine';
import { groundUnderCamera } from '../../engine/cameraState.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';

const CLEARANCE_M = 5;

const eye = new Cartesian3();

/**
 * Lifts the camera out of the ground. The engine does so too, but only once the ground under the camera has been level
 * for a while, which a camera that moves by itself may never see.
 */
export function keepAboveGround({ scene, camera }: GlobeViewer): void {
  const place = camera.positionCartographic;
  const groundM = groundUnderCamera(scene);
  if (groundM === undefined || place.height >= groundM + CLEARANCE_M) return;
  Cartesian3.fromRadians(place.longitude, place.latitude, groundM + CLEARANCE_M, undefined, eye);
  camera.worldToCameraCoordinatesPoint(eye, eye);
  if (Matrix4.equals(camera.transform, Matrix4.IDENTITY)) Cartesian3.clone(eye, camera.position);
  // Whatever the camera circles stays in the middle of the picture.
  else camera.lookAtTransform(camera.transform, eye);
}
