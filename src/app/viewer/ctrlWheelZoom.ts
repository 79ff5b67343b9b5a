import { CameraEventType, KeyboardEventModifier } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';

const BOOST = 8;
const MAX_PIXELS = 120;

/**
 * A pinch on a touchpad arrives as Ctrl and tiny wheel steps. The browser would zoom the page, and the globe would
 * hardly move: this hands the globe a stronger step instead. Returns a function that undoes it.
 */
export function installCtrlWheelZoom(viewer: GlobeViewer): () => void {
  const controller = viewer?.scene?.screenSpaceCameraController;
  const { container, canvas } = viewer ?? {};
  if (!controller || !container || !canvas) throw new TypeError('Ctrl+wheel zoom requires a complete globe viewer');

  const previous = controller.zoomEventTypes;
  const types = Array.isArray(previous) ? previous : previous === undefined ? [] : [previous];
  const known = types.some(
    (type) =>
      typeof type === 'object' &&
      type.eventType === CameraEventType.WHEEL &&
      type.modifier === KeyboardEventModifier.CTRL,
  );
  const extended = [...types, { eventType: CameraEventType.WHEEL, modifier: KeyboardEventModifier.CTRL }];
  if (!known) controller.zoomEventTypes = extended;

  const ours = new WeakSet<Event>();
  const boost = (event: Event) => {
    const wheel = event as WheelEvent;
    const { deltaX, deltaY, deltaZ, deltaMode, screenX, screenY, clientX, clientY } = wheel;
    if (!wheel.ctrlKey || ours.has(wheel) || deltaMode !== 0 || !Number.isFinite(deltaY) || deltaY === 0) return;
    let stronger: WheelEvent;
    try {
      stronger = new WheelEvent('wheel', {
        deltaX,
        deltaY: Math.sign(deltaY) * Math.min(Math.abs(deltaY) * BOOST, MAX_PIXELS),
        deltaZ,
        deltaMode,
        screenX,
        screenY,
        clientX,
        clientY,
        ctrlKey: true,
        bubbles: true,
        cancelable: true,
        view: window,
      });
    } catch {
      return;
    }
    ours.add(stronger);
    wheel.preventDefault();
    wheel.stopPropagation();
    canvas.dispatchEvent(stronger);
  };
  container.addEventListener('wheel', boost, { capture: true, passive: false });

  let installed = true;
  return () => {
    if (!installed) return;
    installed = false;
    container.removeEventListener('wheel', boost, { capture: true });
    if (!known && controller.zoomEventTypes === extended) controller.zoomEventTypes = previous;
  };
}
