import { wrapLongitude } from '../../../contract/geo.ts';
import type { CameraPose } from '../../engine/cameraPose.ts';
import { clamp } from '../../lib/clamp.ts';
import {
  DEFAULT_PITCH_DEG,
  type SceneRecord,
  type SceneShot,
  type ShotCamera,
  type ShotMove,
} from '../document/sceneProject.ts';

export interface CameraMove {
  readonly from: CameraPose;
  readonly to: CameraPose;
  readonly easing: ShotMove['easing'];
  readonly durationSec: number;
}

export interface CameraMovePlayerOptions {
  /** False ends the move. */
  applyPose(pose: CameraPose): unknown;
}

export function resolveShotCamera(scene: SceneRecord, camera: ShotCamera): CameraPose {
  const place = camera.anchorId ? scene.anchors?.find(({ id }) => id === camera.anchorId) : camera;
  if (!place) throw new Error('Camera anchor is unavailable');
  const { heading = 0, pitch = DEFAULT_PITCH_DEG, roll = 0 } = camera;
  return { lat: place.lat!, lon: place.lon!, alt: place.alt!, heading, pitch, roll };
}

export function shotCameraMove(scene: SceneRecord, { move, camera, durationSec }: SceneShot): CameraMove | null {
  if (!move) return null;
  return {
    from: resolveShotCamera(scene, move.from),
    to: resolveShotCamera(scene, camera),
    easing: move.easing,
    durationSec,
  };
}

/** Longitude, heading and roll take the short way round. */
export function interpolateCameraMove(
  { from, to, easing }: Omit<CameraMove, 'durationSec'>,
  fraction: number,
): CameraPose {
  const t = clamp(fraction || 0, 0, 1);
  if (t === 0 || t === 1) return { ...(t === 0 ? from : to) };
  const eased = easing === 'linear' ? t : t < 0.5 ? 4 * t ** 3 : 1 - (2 - 2 * t) ** 3 / 2;
  const straight = (key: keyof CameraPose) => from[key] + (to[key] - from[key]) * eased;
  const around = (key: keyof CameraPose) => from[key] + wrapLongitude(to[key] - from[key]) * eased;
  return {
    lat: straight('lat'),
    lon: wrapLongitude(around('lon')),
    alt: straight('alt'),
    heading: around('heading'),
    pitch: straight('pitch'),
    roll: around('roll'),
  };
}

/** Steps an authored move frame by frame, so that its path is the same on every playback. */
export function createCameraMovePlayer({ applyPose }: CameraMovePlayerOptions) {
  let stopCurrent: (() => void) | null = null;
  let destroyed = false;

  /** True when the move reached its end. */
  function play(move: CameraMove, signal: AbortSignal): Promise<boolean> {
    stopCurrent?.();
    if (destroyed || signal.aborted) return Promise.resolve(false);
    if (!Number.isFinite(move.durationSec) || move.durationSec <= 0)
      throw new RangeError('Camera move duration must be positive');
    return new Promise((resolve, reject) => {
      const startedAt = performance.now();
      let frame: number | undefined;
      const finish = (settle: () => void) => {
        if (stopCurrent !== stop) return;
        stopCurrent = null;
        if (frame !== undefined) cancelAnimationFrame(frame);
        signal.removeEventListener('abort', stop);
        settle();
      };
      const stop = (): void => finish(() => resolve(false));
      const step = () => {
        try {
          const fraction = (performance.now() - startedAt) / (move.durationSec * 1000);
          if (signal.aborted || applyPose(interpolateCameraMove(move, fraction)) === false) stop();
          else if (fraction >= 1) finish(() => resolve(true));
          // Applying a pose may itself have ended the move.
          else if (stopCurrent === stop) frame = requestAnimationFrame(step);
        } catch (error) {
          finish(() => reject(error));
        }
      };
      stopCurrent = stop;
      signal.addEventListener('abort', stop);
      step();
    });
  }

  return {
    get active() {
      return stopCurrent !== null;
    },
    play,
    cancel: () => stopCurrent?.(),
    destroy() {
      destroyed = true;
      stopCurrent?.();
    },
  };
}
