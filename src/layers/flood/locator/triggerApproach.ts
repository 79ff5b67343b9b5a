import { Cartesian3, EasingFunction } from '@cesium/engine';
import { radians } from '../../../../contract/geo.ts';
import type { CameraPose } from '../../../engine/cameraPose.ts';
import { isCameraFlying } from '../../../engine/cameraState.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { takeCamera } from '../../../overlay/camera/takeCamera.ts';
import { clamp01, mix } from '../easing.ts';

const WAIT_FOR_SHOT_MS = 500;
const TRIGGER_APPROACH_POSE = {
  lat: 28.368,
  lon: 85.473,
  headingDeg: 156,
  durationSec: 4.6,
  easing: EasingFunction.CUBIC_IN_OUT,
};
const TRIGGER_DRIFT_POSE = {
  lat: 28.3769,
  lon: 85.4923,
  headingDeg: 168,
  durationSec: 2.8,
  easing: EasingFunction.SINUSOIDAL_IN_OUT,
};
const HEIGHT_M = 10_526;
const PITCH_DEG = -44;
const POLL_MS = 100;

/** Where the approach has taken the camera so long after it set out from the shot's own view. */
export function approachPoseAt(from: CameraPose, elapsedSec: number): CameraPose {
  let pose = from;
  let startSec = 0;
  for (const { lat, lon, headingDeg, durationSec, easing } of [TRIGGER_APPROACH_POSE, TRIGGER_DRIFT_POSE]) {
    const share = easing(clamp01((elapsedSec - startSec) / durationSec));
    const { lat: fromLat, lon: fromLon, alt, heading, pitch, roll } = pose;
    pose = {
      lat: mix(fromLat, lat, share),
      lon: mix(fromLon, lon, share),
      alt: mix(alt, HEIGHT_M, share),
      heading: mix(heading, headingDeg, share),
      pitch: mix(pitch, PITCH_DEG, share),
      roll: mix(roll, 0, share),
    };
    startSec += durationSec;
  }
  return pose;
}

/**
 * Waits for the shot's own flight, then closes in on the landslide and drifts past it, unless somebody else moves the
 * camera first. Returns a function that cancels it.
 */
export function startTriggerApproach(viewer: GlobeViewer, onSetOut: () => void): () => void {
  const { camera, scene } = viewer;
  const armed = new Lifetime();
  let isFlying = false;

  function fly({ lat, lon, headingDeg, durationSec, easing }: typeof TRIGGER_APPROACH_POSE, next?: () => void): void {
    const land = () => {
      isFlying = false;
      armed.destroy();
    };
    isFlying = true;
    camera.flyTo({
      destination: Cartesian3.fromDegrees(lon, lat, HEIGHT_M),
      orientation: { heading: radians(headingDeg), pitch: radians(PITCH_DEG), roll: 0 },
      duration: durationSec,
      easingFunction: easing,
      complete: next ?? land,
      cancel: land,
    });
  }

  function setOutWhenFree(): void {
    if (isCameraFlying(scene)) return void armed.timeout(setOutWhenFree, POLL_MS);
    onSetOut();
    fly(TRIGGER_APPROACH_POSE, () => fly(TRIGGER_DRIFT_POSE));
  }

  function cancel(): void {
    armed.destroy();
    if (isFlying) camera.cancelFlight();
  }

  armed.add(takeCamera(viewer, cancel));
  armed.timeout(setOutWhenFree, WAIT_FOR_SHOT_MS);
  return cancel;
}
