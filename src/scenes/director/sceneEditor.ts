import { messageOf } from '../../../contract/messageOf.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import { normalizeSceneShot } from '../document/normalizeProject.ts';
import { makeSceneItemId, type SceneRecord } from '../document/sceneProject.ts';
import { serializeSceneProject } from '../document/validateProject.ts';
import { createDefaultSceneProject, findSceneShotPack, SCENE_SHOT_PACKS } from '../recipes/builtInRecipes.ts';
import { bootstrappedScene, planShotPack, type ShotPackRefusal } from '../recipes/shotPackPlan.ts';
import { downloadText, timedFileName } from '../sharing/files.ts';
import type { ProjectStore } from './projectStore.ts';
import { replayableParams } from './sceneLayers.ts';
import { type SceneReporter, shotName } from './sceneReporter.ts';
import type { SceneShell } from './sceneShell.ts';

const CAPTURED_HOLD_SEC = 0.9;

export type AppendShotPackResult =
  | { appended: boolean; updated: boolean; shotCount: number; patchedShotCount: number; firstShotId: string | null }
  | {
      appended: false;
      updated: false;
      reason: ShotPackRefusal['reason'] | 'scene-not-found' | 'pack-not-found' | 'checkpoint-failed';
    };

export interface AppendShotPackOptions {
  writeCheckpoint?: boolean;
  render?: boolean;
  announce?: boolean;
}

/** Every change to the project. Each is saved at once, and reported as done only when the save worked. */
export class SceneEditor {
  readonly #store: ProjectStore;
  readonly #reporter: SceneReporter;
  readonly #shell: SceneShell;
  readonly #dataManager: DataManager;
  readonly #leaveScene: (scene: SceneRecord) => void;

  constructor(
    store: ProjectStore,
    reporter: SceneReporter,
    shell: SceneShell,
    dataManager: DataManager,
    leaveScene: (scene: SceneRecord) => void,
  ) {
    this.#store = store;
    this.#reporter = reporter;
    this.#shell = shell;
    this.#dataManager = dataManager;
    this.#leaveScene = leaveScene;
  }

  createScene(title: string): void {
    if (!title) return;
    const { scenes } = this.#store.project;
    const scene: SceneRecord = {
      id: makeSceneItemId('scene'),
      title: title.trim() || `Scene ${scenes.length + 1}`,
      releaseLayerIds: [],
      appliedShotPacks: [],
      shots: [],
    };
    scenes.push(scene);
    this.#store.select(scene.id);
    this.#store.save();
    this.#reporter.publish({ type: 'scene-created', scene });
  }

  /** With the last scene gone, the built-in ones come back. */
  deleteScene(): void {
    const store = this.#store;
    const scene = store.selectedScene;
    if (!scene) return;
    this.#leaveScene(scene);
    store.project.scenes = store.project.scenes.filter((other) => other !== scene);
    if (store.project.scenes.length === 0) store.project = createDefaultSceneProject();
    store.select();
    store.save();
    this.#reporter.publish({ type: 'scene-deleted', scene });
  }

  captureShot(): void {
    const scene = this.#store.selectedScene;
    if (!scene) return;
    const view = this.#captureView();
    if (!view) {
      this.#reporter.setStatus('Cannot capture shot: camera not ready');
      return;
    }
    const shot = normalizeSceneShot({ holdSec: CAPTURED_HOLD_SEC, ...view }, scene.shots.length);
    scene.shots.push(shot);
    this.#store.select(scene.id, shot.id);
    this.#saveAs(`Captured: ${shotName(scene, shot)}`);
    this.#reporter.publishShot('shot-captured', scene, shot);
  }

  /** Timing, move, data packs and interactions stay. */
  updateSelectedShot(): void {
    const { selectedScene: scene, selectedShot: shot } = this.#store;
    if (scene && !shot) this.#reporter.setStatus('Select a shot first');
    const view = scene && shot && this.#captureView();
    if (!view) return;
    // The states of layers that this page lacks stay: an action may need one, and would make the project invalid.
    const layers = { ...shot.layers, ...view.layers };
    Object.assign(shot, normalizeSceneShot({ ...shot, ...view, layers }, 0));
    this.#saveAs(`Updated: ${shotName(scene, shot)}`);
    this.#reporter.publishShot('shot-updated', scene, shot);
  }

