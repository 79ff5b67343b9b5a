import {
  BoundingSphere,
  Cartesian3,
  Math as CesiumMath,
  EasingFunction,
  Ellipsoid,
  HeadingPitchRange,
} from '@cesium/engine';
import { navigation } from '../../app/navigation.ts';
import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { keepAboveGround } from './keepAboveGround.ts';
import { freeCamera } from './takeCamera.ts';

/** Asks the page to fly to something, unless the user is in the cockpit. */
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

function isValidWorldFocusTarget(target: WorldFocusTarget | null | undefined): target is WorldFocusTarget {
  if (!target?.position || !Object.hasOwn(WORLD_FOCUS_FRAMING, target.kind) || !target.id?.trim()) return false;
  const { x, y, z } = target.position;
  const radiusM = Math.hypot(x, y, z);
  return Number.isFinite(radiusM) && radiusM >= MIN_RADIUS_M;
}

/** Other pages may send the request, so it is checked like all data from outside. Returns the end. */
export function listenForWorldFocusRequests(viewer: GlobeViewer, eventTarget: EventTarget = window): () => void {
  const listener = ({ detail }: CustomEvent<WorldFocusTarget>) => {
    if (isValidWorldFocusTarget(detail)) navigation.order(detail.kind, () => flyToWorldTarget(viewer, detail));
  };
  eventTarget.addEventListener(WORLD_FOCUS_REQUEST_EVENT, listener as EventListener);
  return () => eventTarget.removeEventListener(WORLD_FOCUS_REQUEST_EVENT, listener as EventListener);
}

/** Flies to the target and keeps the camera's heading. `onArrival` isn't called when somebody takes the camera before. */
export function flyToWorldTarget(viewer: GlobeViewer, target: WorldFocusTarget, onArrival = () => {}): void {
  const { camera } = viewer;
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
    complete() {
      land();
      onArrival();
    },
    cancel: land,
  });
  governorRequestRender('focus flight: began');
}
