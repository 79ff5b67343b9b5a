import { Math as EngineMath } from '@cesium/engine';
import { navigation } from '../../app/navigation.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { createOrbitPoseAnimator, type OrbitPose, readOrbitPose } from './orbitPose.ts';

const TILTED_PITCH = EngineMath.toRadians(-35);
const STRAIGHT_DOWN_PITCH = EngineMath.toRadians(-89);
/** A view that looks less steeply than this counts as tilted. */
const TILT_THRESHOLD = EngineMath.toRadians(-60);

export interface CameraOrientationControlsOptions {
  viewer: GlobeViewer;
  showToast: (text: string) => void;
}

export interface CameraOrientationControls {
  /** Ends a running turn, because somebody else moves the camera. */
  cancel(): void;
  destroy(): void;
}

/** Two buttons that turn the view about what it shows: straight down or at a slant, and north up. */
export function createCameraOrientationControls({
  viewer,
  showToast,
}: CameraOrientationControlsOptions): CameraOrientationControls {
  const tiltButton = document.getElementById('tilt-map-view');
  const northButton = document.getElementById('north-up-view');
  const lifetime = new Lifetime();
  const animator = createOrbitPoseAnimator(viewer);
  let isTilted = false;
  let shown: { isTilted?: boolean; heading?: number } = {};

  /** Runs before every frame, so it writes only what changed. */
  function show(): void {
    const heading = Math.round(EngineMath.toDegrees(EngineMath.zeroToTwoPi(viewer.camera.heading))) % 360;
    if (tiltButton && shown.isTilted !== isTilted) {
      tiltButton.ariaPressed = String(isTilted);
      tiltButton.ariaLabel = isTilted ? 'Return map to straight-down view' : 'Tilt map to oblique view';
    }
    if (northButton && shown.heading !== heading) {
      northButton.dataset.northUp = String(heading === 0);
      northButton.style.setProperty('--camera-heading', `${heading}deg`);
      northButton.ariaLabel = `Reset map to north up. Current heading ${heading} degrees`;
    }
    shown = { isTilted, heading };
  }

  function refreshTilt(): void {
    const pose = readOrbitPose(viewer);
    isTilted = pose !== null && isSlanted(pose);
    show();
  }

  /** `aim` is told where a turn that is still running would have ended, so that a second click goes on from there. */
  function turn(aim: (pose: OrbitPose) => Pick<OrbitPose, 'heading' | 'pitch'>): boolean {
    const { destination } = animator; // asking for the camera ends the running turn
    const start = () => {
      const pose = readOrbitPose(viewer);
      if (!pose) return false;
      animator.animate(pose, aim(destination ?? pose));
      return true;
    };
    return navigation.order('camera', start, { keep: 'view' });
  }

  function toggleTilt(): void {
    let willTilt = false;
    const isTurning = turn((pose) => {
      willTilt = !isSlanted(pose);
      return { heading: pose.heading, pitch: willTilt ? TILTED_PITCH : STRAIGHT_DOWN_PITCH };
    });
    if (!isTurning) return;
    isTilted = willTilt;
    showToast(isTilted ? 'Tilted view' : 'Straight-down view');
    show();
  }

  function turnNorth(): void {
    if (turn(({ pitch }) => ({ heading: 0, pitch }))) showToast('North up');
  }

  lifetime.listen(tiltButton, 'click', toggleTilt);
  lifetime.listen(northButton, 'click', turnNorth);
  for (const type of ['pointerdown', 'wheel']) {
    lifetime.listen(viewer.canvas, type, animator.cancel, { passive: true });
  }
  lifetime.add(listenToScene(viewer.scene.preRender, 'Compass', show));
  lifetime.add(listenToScene(viewer.camera.moveEnd, 'Tilt button', refreshTilt));
  lifetime.add(listenToScene(viewer.trackedEntityChanged, 'Camera turn', animator.cancel));
  lifetime.add(animator.cancel);
  refreshTilt();

  return {
    cancel: animator.cancel,
    destroy: () => lifetime.destroy(),
  };
}

function isSlanted({ pitch }: OrbitPose): boolean {
  return pitch > TILT_THRESHOLD;
}
