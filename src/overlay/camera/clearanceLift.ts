import { Cartesian3, Cartographic, EasingFunction, type Scene } from '@cesium/engine';
import type { LatLon } from '../../../contract/geo.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { attempt } from '../../lib/attempt.ts';
import { Lifetime } from '../../lib/lifetime.ts';

const CLEARANCE_M = 120;
const CLEARANCE_ATTEMPTS = 8;
const CLEARANCE_INTERVAL_MS = 600;
const CLEARANCE_MIN_LIFT_M = 2;
const LIFT_DURATION_S = 0.9;
const CAMERA_MOVES = ['flyTo', 'flyToBoundingSphere', 'setView', 'lookAt', 'cancelFlight'] as const;

export interface ClearanceLiftOptions {
  onLift?: (liftM: number) => void;
}

const armedLifts = new WeakMap<GlobeViewer, () => void>();

/**
 * After a flight, lifts the camera clear of the ground and roofs at its target and under itself, once those are loaded.
 * Any input of the user and any other move of the camera disarms it, as does the function that is returned.
 */
export function armClearanceLift(
  viewer: GlobeViewer,
  { lat, lon }: LatLon,
  { onLift }: ClearanceLiftOptions = {},
): () => void {
  cancelClearanceLift(viewer);
  const { scene, camera, canvas } = viewer;
  const lifetime = new Lifetime();
  const disarm = () => lifetime.destroy();
  armedLifts.set(viewer, disarm);
  lifetime.add(() => armedLifts.delete(viewer));
  lifetime.add(viewer.trackedEntityChanged.addEventListener(disarm));
  lifetime.listen(globalThis.document, 'keydown', disarm, true);
  lifetime.listen(canvas, 'pointerdown', disarm);
  lifetime.listen(canvas, 'wheel', disarm, { passive: true });
  for (const name of CAMERA_MOVES) lifetime.add(beforeCall(camera, name, disarm));

  let attemptsLeft = CLEARANCE_ATTEMPTS;
  const timer = setInterval(() => {
    if (viewer.isDestroyed()) return disarm();
    const { longitude, latitude, height } = camera.positionCartographic;
    const places = [Cartographic.fromDegrees(lon, lat), new Cartographic(longitude, latitude)];
    const heights = places.flatMap((place) => drawnHeight(scene, place) ?? []);
    const liftM = Math.max(...heights) + CLEARANCE_M - height;
    const isLast = --attemptsLeft <= 0;
    // Coarse tiles can be hundreds of metres off in the mountains.
    const isCoarse = scene.globe.show && !scene.globe.tilesLoaded;
    if (isCoarse && !isLast) return;
    if (isLast || heights.length === places.length) disarm();
    if (liftM <= CLEARANCE_MIN_LIFT_M) return;
    disarm();
    camera.flyTo({
      destination: Cartesian3.fromRadians(longitude, latitude, height + liftM),
      orientation: { heading: camera.heading, pitch: camera.pitch, roll: camera.roll },
      duration: LIFT_DURATION_S,
      easingFunction: EasingFunction.CUBIC_IN_OUT,
    });
    onLift?.(liftM);
  }, CLEARANCE_INTERVAL_MS);
  lifetime.add(() => clearInterval(timer));
  return disarm;
}

export function cancelClearanceLift(viewer: GlobeViewer): void {
  armedLifts.get(viewer)?.();
}

function drawnHeight(scene: Scene, place: Cartographic): number | undefined {
  // Without depth textures nothing can be sampled.
  const heightM = attempt(() => (scene.globe.show ? scene.globe.getHeight(place) : scene.sampleHeight(place)));
  return Number.isFinite(heightM) ? heightM : undefined;
}

/** Returns a function that puts the method back. */
function beforeCall(owner: object, name: string, listener: () => void): () => void {
  const original = Reflect.get(owner, name) as (...args: unknown[]) => unknown;
  const wrapped = (...args: unknown[]) => {
    listener();
    return original.apply(owner, args);
  };
  Reflect.set(owner, name, wrapped);
  return () => {
    if (Reflect.get(owner, name) === wrapped) Reflect.set(owner, name, original);
  };
}
