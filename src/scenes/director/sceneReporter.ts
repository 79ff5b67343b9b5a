import { createProductState, type ProductState } from '../../data/links/productState.ts';
import type { SceneProject, SceneRecord, SceneShot } from '../document/sceneProject.ts';

export interface PlaybackStatus {
  readonly running: boolean;
  readonly selectedSceneId: string | null;
  readonly selectedShotId: string | null;
  /** Null without a run. */
  readonly elapsedMs: number | null;
  readonly estimatedDurationMs: number | null;
  readonly sceneCount: number;
}

interface Presentation {
  status: string;
  /** May pass 1. */
  progress: number;
  /** The one line that stays on screen while a run hides the panels. */
  runtime: string;
  playbackActive: boolean;
  keyboardEnabled: boolean;
}

export interface ScenesState extends PlaybackStatus, Readonly<Presentation> {
  /** A run log can be downloaded. */
  readonly hasRun: boolean;
}

type ShotOutcome = 'shot-captured' | 'shot-updated' | 'shot-renamed' | 'shot-deleted' | 'shot-loaded';

export type ScenesChange =
  | { type: 'scene-options-changed' | 'shots-changed' | 'selection-changed' | (typeof CHANGE_OF)[keyof Presentation] }
  | { type: 'scene-created' | 'scene-deleted'; scene: SceneRecord }
  | { type: ShotOutcome; sceneId: string; sceneTitle: string; shot: SceneShot; index: number }
  | { type: 'project-imported' | 'project-exported'; project: SceneProject }
  | { type: 'buttons-changed'; running: boolean }
  | { type: 'run-event'; event: string; detail: object | null };

export interface RunRecord {
  recipeId: string;
  title: string;
  startedAt: string;
  estimatedDurationSec: number;
  /** The number of shots. */
  scenesRun: number;
  events: { t: string; type: string; payload: object | null }[];
  endedAt?: string;
  wasCancelled?: boolean;
}

const CHANGE_OF = {
  status: 'status-changed',
  progress: 'progress-changed',
  runtime: 'runtime-changed',
  playbackActive: 'playback-presentation',
  keyboardEnabled: 'playback-keyboard',
} as const;

/** All that the director tells: its state to subscribers, and the events of a run to that run's record. */
export class SceneReporter {
  readonly state: ProductState<ScenesState, ScenesChange>;
  activeRun: RunRecord | null = null;
  lastRunJson = '';
  readonly #presentation: Presentation = {
    status: 'Ready',
    progress: 0,
    runtime: '',
    playbackActive: false,
    keyboardEnabled: false,
  };

  constructor(readPlayback: () => PlaybackStatus) {
    this.state = createProductState(() => ({
      ...readPlayback(),
      ...this.#presentation,
      hasRun: this.lastRunJson !== '',
    }));
  }

  publish(change: ScenesChange): void {
    this.state.publish(change);
  }

  set<Key extends keyof Presentation>(key: Key, value: Presentation[Key]): void {
    this.#presentation[key] = value;
    this.publish({ type: CHANGE_OF[key] });
  }

  readonly setStatus = (text: string): void => this.set('status', text);

  /** Both lists of the panel are to be drawn again. */
  publishLists(): void {
    this.publish({ type: 'scene-options-changed' });
    this.publish({ type: 'shots-changed' });
  }

  publishShot(type: ShotOutcome, scene: SceneRecord, shot: SceneShot, index = scene.shots.indexOf(shot)): void {
    this.publish({ type, sceneId: scene.id, sceneTitle: scene.title, shot, index });
  }

  /** Does nothing outside a run. */
  logRunEvent(type: string, payload: object | null = null): void {
    if (!this.activeRun) return;
    this.activeRun.events.push({ t: new Date().toISOString(), type, payload });
    this.publish({ type: 'run-event', event: type, detail: payload });
  }
}

export function shotName(scene: SceneRecord, shot: SceneShot): string {
  return `${scene.title} / ${shot.title}`;
}
