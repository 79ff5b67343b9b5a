import { Math as CesiumMath } from '@cesium/engine';
import { isCameraFlying } from '../../engine/cameraState.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import {
  activeCameraMotionId,
  type CameraMotion,
  getCameraStage,
  interruptCameraMotion,
  type MotionRunner,
  type MotionSpeed,
  startCameraMotion,
} from './cameraMotion.ts';
import { freeCamera } from './takeCamera.ts';
import {
  ORBIT_RATES_DEG_S,
  orbitMotion,
  panMotion,
  rotateMotion,
  TILT_PITCH_MAX_DEG,
  TILT_PITCH_MIN_DEG,
  tiltMotion,
} from './verbMotions.ts';

const action = 'move_camera';
/** A tilt this near to its limit would end before anyone saw it. */
const TILT_MARGIN_DEG = 0.5;
const DIRECTIONS = ['left', 'right', 'up', 'down'];

/** As a voice or a program says it; whatever is missing or unknown takes its usual value or is refused. */
export interface MoveCameraParams {
  /** "orbit", "pan", "tilt", "rotate" or "stop". */
  motion?: unknown;
  /** "left", "right", "up" or "down". */
  direction?: unknown;
  /** "slow", "normal" or "fast". */
  speed?: unknown;
  /** "continuous" goes on until stopped; everything else is one fixed step. */
  mode?: unknown;
}

export type MoveCameraResult =
  | { ok: true; action: typeof action; motion: 'stop'; stopped: boolean }
  | {
      ok: true;
      action: typeof action;
      motion: string;
      direction: string;
      speed: MotionSpeed;
      mode: CameraMotion['mode'];
      armed?: 'waiting-for-arrival';
    }
  | { ok: false; action: typeof action; error: string };

/** Starts or stops a motion of the camera that was asked for in words. */
export function moveCamera<Refusal = never>(
  params: MoveCameraParams,
  runner?: MotionRunner<MoveCameraResult, Refusal> | null,
): MoveCameraResult | Refusal {
  const motion = asWord(params.motion);
  const direction = asWord(params.direction);
  const speedWord = asWord(params.speed);
  const speed = isSpeed(speedWord) ? speedWord : 'normal';
  const mode = params.mode === 'continuous' ? 'continuous' : 'once';

  if (motion === 'stop') return stopCamera(runner);
  const refuse = (error: string) => ({ ok: false, action, error }) as const;
  if (!isVerb(motion)) {
    return refuse(`Unknown motion "${params.motion}" — use orbit, pan, tilt, rotate, or stop.`);
  }
  const stage = getCameraStage();
  if (!stage) return refuse('The globe is not ready yet.');
  const { viewer, findTarget } = stage;
  const refusal = findRefusal(viewer, motion, direction, Boolean(runner));
  if (refusal) return refuse(refusal);

  const start = (): MoveCameraResult => {
    freeCamera();
    const options = { viewer, findTarget, direction: direction || 'right', speed, mode } as const;
    const started = MOTIONS[motion](options);
    startCameraMotion(viewer, started);
    const answer = { ok: true, action, motion, direction: options.direction, speed, mode } as const;
    return started.waiting ? { ...answer, armed: 'waiting-for-arrival' } : answer;
  };
  if (!runner) return start();
  const arriving = motion === 'orbit' && isCameraFlying(viewer.scene) && !viewer.trackedEntity;
  return runner(start, arriving ? { keep: 'flight' } : {});
}

const MOTIONS = { orbit: orbitMotion, pan: panMotion, tilt: tiltMotion, rotate: rotateMotion };
type Verb = keyof typeof MOTIONS;

function stopCamera<Refusal>(runner?: MotionRunner<MoveCameraResult, Refusal> | null): MoveCameraResult | Refusal {
  // The runner frees the camera itself, so that nothing may be left to stop here.
  const wasActive = activeCameraMotionId() !== 0;
  const stop = (): MoveCameraResult => {
    const end = interruptCameraMotion('voice-stop');
    return { ok: true, action, motion: 'stop', stopped: wasActive || end.wasActive };
  };
  return runner ? runner(stop) : stop();
}

function findRefusal(viewer: GlobeViewer, motion: Verb, direction: string, hasRunner: boolean): string | undefined {
  if (motion === 'orbit') {
    const followed = hasRunner ? undefined : viewer.trackedEntity;
    if (!followed) return undefined;
    const name = followed.name || followed.id || 'the tracked target';
    return `Already following ${name} — the follow camera owns the view while tracking. Say "stop tracking" first if you want a free orbit.`;
  }
  if (!DIRECTIONS.includes(direction)) {
    return `${motion} needs a direction (${motion === 'rotate' ? 'left/right' : 'left/right/up/down'}).`;
  }
  if (motion === 'rotate' && direction !== 'left' && direction !== 'right') return 'rotate needs left or right.';
  if (motion !== 'tilt') return undefined;

  const pitchDeg = CesiumMath.toDegrees(viewer.camera.pitch);
  if (direction === 'up' && pitchDeg >= TILT_PITCH_MAX_DEG - TILT_MARGIN_DEG) {
    return 'Already at the upper tilt limit (near the horizon) — tilt down, or zoom/pan instead.';
  }
  if (direction !== 'up' && pitchDeg <= TILT_PITCH_MIN_DEG + TILT_MARGIN_DEG) {
    return 'Already looking straight down — tilt up to raise the horizon.';
  }
  return undefined;
}

function asWord(value: unknown): string {
  return value == null ? '' : String(value).toLowerCase();
}

function isVerb(word: string): word is Verb {
  return Object.hasOwn(MOTIONS, word);
}

function isSpeed(word: string): word is MotionSpeed {
  return Object.hasOwn(ORBIT_RATES_DEG_S, word);
}
