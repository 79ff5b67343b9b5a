import type { CameraPose } from '../engine/cameraPose.ts';

/** What the scene director and a layer that takes part in scenes know of each other. */

/** What a layer may offer to the director. */
export interface SceneLayerHooks {
  attachSceneController?(controller: SceneController | null): void;
  /** Lets the layer play the shot's media; without an argument it stops them. */
  setSceneMediaPlayback?(playback?: SceneMediaPlayback): void;
  /** A run stays on the shot while the answer is pending, for 20 s at most. */
  getSceneShotMediaHold?(beatId: string | undefined): SceneMediaHold | null;
  cancelSceneMotion?(): void;
  /** For a layer that moves the camera on during the hold: where it stands then. The shot's own view is given. */
  getSceneHoldCamera?(from: CameraPose, holdElapsedSec: number): CameraPose;
}

export interface SceneMediaPlayback {
  readonly sceneId: string;
  readonly shotId: string;
  /** Ends with the shot's load or run. */
  readonly signal: AbortSignal;
}

export interface SceneMediaHold {
  readonly pending: boolean;
  readonly maxWaitMs?: number;
}

/** What a layer may ask of the director. */
export interface SceneController {
  readonly running: boolean;
  subscribeSceneClock(listener: (snapshot: SceneClockSnapshot) => void): () => void;
  /** No value: a newer load, a stop or a seek came first. */
  loadShot(sceneId: string, shotId: string): Promise<SceneStartResult | undefined>;
  replayShot(sceneId: string, shotId: string): Promise<SceneStartResult>;
  loadAdjacentShot(sceneId: string, shotId: string, direction: number): Promise<boolean>;
  seekScene(sceneId: string, progress: number): Promise<boolean>;
  /** Resolves without a value when the run has ended. */
  continueScene(sceneId: string, shotId: string): Promise<SceneRefusal | undefined>;
  stopScene(reason?: string): void;
}

export type SceneStartResult = { readonly started: true; readonly shotId: string } | SceneRefusal;

export interface SceneRefusal {
  readonly started: false;
  readonly reason:
    | 'destroyed'
    | 'already-running'
    | 'shot-not-found'
    | 'scene-complete'
    | 'no-shots'
    | 'camera-unavailable'
    | 'layers-refused'
    | 'data-packs-unavailable'
    | 'cancelled';
}

export interface SceneClockSnapshot {
  readonly sceneId: string;
  readonly shotId: string;
  readonly shotIndex: number;
  readonly shotCount: number;
  readonly sceneElapsedSec: number;
  readonly sceneDurationSec: number;
  readonly sceneProgress: number;
  readonly running: boolean;
  /** The position was set by a seek. */
  readonly seeking: boolean;
  readonly stopped?: true;
}

/** The params of a layer that shows one beat of a story in each shot. The director adds the last three. */
export type SceneBeatParams = {
  presentation: 'scene-beat';
  beatId?: string;
  beatReveal?: number;
  split?: number;
  sceneControls?: SceneBeatControls;
  sceneSurface?: 'evidence-beat' | 'panel-only';
  sceneContext?: SceneContext;
};

export type SceneBeatControls = {
  /** Shows before and after imagery, which needs the "esri-imagery" map. */
  imageryComparison?: boolean;
  evidenceSequence?: boolean;
  evidenceSequenceDurationSec?: number;
  deferEvidenceUntilCameraSettled?: boolean;
  evidenceRevealDurationSec?: number;
  evidenceMediaAutoplay?: boolean;
  mediaPlaybackHoldSec?: number;
  mediaExitDurationSec?: number;
  /** The beat's own stretch of the river, the corridor inside the imagery, all up to a beat, or nothing. */
  evidencePath?: 'source' | 'comparison' | 'history' | 'none';
  evidencePathDuringCamera?: boolean;
  evidencePathTravelDurationSec?: number;
  evidencePathDuringMedia?: boolean;
  evidencePathStartDelaySec?: number;
  evidencePathPersistent?: boolean;
  evidencePathDurationSec?: number;
  evidencePathHistory?: boolean;
  evidencePathHistoryBeatId?: string;
  /** Heights come from the sites' elevations, not from the drawn ground. */
  evidencePathElevation?: 'source';
  evidenceHoldCard?: boolean;
  minimumHoldSec?: number;
  /** These three are added by the director while the shot plays. */
  cameraSettled?: boolean;
  cameraTravel?: SceneTravel;
  timelineSeek?: SceneTimelineSeek;
};

/** One flight or move of the camera to a shot. */
export type SceneTravel = { id: number; durationSec: number; active: boolean; completed: boolean; cancelled: boolean };

export type SceneTimelineSeek = {
  shotElapsedSec: number;
  flightDurationSec: number;
  holdDurationSec: number;
  holdElapsedSec: number;
  cameraProgress: number;
  holdProgress: number;
};

export type SceneContext = {
  sceneId: string;
  sceneTitle: string;
  shotId: string;
  shotTitle: string;
  shotIndex: number;
  shotCount: number;
  durationSec: number;
  holdSec: number;
  sceneElapsedSec: number;
  sceneDurationSec: number;
  sceneProgress: number;
  shotElapsedSec?: number;
  shotProgress?: number;
  seeking?: true;
};