  renameShot(sceneId: string, shotId: string, title: string): void {
    const { scene, shot } = this.#store.find(sceneId, shotId);
    if (!scene || !shot) return;
    shot.title = title.trim() || shot.title;
    this.#store.save();
    this.#reporter.publishShot('shot-renamed', scene, shot);
  }

  deleteShot(sceneId: string, shotId: string): void {
    const { scene, shot } = this.#store.find(sceneId, shotId);
    if (!scene || !shot) return;
    const index = scene.shots.indexOf(shot);
    scene.shots.splice(index, 1);
    // An action that leads to no shot would make the project invalid, and every later save fail.
    for (const other of scene.shots.filter(({ interactions }) => interactions)) {
      other.interactions = other.interactions!.filter(
        ({ action }) => action.type !== 'shot' || action.shotId !== shotId,
      );
    }
    this.#store.select(sceneId);
    this.#store.save();
    this.#reporter.publishShot('shot-deleted', scene, shot, index);
  }

  exportProject(): void {
    const { project } = this.#store;
    try {
      downloadText(serializeSceneProject(project), timedFileName('scene-presets'));
    } catch (error) {
      this.#reporter.setStatus(`Export failed: ${messageOf(error)}`);
      return;
    }
    this.#reporter.setStatus('Project exported');
    this.#reporter.publish({ type: 'project-exported', project });
  }

  appendShotPack(
    sceneId: string,
    packId: string,
    { writeCheckpoint = true, render = true, announce = true }: AppendShotPackOptions = {},
  ): AppendShotPackResult {
    const store = this.#store;
    const refused = { appended: false, updated: false } as const;
    const { scene } = store.find(sceneId);
    const pack = findSceneShotPack(packId);
    if (!scene || !pack) return { ...refused, reason: scene ? 'pack-not-found' : 'scene-not-found' };
    const plan = planShotPack(scene, pack);
    if ('reason' in plan) {
      if (plan.detail) this.#reporter.setStatus(`Cannot update ${pack.title}: ${plan.detail}`);
      return { ...refused, reason: plan.reason };
    }
    if (writeCheckpoint && !store.writeCheckpoint()) return { ...refused, reason: 'checkpoint-failed' };

    Object.assign(scene, plan.scene);
    const { added, updated } = plan;
    const firstShotId = added[0]?.id ?? null;
    const patchedShotCount = pack.shotPatches.length;
    store.select(sceneId, firstShotId ?? store.selectedShotId);
    // What the start does by itself to the stand-in for an unreadable project is no edit of the user's.
    const isSaved = (announce || !store.isUnreadable) && store.save();
    if (render) this.#reporter.publishLists();
    if (announce && isSaved) {
      const what = updated
        ? `Updated ${patchedShotCount} shot${patchedShotCount === 1 ? '' : 's'}`
        : `Appended ${added.length} shots`;
      this.#reporter.setStatus(`${what}: ${pack.title}`);
    }
    return { appended: added.length > 0, updated, shotCount: added.length, patchedShotCount, firstShotId };
  }

  /** At the start: expands the scene that each pack starts from, and updates the scenes that have an older version. */
  upgradeShotPacks(): void {
    const store = this.#store;
    const quiet = { render: false, announce: false };
    for (const pack of SCENE_SHOT_PACKS) {
      const [rebuilt] = store.project.scenes.flatMap((scene) => bootstrappedScene(scene, pack) ?? []);
      if (!rebuilt || 'reason' in planShotPack(rebuilt, pack) || !store.writeCheckpoint()) continue;
      Object.assign(store.find(rebuilt.id).scene!, rebuilt);
      this.appendShotPack(rebuilt.id, pack.id, { ...quiet, writeCheckpoint: false });
      store.select(rebuilt.id);
    }
    for (const scene of store.project.scenes) {
      for (const { id, version } of scene.appliedShotPacks) {
        if (version <= (findSceneShotPack(id)?.expansionFromVersion ?? 0)) this.appendShotPack(scene.id, id, quiet);
      }
    }
  }

  #captureView() {
    const camera = this.#shell.getCameraState();
    const manager = this.#dataManager;
    const stateOf = (id: string) => ({
      enabled: manager.isEffectivelyEnabled(id),
      params: replayableParams(manager.getLayerParams(id)),
    });
    const layers = Object.fromEntries([...manager.layers.keys()].map((id) => [id, stateOf(id)]));
    return camera && { camera, visual: this.#shell.getVisualState(), layers };
  }

  #saveAs(success: string): void {
    if (this.#store.save()) this.#reporter.setStatus(success);
  }
}
