import type { GlobeViewer } from '../../engine/globeViewer.ts';

/** A press that moves no farther is a click, which leaves the camera alone. */
const CLICK_TRAVEL_PX = 6;

const protectedFlights = new Set<object>();

/** The engine ignores the user while it flies the camera. With this, a drag or the wheel ends any flight. */
export function endFlightsOnGesture({ canvas, camera }: GlobeViewer): () => void {
  return onGlobeGesture(canvas, () => protectedFlights.size > 0 || camera.cancelFlight());
}

/** For a flight that is part of a scene or a replay: gestures don't end it until the returned function is called. */
export function protectFlight(): () => void {
  const flight = {};
  protectedFlights.add(flight);
  return () => void protectedFlights.delete(flight);
}

/** Calls when the user turns the wheel over the globe or begins to drag it. Returns a function that unsubscribes. */
export function onGlobeGesture(canvas: HTMLCanvasElement, listener: () => void): () => void {
  const lifetime = new AbortController();
  const options = { passive: true, signal: lifetime.signal };
  const presses = new Map<number, PointerEvent>();
  canvas.addEventListener('wheel', listener, options);
  canvas.addEventListener('pointerdown', (event) => presses.set(event.pointerId, event), options);
  canvas.addEventListener(
    'pointermove',
    (event) => {
      const press = presses.get(event.pointerId);
      if (!press || Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY) <= CLICK_TRAVEL_PX) return;
      presses.delete(event.pointerId);
      listener();
    },
    options,
  );
  for (const type of ['pointerup', 'pointercancel'] as const) {
    canvas.addEventListener(type, (event) => presses.delete(event.pointerId), options);
  }
  return () => lifetime.abort();
}
