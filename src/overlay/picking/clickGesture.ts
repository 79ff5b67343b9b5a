import { type Cartesian2, type ScreenSpaceEventHandler, ScreenSpaceEventType } from '@cesium/engine';
import { isPointerFree } from './pointerOwnership.ts';

/** How the pointer moved between press and release. */
export interface ClickGesture {
  /** The length of its whole path, not the distance between its ends. */
  readonly travelPx: number;
  readonly durationMs: number;
}

const MAX_TRAVEL_PX = 6;
const MAX_CLICK_MS = 400;

/** The hand held still: it pointed at something, and did not drag the globe. */
export function isShortTravelGesture({ travelPx = Number.POSITIVE_INFINITY }: Partial<ClickGesture>): boolean {
  return travelPx <= MAX_TRAVEL_PX;
}

/** Still and short: only this may end a selection. */
export function isClickGesture(gesture: Partial<ClickGesture>): boolean {
  const { durationMs = Number.POSITIVE_INFINITY } = gesture;
  return isShortTravelGesture(gesture) && durationMs <= MAX_CLICK_MS;
}

/** Reports left clicks with their gesture, and none while a tool holds the pointer. */
export function bindGuardedLeftClick(
  handler: ScreenSpaceEventHandler,
  onClick: (event: ScreenSpaceEventHandler.PositionedEvent, gesture: ClickGesture) => void,
): void {
  let pressed = false;
  let pressedAt = 0;
  let travelPx = 0;
  let lastX = Number.NaN;
  let lastY = Number.NaN;
  let finished: ClickGesture | null = null;

  const follow = ({ x, y }: Cartesian2) => {
    if (!pressed || !Number.isFinite(x + y)) return;
    if (!Number.isNaN(lastX)) travelPx += Math.hypot(x - lastX, y - lastY);
    lastX = x;
    lastY = y;
  };
  const finish = (position: Cartesian2) => {
    if (!pressed) return;
    follow(position);
    finished = { travelPx, durationMs: Math.max(0, performance.now() - pressedAt) };
    pressed = false;
  };

  handler.setInputAction(({ position }: ScreenSpaceEventHandler.PositionedEvent) => {
    pressed = true;
    pressedAt = performance.now();
    travelPx = 0;
    lastX = lastY = Number.NaN;
    finished = null;
    follow(position);
  }, ScreenSpaceEventType.LEFT_DOWN);
  handler.setInputAction(
    ({ endPosition }: ScreenSpaceEventHandler.MotionEvent) => follow(endPosition),
    ScreenSpaceEventType.MOUSE_MOVE,
  );
  handler.setInputAction(
    ({ position }: ScreenSpaceEventHandler.PositionedEvent) => finish(position),
    ScreenSpaceEventType.LEFT_UP,
  );
  handler.setInputAction((event: ScreenSpaceEventHandler.PositionedEvent) => {
    finish(event.position);
    const gesture = finished ?? { travelPx: 0, durationMs: 0 };
    finished = null;
    if (isPointerFree()) onClick(event, gesture);
  }, ScreenSpaceEventType.LEFT_CLICK);
}
