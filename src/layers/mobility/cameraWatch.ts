import { type Camera, Rectangle } from '@cesium/engine';
import type { LatLon } from '../../../contract/geo.ts';
import { cameraNadir, latLonOf } from '../../engine/inDegrees.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import type { Lifetime } from '../../lib/lifetime.ts';
import { claimCameraSensitivity, releaseCameraSensitivity } from '../../overlay/camera/cameraSensitivity.ts';

const SENSITIVITY = 0.05;

/** Reports small camera movements for as long as the lifetime lasts. */
export function watchCamera(on: Lifetime, camera: Camera, owner: string, onChange: () => void): void {
  claimCameraSensitivity(camera, owner, SENSITIVITY);
  on.add(() => releaseCameraSensitivity(camera, owner));
  on.add(listenToScene(camera.changed, owner, onChange));
}

/** Each call of the result puts the work off by the delay. */
export function debounced(on: Lifetime, delayMs: number, work: () => void): () => void {
  let timer: number | null = null;
  return () => {
    on.cancelTimeout(timer);
    timer = on.timeout(work, delayMs);
  };
}

/** The middle of what the camera sees of the globe. */
export function viewCenter(camera: Camera): LatLon {
  const view = camera.computeViewRectangle();
  // With much sky in view the engine answers with the whole globe, whose middle lies in the Gulf of Guinea.
  if (!view || Rectangle.equals(view, Rectangle.MAX_VALUE)) return cameraNadir(camera);
  return latLonOf(Rectangle.center(view));
}
