import { messageOf } from '../../../contract/messageOf.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { raceWithAbort } from '../../lib/abort.ts';
import { NewestRequest } from '../../lib/newestRequest.ts';
import type { SceneRecord, SceneShot } from '../document/sceneProject.ts';
import type { InteractionsPanel } from '../packs/interactionsPanel.ts';
import type { SceneDataPacks } from '../packs/sceneDataPacks.ts';
import type { ProjectStore } from './projectStore.ts';
import { SceneCamera } from './sceneCamera.ts';
import { SceneClock } from './sceneClock.ts';
import { SceneLayers } from './sceneLayers.ts';
import type { ScenePackRuntime } from './scenePackRuntime.ts';
import type { SceneReporter } from './sceneReporter.ts';
import type { SceneShell } from './sceneShell.ts';
import { SceneTimeline } from './sceneTimeline.ts';

export interface PlaybackParts {
  readonly viewer: GlobeViewer;
  readonly shell: SceneShell;
  readonly dataManager: DataManager;
  readonly store: ProjectStore;
  readonly reporter: SceneReporter;
  readonly dataPacks: SceneDataPacks;
  readonly interactions: InteractionsPanel;
  readonly scenePacks: ScenePackRuntime;
  readonly isMapStackAvailable: (id: string) => boolean;
}

/** What loads, seeks and runs share: their steps, and the rule that a newer one cancels what is under way. */
export class ScenePlayback {
  readonly parts: PlaybackParts;
  readonly timeline: SceneTimeline;
  readonly clock: SceneClock;
  readonly camera: SceneCamera;
  readonly layers: SceneLayers;
  /** The scene whose layers were last applied. */
  loadedSceneId: string | null = null;
  /** The shot whose look and layers are all in place. */
  appliedShot: SceneShot | null = null;
  /** Raised by everything that a waiting seek must yield to. */
  seekGeneration = 0;
  destroyed = false;
  /** Set from the start of a run until it has been cleaned up, also after it was stopped. */
  run: AbortController | null = null;
  readonly #load = new NewestRequest();
  readonly #pendingWork = new Set<Promise<unknown>>();

  constructor(parts: PlaybackParts) {
    const { viewer, shell, dataManager, reporter, interactions } = parts;
    const timeline = new SceneTimeline(parts.scenePacks, parts.isMapStackAvailable);
    this.parts = parts;
    this.timeline = timeline;
    this.layers = new SceneLayers({ dataManager, shell, timeline, reporter });
    this.clock = new SceneClock({
      isRunning: () => this.running,
      timingForShot: (scene, shot) => timeline.timingForShot(scene, shot),
      onProgress: (fraction) => reporter.set('progress', fraction),
    });
    this.camera = new SceneCamera({
      viewer,
      shell,
      setStatus: reporter.setStatus,
      stop: (reason) => this.stop(reason),
      hasInteractions: () => interactions.getState().active,
    });
  }

  get running(): boolean {
    return this.run !== null;
  }

  /** An import and the teardown wait for such work. */
  track<T>(work: Promise<T>): Promise<T> {
    const forget = () => this.#pendingWork.delete(work);
    this.#pendingWork.add(work);
    work.then(forget, forget);
    return work;
  }

  async settled(): Promise<void> {
    await Promise.allSettled(this.#pendingWork);
  }

  /** Ends what the last shot still does, and takes its packs and actions away. */
  clearShot(): void {
    this.layers.stopMedia();
    this.cancelLoad();
    this.#clearPacks();
  }

  beginLoad(): AbortSignal {
    this.clearShot();
    return this.#load.start().signal;
  }

  cancelLoad(): void {
    this.#load.cancel();
    this.clock.stopShot();
    this.cancelTravel();
  }

  cancelTravel(): void {
    this.camera.cancelMove();
    this.parts.scenePacks.cancelMotion(this.layers.lookup);
    this.layers.cancelTravel();
  }

  /** The reason becomes the status only when a run was playing. */
  stop(reason: string): void {
    const wasPlaying = this.run?.signal.aborted === false;
    this.run?.abort();
    this.seekGeneration += 1;
    this.clearShot();
    this.camera.cancelFlight();
    this.clock.stop();
    if (!wasPlaying) return;
    this.parts.reporter.setStatus(reason);
    this.parts.reporter.logRunEvent('scene_stopped', { reason });
  }

  async releaseScene(scene: SceneRecord, signal?: AbortSignal): Promise<boolean> {
    this.#clearPacks();
    this.appliedShot = null;
    const isReleased = await this.layers.release(scene, signal);
    if (isReleased || !signal) this.loadedSceneId = null;
    return isReleased;
  }

  select(scene: SceneRecord, shot: SceneShot): void {
    this.appliedShot = null;
    this.parts.store.select(scene.id, shot.id);
    this.parts.reporter.publishLists();
  }

  /** A stop doesn't wait for a map whose host stays silent. */
  async applyVisual(shot: SceneShot, signal: AbortSignal): Promise<void> {
    const isCurrent = () => !signal.aborted;
    const applying = this.parts.shell.applyVisualState(this.timeline.visualState(shot), { isCurrent });
    await raceWithAbort(applying, signal).catch((error) => {
      if (isCurrent()) throw error;
    });
  }

  async applyDataPacks(scene: SceneRecord, shot: SceneShot, signal: AbortSignal): Promise<boolean> {
    try {
      return await this.parts.dataPacks.apply(scene, shot, signal);
    } catch (error) {
      if (!signal.aborted) this.parts.reporter.setStatus(messageOf(error));
      return false;
    }
  }

  async travel(scene: SceneRecord, shot: SceneShot, flightSec: number, signal: AbortSignal): Promise<void> {
    if (signal.aborted) return;
    this.layers.beginTravel(scene, shot, flightSec);
    await this.camera.flyToShot(scene, shot, flightSec, signal);
  }

  #clearPacks(): void {
    this.parts.interactions.clear();
    this.parts.dataPacks.clear();
  }
}
