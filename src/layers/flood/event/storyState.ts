import type { LayerParams } from '../../../data/dataLayer.ts';
import type {
  SceneBeatControls,
  SceneClockSnapshot,
  SceneContext,
  SceneMediaPlayback,
} from '../../../data/sceneHooks.ts';
import { clamp01 } from '../easing.ts';
import { DEFAULT_BEAT_REVEAL } from '../story/schedule.ts';

export type EventLayerParams = {
  /** Who drives the story: the user, or the scene director. */
  presentation?: 'standalone' | 'scene-beat';
  sceneSurface?: 'evidence-beat' | 'panel-only';
  sceneControls?: BeatControls;
  sceneContext?: SceneContext;
  beatId?: string;
  /** Where inside the observation's turn the beat stands. */
  beatReveal?: number;
  progress?: number;
  split?: number;
  cinematic?: boolean;
  autoPlay?: boolean;
};

/** The last two bring the panel's buttons of the same name into a scene. */
export type BeatControls = SceneBeatControls & { cinematic?: boolean; storyReplay?: boolean };

const MIN_MEDIA_PLAYBACK_HOLD_SEC = 6;
const MIN_MEDIA_EXIT_SEC = 0.65;

/** What the layer was told and where its story stands. Params arrive before `enable`, so this exists while it is off. */
export class StoryState {
  isScene = false;
  /** In a scene, the beat shows on the globe and not only in the panel. */
  hasEvidenceSurface = false;
  /** Empty outside a scene. */
  controls: BeatControls = {};
  /** The shot, kept up to date by the scene clock. */
  context: Partial<Omit<SceneContext, 'seeking'> & SceneClockSnapshot> = {};
  mediaPlayback: SceneMediaPlayback | null = null;
  beatId: string | null = null;
  beatReveal = DEFAULT_BEAT_REVEAL;
  progress = 0;
  split = 0.5;
  playing = false;
  /** How far the beat's evidence has come in. */
  revealFraction = 1;

  read({
    presentation,
    sceneSurface,
    sceneControls,
    sceneContext,
    beatId,
    beatReveal,
    split,
    ...rest
  }: EventLayerParams): void {
    if (presentation === 'scene-beat' || presentation === 'standalone') {
      this.isScene = presentation === 'scene-beat';
      this.hasEvidenceSurface = this.isScene && sceneSurface === 'evidence-beat';
      this.controls = this.isScene ? { ...sceneControls } : {};
      if (!this.isScene) this.context = {};
    }
    if (sceneContext) this.context = { ...sceneContext };
    if (typeof beatId === 'string' && beatId.trim()) {
      this.beatId = beatId.trim();
      this.beatReveal = clamp01(numberOr(beatReveal, DEFAULT_BEAT_REVEAL));
    } else if ('progress' in rest) {
      this.beatId = null;
      this.progress = clamp01(numberOr(rest.progress, this.progress));
    }
    this.split = clamp01(numberOr(split, this.split));
  }

  toParams(): LayerParams {
    const { isScene, controls, beatId, beatReveal, progress, split } = this;
    return {
      presentation: isScene ? 'scene-beat' : 'standalone',
      ...(isScene && { sceneSurface: this.hasEvidenceSurface ? 'evidence-beat' : 'panel-only' }),
      ...(Object.keys(controls).length > 0 && { sceneControls: { ...controls } }),
      ...(beatId ? { beatId, beatReveal } : { progress }),
      split,
    };
  }

  get showsEvidence(): boolean {
    return !this.isScene || this.hasEvidenceSurface;
  }

  get showsImagery(): boolean {
    return !this.isScene || this.controls.imageryComparison === true;
  }

  get isDeferred(): boolean {
    return this.hasEvidenceSurface && this.controls.deferEvidenceUntilCameraSettled === true;
  }

  get isSettled(): boolean {
    return !this.isDeferred || this.controls.cameraSettled === true;
  }

  /** The story's progress itself runs through the beat's turn. */
  get runsSequence(): boolean {
    return this.hasEvidenceSurface && this.controls.evidenceSequence === true;
  }

  get hasPathWithCamera(): boolean {
    return this.hasEvidenceSurface && this.controls.evidencePathDuringCamera === true;
  }

  /** The director lets this very shot play media. */
  get mayPlayMedia(): boolean {
    const { mediaPlayback: playback, context } = this;
    if (!playback || playback.signal.aborted) return false;
    return this.hasEvidenceSurface && playback.sceneId === context.sceneId && playback.shotId === context.shotId;
  }

  get autoplaysMedia(): boolean {
    return this.mayPlayMedia && this.controls.evidenceMediaAutoplay === true && !this.controls.timelineSeek;
  }

  get mediaHoldSec(): number {
    return Math.max(MIN_MEDIA_PLAYBACK_HOLD_SEC, numberOr(this.controls.mediaPlaybackHoldSec));
  }

  get mediaExitSec(): number {
    return Math.max(MIN_MEDIA_EXIT_SEC, numberOr(this.controls.mediaExitDurationSec));
  }

  /** How long timed media play: all of the hold that their exit and the path after them don't need. */
  get mediaPlaySec(): number {
    const { evidencePath, evidencePathDurationSec, evidenceSequenceDurationSec } = this.controls;
    const sequenceSec = this.runsSequence && evidencePath !== 'none' ? evidenceSequenceDurationSec : 0;
    const pathSec = this.hasPathWithCamera ? 0 : evidencePath === 'source' ? evidencePathDurationSec : sequenceSec;
    return Math.max(this.mediaHoldSec, numberOr(this.context.holdSec) - this.mediaExitSec - numberOr(pathSec));
  }
}

/** Params come from stored and imported scenes, so a number may be anything. */
export function numberOr(value: unknown, otherwise = 0): number {
  return Number.isFinite(value) ? (value as number) : otherwise;
}
