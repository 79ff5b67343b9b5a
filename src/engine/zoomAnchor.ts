import type { Cartesian2, Scene } from '@cesium/engine';

/** Wheel events of one turn come closer together. */
const MAX_TURN_GAP_MS = 500;

/**
 * Makes each new turn of the wheel zoom at what is under the pointer then. The engine keeps the place of an earlier turn
 * until the pointer moves. If the camera had flown elsewhere meanwhile, the zoom threw it a thousand kilometres off.
 */
export function mendZoomAnchor({ canvas, screenSpaceCameraController }: Scene): void {
  const { _zoomMouseStart } = screenSpaceCameraController as unknown as { _zoomMouseStart: Cartesian2 };
  let turnedAtMs = 0;
  canvas.addEventListener('wheel', ({ timeStamp }) => {
    if (timeStamp - turnedAtMs > MAX_TURN_GAP_MS) _zoomMouseStart.x = -1; // as the engine itself does to pick anew
    turnedAtMs = timeStamp;
  });
}
