import type { Cartesian3 } from '@cesium/engine';
import type { FloodEventPack } from '../../../../contract/floodEvent.ts';
import type { RenderGovernor } from '../../../app/renderGovernor.ts';
import type { SceneTimelineSeek } from '../../../data/sceneHooks.ts';
import { clamp01, mix, smoothstepBetween } from '../easing.ts';
import { createRiverPaths, type EvidencePath } from '../story/riverPaths.ts';
import {
  beatProgressRange,
  beatRevealProgress,
  type ObservationSchedule,
  type Span,
  storyFloodFraction,
} from '../story/schedule.ts';
import { numberOr, type StoryState } from './storyState.ts';
import { runTween } from './tween.ts';

const DEFAULT_REVEAL_SEC = 0.9;
const NO_PATH: EvidencePath = { positions: [], start: 0 };

export interface BeatMotionOptions {
  state: StoryState;
  pack: FloodEventPack;
  schedule: ObservationSchedule;
  render: RenderGovernor;
  media: { readonly isHoldingBeat: boolean; readonly beatHasPlayer: boolean };
  /** The state has moved on, and is to be shown. */
  onChange(): void;
}

/** Which river line is drawn and how far, and the two motions of a beat: its reveal, and the path's travel. */
export class BeatMotion {
  readonly #options: BeatMotionOptions;
  readonly #paths: ReturnType<typeof createRiverPaths>;
  /** Null while the corridor is the line. */
  #path: EvidencePath | null = null;
  /** The drawn share of a path that travels with the camera. */
  #travelled = 0;
  /** A motion starts again only when its key changes. */
  #revealKey: string | null = null;
  #travelKey: string | null = null;
  #stopReveal = () => {};
  #stopTravel = () => {};

  constructor(options: BeatMotionOptions) {
    this.#options = options;
    this.#paths = createRiverPaths(options.pack);
  }

  get line(): readonly Cartesian3[] {
    return this.#path?.positions ?? this.#paths.corridor;
  }

  get drawnFraction(): number {
    const { state } = this.#options;
    const { evidencePath } = state.controls;
    if (!state.showsEvidence) return 0;
    if (state.hasPathWithCamera) return this.#travelled;
    if (this.#path) return mix(this.#path.start, 1, state.revealFraction);
    if (evidencePath === 'none') return 0;
    return this.#floodFraction(state.progress) * (state.isDeferred && !state.runsSequence ? state.revealFraction : 1);
  }

  /** Follows new params. */
  update(): void {
    const { state } = this.#options;
    const { timelineSeek } = state.controls;
    this.#path = this.#choosePath();
    if (timelineSeek) this.#seek(timelineSeek);
    else {
      this.#updateTravel();
      this.#updateReveal();
    }
  }

  /** Leaves the picture as it stands. */
  stop(): void {
    this.#stopReveal();
    this.#stopTravel();
  }

  #choosePath(): EvidencePath | null {
    const { controls, beatId, isSettled, hasPathWithCamera } = this.#options.state;
    const hasHistory = controls.evidencePathHistory === true;
    if (controls.evidencePath === 'history') {
      return {
        positions: this.#paths.pathTo(controls.evidencePathHistoryBeatId ?? '', hasHistory).positions,
        start: 1,
      };
    }
    if (controls.evidencePath !== 'source') return null;
    const isWanted = isSettled || hasPathWithCamera || (hasHistory && controls.evidencePathPersistent);
    return isWanted ? this.#paths.pathTo(beatId ?? '', hasHistory) : NO_PATH;
  }

