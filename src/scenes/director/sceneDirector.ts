import type { ChangeOrigin } from '../../data/dataLayer.ts';
import type { StateListener } from '../../data/links/productState.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import type { SceneClockSnapshot, SceneController, SceneRefusal, SceneStartResult } from '../../data/sceneHooks.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { type SafeStorage, safeStorage } from '../../lib/storage.ts';
import { SceneDocumentError } from '../document/checks.ts';
import { normalizeSceneProject } from '../document/normalizeProject.ts';
import type { SceneRecord } from '../document/sceneProject.ts';
import { validatedCopy } from '../document/validateProject.ts';
import type { AssetSource } from '../packs/assets.ts';
import { createInteractionsPanel } from '../packs/interactionsPanel.ts';
import { createSceneDataPacks } from '../packs/sceneDataPacks.ts';
import { ScenesPanelView } from '../panel/scenesPanelView.ts';
import { createBundleAssetStore } from '../sharing/bundleAssetStore.ts';
import { downloadText, timedFileName } from '../sharing/files.ts';
import { assetsUsedBy, BUNDLE_SOURCE, readSceneImportFile } from '../sharing/sceneBundle.ts';
import { createSceneSharing, type ImportOptions, type SceneSharing } from '../sharing/sceneSharing.ts';
import { ProjectStore, SCENE_PROJECT_KEY } from './projectStore.ts';
import { type AppendShotPackOptions, type AppendShotPackResult, SceneEditor } from './sceneEditor.ts';
import { createScenePackRuntime } from './scenePackRuntime.ts';
import { ScenePlayback } from './scenePlayback.ts';
import { type PlaybackStatus, SceneReporter, type ScenesChange, type ScenesState } from './sceneReporter.ts';
import { type RunOptions, runScene } from './sceneRun.ts';
import type { SceneShell } from './sceneShell.ts';
import { type LoadOptions, type LoadResult, refusal, ShotLoader } from './shotLoader.ts';

const STORAGE_TOAST_MS = 2_600;
const EXPLICIT_ORIGINS: readonly ChangeOrigin[] = ['user', 'voice', 'tool'];

export interface SceneDirectorOptions {
  isMapStackAvailable?: (id: string) => boolean;
  /** Where pack files come from, by the name that a pack gives. */
  dataPacks?: { sources: Readonly<Record<string, AssetSource>> };
  storage?: SafeStorage;
}

export interface SceneSummary {
  readonly id: string;
  readonly title: string;
  readonly shots: number;
}

/** The scene editor and player, as the panel, the layers and the agent see it. See `../README.md`. */
export class SceneDirector implements SceneController {
  readonly #lifetime = new Lifetime();
  readonly #reporter = new SceneReporter(() => this.getPlaybackStatus());
  readonly #bundleAssets = createBundleAssetStore();
  readonly #store: ProjectStore;
  readonly #editor: SceneEditor;
  readonly #playback: ScenePlayback;
  readonly #loader: ShotLoader;
  readonly #sharing: SceneSharing;
  #importGeneration = 0;
  #destroying: Promise<void> | null = null;

