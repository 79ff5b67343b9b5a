import { type Camera, Cartographic } from '@cesium/engine';
import type { LatLon } from '../../../contract/geo.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { cameraNadir, latLonOf } from '../../engine/inDegrees.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { pickViewMiddle } from '../../engine/viewMiddle.ts';
import type { Lifetime } from '../../lib/lifetime.ts';
import { claimCameraSensitivity, releaseCameraSensitivity } from '../../overlay/camera/cameraSensitivity.ts';

const SENSITIVITY = 0.05;

/** Reports small camera movements for as long as the lifetime lasts. */
export function watchCamera(on: Lifetime, camera: Camera, owner: string, onChange: () => void): void {
  claimCameraSensitivity(camera, owner, SENSITIVITY);
  on.add(() => releaseCameraSensitivity(camera, owner));
  on.add(listenToScene(camera.changed, owner, onChange));
}

/** The ground in the middle of the picture, or under the camera when that shows the sky. */
export function viewCenter(viewer: GlobeViewer): LatLon {
  const middle = pickViewMiddle(viewer);
  return middle ? latLonOf(Cartographic.fromCartesian(middle)) : cameraNadir(viewer.camera);
}