  #updateReveal(): void {
    const { state, render, onChange } = this.#options;
    const reveals = state.isDeferred || state.runsSequence;
    const key = reveals && state.isSettled ? (state.beatId ?? '') : null;
    if (key !== null && key === this.#revealKey) return;
    this.#revealKey = key;
    this.#stopReveal();
    this.#setReveal(reveals ? 0 : 1);
    if (key === null) return;
    this.#stopReveal = runTween(render, {
      hold: 'bhote-koshi-scene-beat-reveal',
      durationMs: this.#revealSec() * 1000,
      isPaused: this.#isPaused,
      step: (share) => {
        this.#setReveal(smoothstepBetween(0, 1, share));
        onChange();
      },
    });
  }

  #updateTravel(): void {
    const { state, render, onChange } = this.#options;
    const travel = state.controls.cameraTravel;
    const key = state.hasPathWithCamera ? JSON.stringify([state.beatId, travel]) : null;
    if (key === this.#travelKey) return;
    this.#travelKey = key;
    this.#stopTravel();
    if (key === null || travel?.cancelled) return;
    this.#setTravel(travel?.completed ? 1 : 0);
    if (!travel?.active) return;
    this.#stopTravel = runTween(render, {
      hold: 'bhote-koshi-scene-path-travel',
      durationMs: this.#travelSec(travel.durationSec) * 1000,
      isPaused: this.#isPaused,
      step: (share) => {
        this.#setTravel(share);
        onChange();
      },
    });
  }

  /** Puts both motions where playing would have brought them. */
  #seek({ cameraProgress, flightDurationSec, holdElapsedSec }: SceneTimelineSeek): void {
    const { state, media } = this.#options;
    const { evidenceMediaAutoplay, evidencePathDuringMedia, evidencePathStartDelaySec } = state.controls;
    this.stop();
    this.#revealKey = this.#travelKey = null;
    this.#setTravel((clamp01(cameraProgress) * flightDurationSec) / this.#travelSec(flightDurationSec));
    const waitsForMedia = evidenceMediaAutoplay && !evidencePathDuringMedia && media.beatHasPlayer;
    const delaySec = Math.max(
      numberOr(evidencePathStartDelaySec),
      waitsForMedia ? state.mediaPlaySec + state.mediaExitSec : 0,
    );
    const reveals = state.isDeferred || state.runsSequence;
    this.#setReveal(reveals ? smoothstepBetween(delaySec, delaySec + this.#revealSec(), holdElapsedSec) : 1);
  }

  #setReveal(fraction: number): void {
    const { state, schedule } = this.#options;
    state.revealFraction = fraction;
    state.progress =
      beatRevealProgress(state.beatId, schedule, state.runsSequence ? fraction : state.beatReveal) ?? state.progress;
  }

  /** The path sets out quickly and slows down. */
  #setTravel(share: number): void {
    const { start, target } = this.#pathRange();
    this.#travelled = mix(start, target, 1 - (1 - clamp01(share)) ** 2);
  }

  #pathRange(): Span {
    if (this.#path) return { start: this.#path.start, target: 1 };
    const { start = 0, target = 0 } = beatProgressRange(this.#options.state.beatId, this.#options.schedule) ?? {};
    return { start: this.#floodFraction(start), target: this.#floodFraction(target) };
  }

  #floodFraction(progress: number): number {
    return storyFloodFraction(progress, this.#options.pack.reconstruction.storyFloodWindow);
  }

  #revealSec(): number {
    const { controls, runsSequence } = this.#options.state;
    const otherwise = runsSequence ? controls.evidenceSequenceDurationSec : controls.evidenceRevealDurationSec;
    const seconds = controls.evidencePath === 'source' ? controls.evidencePathDurationSec : otherwise;
    return Math.max(0.25, numberOr(seconds) || DEFAULT_REVEAL_SEC);
  }

  /** The path arrives before the camera does. */
  #travelSec(flightDurationSec: number): number {
    const flightSec = Math.max(0.2, numberOr(flightDurationSec));
    const wantedSec = numberOr(this.#options.state.controls.evidencePathTravelDurationSec);
    return Math.max(0.12, wantedSec > 0 ? Math.min(wantedSec, 0.9 * flightSec) : Math.min(2.5, 0.6 * flightSec));
  }

  readonly #isPaused = () => this.#options.media.isHoldingBeat && !this.#options.state.controls.evidencePathDuringMedia;
}