  constructor(viewer: GlobeViewer, shell: SceneShell, dataManager: DataManager, options: SceneDirectorOptions = {}) {
    const { isMapStackAvailable = () => false, storage = safeStorage() } = options;
    const reporter = this.#reporter;
    const store = new ProjectStore(storage, (text) => {
      reporter.setStatus(text);
      shell.showToast(text, STORAGE_TOAST_MS);
    });
    const dataPacks = createSceneDataPacks(viewer, {
      sources: { ...options.dataPacks?.sources, [BUNDLE_SOURCE]: this.#bundleAssets.source },
    });
    const interactions = createInteractionsPanel(viewer, {
      available: () => !this.running && !viewer.trackedEntity,
      execute: (action, signal) => this.#loader.executeInteraction(action, signal),
    });
    this.#store = store;
    this.#editor = new SceneEditor(store, reporter, shell, dataManager, (scene) => {
      void this.#playback.track(this.#leaveScene(scene));
    });
    this.#playback = new ScenePlayback({
      viewer,
      shell,
      dataManager,
      store,
      reporter,
      dataPacks,
      interactions,
      scenePacks: createScenePackRuntime(),
      isMapStackAvailable,
    });
    this.#loader = new ShotLoader(this.#playback);
    this.#sharing = createSceneSharing({
      store,
      setStatus: reporter.setStatus,
      getCameraState: () => shell.getCameraState(),
      importProjectFile: (file, how) => this.importProjectFile(file, how),
      sourceIds: dataPacks.sourceIds,
      layerIds: () => [...dataManager.layers.keys()],
      bundleAssets: this.#bundleAssets.snapshot,
    });

    if (store.isUnreadable)
      reporter.setStatus('Saved project could not be read; storage preserved. Import a valid file to resume saving.');
    this.#editor.upgradeShotPacks();

    this.#lifetime.add(
      dataManager.subscribeVisibilityRequests(({ layerId, enabled, origin }) => {
        const isOwned = store.selectedScene?.releaseLayerIds.includes(layerId);
        if (isOwned && !enabled && EXPLICIT_ORIGINS.includes(origin)) this.stopScene('Scene layer turned off');
      }),
    );
    this.#lifetime.listen(globalThis.window, 'storage', ({ key }) => {
      if (key === SCENE_PROJECT_KEY && store.adoptStored()) reporter.publishLists();
    });
  }

  get running(): boolean {
    return this.#playback.running;
  }

  /** Binds the page's scenes panel for as long as the director lives. */
  mountPanel(): void {
    const view = new ScenesPanelView({
      director: this,
      store: this.#store,
      editor: this.#editor,
      sharing: this.#sharing,
    });
    this.#lifetime.add(() => view.destroy());
  }

  subscribe(listener: StateListener<ScenesState, ScenesChange>, options?: { emitCurrent?: boolean }): () => void {
    return this.#reporter.state.subscribe(listener, options);
  }

  subscribeSceneClock(listener: (snapshot: SceneClockSnapshot) => void): () => void {
    return this.#playback.clock.subscribe(listener);
  }

  listScenes(): SceneSummary[] {
    return this.#store.project.scenes.map(({ id, title, shots }) => ({ id, title, shots: shots.length }));
  }

  /** By id, else by title, else by a part of the title. */
  findSceneByQuery(query: string): SceneSummary | null {
    const wanted = query.trim().toLowerCase();
    if (!wanted) return null;
    const scenes = this.listScenes();
    return (
      scenes.find(({ id }) => id === query) ??
      scenes.find(({ title }) => title.toLowerCase() === wanted) ??
      scenes.find(({ title }) => title.toLowerCase().includes(wanted)) ??
      null
    );
  }

  getPlaybackStatus(): PlaybackStatus {
    const { selectedSceneId, selectedShotId, project } = this.#store;
    const run = this.#reporter.activeRun;
    return {
      running: this.running,
      selectedSceneId,
      selectedShotId,
      elapsedMs: run && Math.max(0, Date.now() - Date.parse(run.startedAt)),
      estimatedDurationMs: run && Math.round(run.estimatedDurationSec * 1000),
      sceneCount: project.scenes.length,
    };
  }

  getPlaybackTimingState(): { activeTimers: number; snapshot: SceneClockSnapshot | null } {
    const { clock, camera } = this.#playback;
    return { activeTimers: clock.activeTimers + Number(camera.isMoving), snapshot: clock.snapshot };
  }

  getDataPackState() {
    return this.#playback.parts.dataPacks.getState();
  }

  getInteractionState() {
    return this.#playback.parts.interactions.getState();
  }

  getSharingState() {
    return { ...this.#sharing.getState(), assets: this.#bundleAssets.getState() };
  }

  selectScene(sceneId: string): void {
    this.#store.select(sceneId);
    this.#reporter.publish({ type: 'shots-changed' });
  }

  selectShot(shotId: string): void {
    this.#store.select(this.#store.selectedSceneId, shotId);
    this.#reporter.publish({ type: 'selection-changed' });
  }

  captureShot(): void {
    this.#editor.captureShot();
  }

  updateSelectedShot(): void {
    this.#editor.updateSelectedShot();
  }

  deleteShot(sceneId: string, shotId: string): void {
    this.#editor.deleteShot(sceneId, shotId);
  }

  appendShotPack(sceneId: string, packId: string, options?: AppendShotPackOptions): AppendShotPackResult {
    return this.#editor.appendShotPack(sceneId, packId, options);
  }

  loadShot(sceneId: string, shotId: string, options?: LoadOptions): Promise<LoadResult> {
    return this.#loader.loadShot(sceneId, shotId, options);
  }

  replayShot(sceneId: string, shotId: string): Promise<SceneStartResult> {
    return this.#loader.replayShot(sceneId, shotId);
  }

  loadAdjacentShot(sceneId: string, shotId: string, direction: number): Promise<boolean> {
    return this.#loader.loadAdjacentShot(sceneId, shotId, direction);
  }

  /** Loads the shot after the selected one, across scenes. */
  runNextScene(): Promise<void> {
    return this.#loader.loadNextShot();
  }

  /** `progress` runs from 0 to 1. A run is stopped first. */
  seekScene(sceneId: string, progress: number): Promise<boolean> {
    return this.#loader.seekScene(sceneId, progress);
  }

  /** A refusal comes at once; otherwise it resolves without a value when the run has ended. */
  startScene(sceneId: string | null = null, options: RunOptions = {}): Promise<SceneRefusal | undefined> {
    return this.#playback.track(runScene(this.#playback, sceneId, options));
  }

  /** Plays the rest of a scene, with the panels in view. */
  async continueScene(sceneId: string, shotId: string): Promise<SceneRefusal | undefined> {
    if (!this.#store.find(sceneId, shotId).shot) return refusal('shot-not-found');
    return this.startScene(sceneId, { single: true, afterShotId: shotId, preview: false });
  }

  stopScene(reason = 'Stopped'): void {
    this.#playback.stop(reason);
  }

  exportProject(): void {
    this.#editor.exportProject();
  }

  downloadLastRunMetadata(): void {
    if (this.#reporter.lastRunJson) downloadText(this.#reporter.lastRunJson, timedFileName('scene-run'));
  }

  /** Replaces the whole project. True when it did; a file that is refused changes nothing. */
  async importProjectFile(
    file: File,
    { prepared, expectedProject, selection, signal }: ImportOptions = {},
  ): Promise<boolean> {
    const store = this.#store;
    const generation = ++this.#importGeneration;
    const isOvertaken = () => signal?.aborted || this.#lifetime.destroyed || generation !== this.#importGeneration;
    const isWanted = () => !isOvertaken() && (expectedProject === undefined || expectedProject === store.projectText);
    try {
      if (!prepared) this.#sharing.close();
      const share = prepared ?? (await readSceneImportFile(file, { signal }));
      // Filling in the defaults may take a project over the limits.
      const project = validatedCopy(normalizeSceneProject(validatedCopy(share.project)));
      if (!isWanted()) return false;
      this.stopScene('Importing project');
      await this.#playback.settled();
      if (!isWanted()) return false;
      const loaded = store.find(this.#playback.loadedSceneId).scene;
      if (loaded) await this.#leaveScene(loaded);
      if (!isWanted()) return false;

      store.replaceByImport(project);
      this.#bundleAssets.replace(assetsUsedBy(project, share.assets));
      store.select(selection?.sceneId, selection?.shotId);
      const isSaved = store.save();
      this.#reporter.publish({ type: 'project-imported', project });
      if (isSaved) this.#reporter.setStatus(`Imported ${file.name}`);
      return true;
    } catch (error) {
      const text =
        error instanceof SceneDocumentError
          ? `Import failed: ${error.message}`
          : 'Import failed (could not read JSON file)';
      if (!isOvertaken()) this.#reporter.setStatus(text);
      return false;
    }
  }

  destroy(): Promise<void> {
    this.#destroying ??= this.#takeDown();
    return this.#destroying;
  }

  /** Switches off what the scene owns, as long as somebody knows what that is. */
  async #leaveScene(scene: SceneRecord): Promise<void> {
    const playback = this.#playback;
    if (scene.id !== playback.loadedSceneId) return;
    playback.stop('Scene removed');
    await playback.releaseScene(scene);
  }

  async #takeDown(): Promise<void> {
    const playback = this.#playback;
    playback.destroyed = true;
    this.#lifetime.destroy();
    this.#sharing.close();
    this.#bundleAssets.clear();
    this.#reporter.state.destroy();
    playback.camera.destroy();
    playback.parts.dataPacks.destroy();
    playback.stop('Stopped');
    await playback.settled();
    playback.clock.destroy();
  }
}
