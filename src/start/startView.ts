import { Cartesian3, Math as EngineMath } from '@cesium/engine';
import type { MapStackController } from '../app/mapStacks/mapStackController.ts';
import { isCameraFlying } from '../engine/cameraState.ts';
import type { GlobeViewer } from '../engine/globeViewer.ts';
import { mapPixelWidth, TOO_COARSE_PX } from '../engine/pictureDetail.ts';
import { listenToScene } from '../engine/sceneEvents.ts';
import { takeCamera } from '../overlay/camera/takeCamera.ts';
import { GLOBE_VIEW } from '../places/flights/globeView.ts';

/** Austin, Texas. */
const START = { lon: -97.7431, lat: 30.2672 };
const HIGH_M = 25_000;
const LOW_M = 600;
const LOW_HEADING_DEG = 15;
const LOW_PITCH_DEG = -30;
const PAUSE_MS = 500;
/** From the whole globe down to `HIGH_M`, and from there to the end. */
const APPROACH_S = 5;
const DESCENT_S = 4;
/** The flight slows down where the map's pixels are wider, and waits where there is nothing to see. */
const COARSE_PX = 5;
/** A city that can't be seen by then is approached from the whole globe. */
const PATIENCE_S = 1.5;
/** Of one frame: a device that draws slowly needs more time for its pictures, too. */
const MAX_COUNTED_S = 0.1;
const STEP_S = 0.05;
/** Of its height. Whoever moves the camera farther has taken it, by mouse or otherwise. */
const MAX_STRAYED = 0.001;

export interface StartViewOptions {
  map: Pick<MapStackController, 'getPhase' | 'getImageryHostTileset'>;
  /** Called when the flight begins to sink into the first city. */
  onDescent?: () => void;
  onCameraTaken?: (listener: () => void) => () => void;
  mapPixelWidthOf?: typeof mapPixelWidth;
}

/**
 * Starts high above the first city and flies down to it, as fast as the map's pictures come. While there are none, it
 * shows the whole globe, for which the built-in map is good enough, and stays there if the map can't be had. Whoever takes
 * the camera meanwhile keeps it. Returns a function that cancels the flight.
 */
export function flyInToStartView(
  viewer: GlobeViewer,
  { map, onDescent, onCameraTaken, mapPixelWidthOf = mapPixelWidth }: StartViewOptions,
): () => void {
  const { scene, camera } = viewer;
  const leftAt = new Cartesian3();
  let lastMs = performance.now() + PAUSE_MS;
  let waitedS = 0;
  /** Seconds of the flight; before 0 the city is still being approached. */
  let flownS = map.getPhase() === 'shown' ? 0 : -APPROACH_S;
  let isDescending = false;

  const show = () => {
    camera.setView(viewAfter(flownS));
    Cartesian3.clone(camera.positionWC, leftAt);
  };
  const fly = () => {
    const strayedM = Cartesian3.distance(camera.positionWC, leftAt);
    if (isCameraFlying(scene) || strayedM > MAX_STRAYED * heightAfter(flownS)) return end();
    const now = performance.now();
    if (now < lastMs) return;
    const passedS = (now - lastMs) / 1000;
    lastMs = now;
    const phase = map.getPhase();
    if (phase === 'shown') flownS = flyOn(flownS, passedS, mapPixelWidthOf(scene, map.getImageryHostTileset()));
    if (flownS === 0) waitedS += Math.min(passedS, MAX_COUNTED_S);
    if (phase === 'missing' || (flownS === 0 && waitedS > PATIENCE_S)) flownS = -APPROACH_S;
    show();
    if (flownS > 0 && !isDescending) onDescent?.();
    isDescending = flownS > 0;
    if (phase === 'missing' || flownS >= DESCENT_S) end();
  };
  const end = () => {
    for (const cleanUp of cleanups.splice(0)) cleanUp();
  };

  show();
  const cleanups = [
    takeCamera(viewer, end),
    listenToScene(scene.preUpdate, 'the opening flight', fly),
    // An embedding page's first view, or a restored follow.
    onCameraTaken?.(end) ?? (() => {}),
  ];
  return end;
}

/** In small steps, as after a long frame the flight could otherwise end far below what there is to see. */
function flyOn(flownS: number, passedS: number, mapPixelWidthPx: number): number {
  const mapPixelM = mapPixelWidthPx * heightAfter(flownS);
  let reachedS = flownS;
  for (let leftS = passedS; leftS > 0; leftS -= STEP_S) {
    const widthPx = mapPixelM / heightAfter(reachedS);
    if (widthPx > TOO_COARSE_PX) break;
    reachedS += Math.min(leftS, STEP_S) * Math.min(1, COARSE_PX / widthPx);
  }
  return reachedS;
}

function heightAfter(flownS: number): number {
  return flownS < 0
    ? GLOBE_VIEW.heightM * (HIGH_M / GLOBE_VIEW.heightM) ** easeInOut(1 + flownS / APPROACH_S)
    : EngineMath.lerp(HIGH_M, LOW_M, easeInOut(flownS / DESCENT_S));
}

function viewAfter(flownS: number) {
  const descended = easeInOut(flownS / DESCENT_S);
  return {
    destination: Cartesian3.fromDegrees(START.lon, START.lat, heightAfter(flownS)),
    orientation: {
      heading: EngineMath.toRadians(LOW_HEADING_DEG * descended),
      pitch: EngineMath.toRadians(EngineMath.lerp(-90, LOW_PITCH_DEG, descended)),
      roll: 0,
    },
  };
}

function easeInOut(share: number): number {
  const part = EngineMath.clamp(share, 0, 1);
  return part < 0.5 ? 4 * part ** 3 : 1 - 4 * (1 - part) ** 3;
}
