import {
  BoundingSphere,
  Cartesian3,
  Math as CesiumMath,
  EasingFunction,
  Ellipsoid,
  HeadingPitchRange,
} from '@cesium/engine';
import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { keepAboveGround } from './keepAboveGround.ts';
import { freeCamera } from './takeCamera.ts';

/** Sent by a layer whose thing was clicked, so that the page flies there unless something forbids it. */
const WORLD_FOCUS_REQUEST_EVENT = 'zlm:world-request-focus';
const WORLD_CLICK_FOCUS_DURATION_SEC = 1.9;

/** From how far and how steeply each kind of thing is looked at. */
const WORLD_FOCUS_FRAMING = Object.freeze({
  vessel: Object.freeze({ radiusM: 150, rangeM: 1200, pitchDeg: -30 }),
  fire: Object.freeze({ radiusM: 400, rangeM: 3000, pitchDeg: -35 }),
});

export interface WorldFocusTarget {
  readonly kind: keyof typeof WORLD_FOCUS_FRAMING;
  readonly id: string;
  readonly label: string;
  /** Earth-fixed metres. */
  readonly position: { readonly x: number; readonly y: number; readonly z: number };
  readonly durationSec?: number;
}

declare global {
  interface WindowEventMap {
    [WORLD_FOCUS_REQUEST_EVENT]: CustomEvent<WorldFocusTarget>;
  }
}

/** Deep inside the Earth lie only positions that were never set. */
const MIN_RADIUS_M = 0.95 * Ellipsoid.WGS84.minimumRadius;

export function isValidWorldFocusTarget(target: WorldFocusTarget | null | undefined): target is WorldFocusTarget {
  if (!target?.position || !Object.hasOwn(WORLD_FOCUS_FRAMING, target.kind) || !target.id?.trim()) return false;
  const { x, y, z } = target.position;
  const radiusM = Math.hypot(x, y, z);
  return Number.isFinite(radiusM) && radiusM >= MIN_RADIUS_M;
}

/** Asks the page to look at something; false when there is nothing to look at. */
export function requestWorldFocus(
  target: WorldFocusTarget | null | undefined,
  eventTarget: EventTarget | null = globalThis.window,
): boolean {
  if (!isValidWorldFocusTarget(target) || typeof eventTarget?.dispatchEvent !== 'function') return false;
  eventTarget.dispatchEvent(new CustomEvent(WORLD_FOCUS_REQUEST_EVENT, { detail: target }));
  return true;
}

export function registerWorldFocusRequestListener(
  eventTarget: EventTarget | null | undefined,
  handler: (event: CustomEvent<WorldFocusTarget>) => void,
): () => void {
  if (typeof eventTarget?.addEventListener !== 'function' || typeof handler !== 'function') return () => {};
  const listener = handler as EventListener;
  eventTarget.addEventListener(WORLD_FOCUS_REQUEST_EVENT, listener);
  return () => eventTarget.removeEventListener(WORLD_FOCUS_REQUEST_EVENT, listener);
}

/** Lets the page's navigation policy decide about a request; false when the request makes no sense. */
export function routeWorldFocusRequest<Result>(
  { detail }: Pick<CustomEvent<WorldFocusTarget>, 'detail'>,
  runner: (target: WorldFocusTarget, navigate: () => boolean) => Result,
  fly: (target: WorldFocusTarget) => boolean,
): Result | false {
  return isValidWorldFocusTarget(detail) && runner(detail, () => fly(detail));
}

/** Flies to the target and keeps the camera's heading. True when the flight began. */
export function flyToWorldTarget(viewer: GlobeViewer, target: WorldFocusTarget): boolean {
  const { camera } = viewer;
  if (!camera || !isValidWorldFocusTarget(target)) return false;
  const { radiusM, rangeM, pitchDeg } = WORLD_FOCUS_FRAMING[target.kind];
  freeCamera();
  camera.cancelFlight();

  const land = () => {
    if (viewer.isDestroyed()) return;
    keepAboveGround(viewer);
    governorRequestRender('focus flight: ended');
  };
  const { x, y, z } = target.position;
  camera.flyToBoundingSphere(new BoundingSphere(new Cartesian3(x, y, z), radiusM), {
    offset: new HeadingPitchRange(
      Number.isFinite(camera.heading) ? camera.heading : 0,
      CesiumMath.toRadians(pitchDeg),
      rangeM,
    ),
    duration: target.durationSec && target.durationSec > 0 ? target.durationSec : WORLD_CLICK_FOCUS_DURATION_SEC,
    easingFunction: EasingFunction.CUBIC_IN_OUT,
    complete: land,
    cancel: land,
  });
  governorRequestRender('focus flight: began');
  return true;
}
