import { floodPackUrl } from '../../../../contract/floodEvent.ts';
import { clamp } from '../../../lib/clamp.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { evidenceCardEnvelope, type ScheduleEntry, STORY_DURATION_SEC } from '../story/schedule.ts';
import type { EvidenceFrame } from './evidenceFrame.ts';

/** So far the video may be from the story before it is made to seek. */
const MAX_DRIFT_SEC = { paused: 0.04, playing: 0.42 };

export interface LocalClipOptions {
  entry: ScheduleEntry;
  frame: EvidenceFrame;
  /** Called when the first picture is there. */
  onReady(): void;
}

/** A video from the pack that plays inside its card: in step with the story, or by itself in a scene. */
export class LocalClip {
  readonly entry: ScheduleEntry;
  isReady = false;
  readonly #frame: EvidenceFrame;
  readonly #lifetime = new Lifetime();
  readonly #video = Object.assign(document.createElement('video'), {
    muted: true,
    playsInline: true,
    preload: 'auto',
    loop: true,
  });
  #frameCallback: number | null = null;

  constructor({ entry, frame, onReady }: LocalClipOptions) {
    this.entry = entry;
    this.#frame = frame;
    this.#lifetime.listen(this.#video, 'loadeddata', () => {
      if (this.isReady) return;
      this.isReady = true;
      onReady();
    });
    this.#lifetime.listen(this.#video, 'seeked', () => this.#paint());
    this.#video.src = floodPackUrl(entry.observation.media.videoPath!);
  }

  follow(progress: number, mode: 'paused' | 'playing' | 'autoplay'): void {
    const video = this.#video;
    const { activationProgress, deactivationProgress } = this.entry;
    const { inSec, lengthSec } = this.#excerpt();
    const turnSec = Math.max(0.1, (Math.min(1, deactivationProgress) - activationProgress) * STORY_DURATION_SEC);
    const targetSec = inSec + evidenceCardEnvelope(progress, this.entry).localProgress * lengthSec;
    video.playbackRate = mode === 'autoplay' ? 1 : clamp(lengthSec / turnSec, 0.5, 2);

    if (mode === 'autoplay') {
      if (video.currentTime < inSec) video.currentTime = inSec;
      if (this.#frameCallback === null) this.#paintEveryFrame();
    } else {
      this.#stopPainting();
      if (Math.abs(video.currentTime - targetSec) > MAX_DRIFT_SEC[mode]) video.currentTime = targetSec;
    }
    if (mode === 'paused') video.pause();
    else if (video.paused) video.play().catch(() => {});
    this.#paint();
  }

  /** Frees the decoder, and gives the card its poster back. */
  unload(): void {
    this.#lifetime.destroy();
    this.#stopPainting();
    this.#video.pause();
    this.#video.removeAttribute('src');
    this.#video.load();
    this.#frame.repaint();
  }

  #excerpt() {
    const { clipInSec = 0, clipOutSec } = this.entry.observation.media;
    const inSec = Math.max(0, clipInSec);
    const outSec = clipOutSec ?? (Number.isFinite(this.#video.duration) ? this.#video.duration : inSec + 4);
    return { inSec, lengthSec: Math.max(0.1, outSec - inSec) };
  }

  #paint(): void {
    const { inSec, lengthSec } = this.#excerpt();
    this.#frame.repaint(this.#video, (this.#video.currentTime - inSec) / lengthSec);
  }

  #paintEveryFrame(): void {
    this.#frameCallback = this.#video.requestVideoFrameCallback?.(() => {
      this.#paint();
      this.#paintEveryFrame();
    });
  }

  #stopPainting(): void {
    if (this.#frameCallback) this.#video.cancelVideoFrameCallback(this.#frameCallback);
    this.#frameCallback = null;
  }
}
