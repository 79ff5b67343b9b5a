import { CameraEventType, Cartesian2, type Scene } from '@cesium/engine';

interface Stroke {
  readonly startPosition: Cartesian2;
  readonly endPosition: Cartesian2;
}

interface Aggregator {
  getMovement(type: CameraEventType, modifier?: number): { distance: Stroke };
}

/**
 * Makes a pinch zoom as far as the fingers move: twice as far apart is half as far away. The engine goes by pixels, as
 * for a mouse, and so hardly moves on a phone.
 */
export function mendPinchZoom({ canvas, screenSpaceCameraController: controller }: Scene): void {
  const aggregator = (controller as unknown as { _aggregator: Aggregator })._aggregator;
  const getMovement = aggregator.getMovement.bind(aggregator);
  const distance = { startPosition: new Cartesian2(), endPosition: new Cartesian2() };
  aggregator.getMovement = (type, modifier) => {
    const movement = getMovement(type, modifier);
    if (type !== CameraEventType.PINCH) return movement;
    const [before, after] = [movement.distance.startPosition.y, movement.distance.endPosition.y];
    const shareOfWay = before > 0 && after > 0 ? 1 - before / after : 0;
    // The engine moves by distance × zoomFactor × pixels ÷ the canvas's height.
    distance.endPosition.y = (shareOfWay * canvas.clientHeight) / controller.zoomFactor;
    return { ...movement, distance };
  };
}
