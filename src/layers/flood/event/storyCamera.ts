import { BoundingSphere, Cartesian3, HeadingPitchRange, Matrix4 } from '@cesium/engine';
import type { FloodViewpoint } from '../../../../contract/floodEvent.ts';
import { radians } from '../../../../contract/geo.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { takeCamera } from '../../../overlay/camera/takeCamera.ts';
import { type StoryCameraKey, type StoryCameraSample, sampleStoryCamera } from '../story/cameraTrack.ts';

/** Cinematic mode: the camera on a track over the sites, following the story's progress. */
export class StoryCamera {
  /** The story ended in cinematic mode, so playing it again starts that mode too. */
  replays = false;
  readonly #viewer: GlobeViewer;
  readonly #keys: readonly StoryCameraKey[];
  readonly #onStop: () => void;
  readonly #offset = new HeadingPitchRange();
  #sample: StoryCameraSample | undefined;
  #release: (() => void) | null = null;
  #shownProgress = Number.NaN;

  constructor(viewer: GlobeViewer, keys: readonly StoryCameraKey[], onStop: () => void) {
    this.#viewer = viewer;
    this.#keys = keys;
    this.#onStop = onStop;
  }

  get isActive(): boolean {
    return this.#release !== null;
  }

  start(): boolean {
    if (this.#keys.length === 0) return false;
    if (this.isActive) return true;
    this.#release = takeCamera(this.#viewer, () => this.stop());
    this.#shownProgress = Number.NaN;
    this.replays = true;
    return true;
  }

  follow(progress: number): void {
    if (!this.isActive || progress === this.#shownProgress) return;
    this.#shownProgress = progress;
    this.#sample = sampleStoryCamera(progress, this.#keys, this.#sample);
    this.#viewer.camera.lookAt(this.#sample.target, offsetOf(this.#sample, this.#offset));
  }

  stop({ preserveReplay = false } = {}): void {
    this.replays &&= preserveReplay;
    if (!this.#release) return;
    this.#release();
    this.#release = null;
    this.#viewer.camera.lookAtTransform(Matrix4.IDENTITY);
    this.#onStop();
  }
}

export function flyToEventViewpoint({ camera }: GlobeViewer, viewpoint: FloodViewpoint): void {
  const target = Cartesian3.fromDegrees(viewpoint.lon, viewpoint.lat, viewpoint.targetElevationM);
  const offset = offsetOf(viewpoint, new HeadingPitchRange());
  camera.flyToBoundingSphere(new BoundingSphere(target, 80), {
    offset,
    duration: 2.2,
    complete() {
      camera.lookAt(target, offset);
      camera.lookAtTransform(Matrix4.IDENTITY);
    },
  });
}

function offsetOf({ headingDeg, pitchDeg, rangeM }: Omit<StoryCameraSample, 'target'>, result: HeadingPitchRange) {
  result.heading = radians(headingDeg);
  result.pitch = radians(pitchDeg);
  result.range = rangeM;
  return result;
}
