import { type CameraEventType, Cartesian2, type Scene } from '@cesium/engine';

interface ScreenSpaceControls {
  readonly _zoomMouseStart: Cartesian2;
  readonly _aggregator: { getStartMousePosition(type: CameraEventType, modifier?: number): Cartesian2 };
}

/** Wheel events of one turn come closer together. */
const MAX_TURN_GAP_MS = 500;

/**
 * Makes each new turn of the wheel zoom at what is under the pointer then. The engine keeps the place of an earlier turn
 * until the pointer moves. If the camera had flown elsewhere meanwhile, the zoom threw it a thousand kilometres off.
 */
export function mendZoomAnchor({ canvas, screenSpaceCameraController }: Scene): void {
  const { _zoomMouseStart, _aggregator } = screenSpaceCameraController as unknown as ScreenSpaceControls;
  let turnedAtMs = 0;
  canvas.addEventListener('wheel', ({ timeStamp }) => {
    if (timeStamp - turnedAtMs > MAX_TURN_GAP_MS) _zoomMouseStart.x = -1; // as the engine itself does to pick anew
    turnedAtMs = timeStamp;
  });

  const getStart = _aggregator.getStartMousePosition.bind(_aggregator);
  _aggregator.getStartMousePosition = (type, modifier) => {
    const start = getStart(type, modifier);
    const isMiddle = start.x === canvas.clientWidth / 2 && start.y === canvas.clientHeight / 2;
    // The engine turns the globe from the pointer to the middle. Where both are the same it finds no axis, and the camera
    // is lost for good.
    return isMiddle ? new Cartesian2(start.x + 0.5, start.y) : start;
  };
}
