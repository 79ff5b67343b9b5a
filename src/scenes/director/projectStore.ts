import type { SafeStorage } from '../../lib/storage.ts';
import { SceneDocumentError } from '../document/checks.ts';
import { normalizeSceneProject } from '../document/normalizeProject.ts';
import type { SceneProject, SceneRecord, SceneShot } from '../document/sceneProject.ts';
import { parseSceneProject, serializeSceneProject } from '../document/validateProject.ts';
import { createDefaultSceneProject, installNewBuiltInScenes } from '../recipes/builtInRecipes.ts';

export const SCENE_PROJECT_KEY = 'zelmora.sceneProject.v2';
/** The project as it was before a shot pack last changed it. Only a person ever reads it. */
export const SCENE_CHECKPOINT_KEY = 'zelmora.sceneProject.checkpoint.v1';

const STORAGE_UNAVAILABLE = 'browser storage unavailable';

/** The project in memory, what is selected in it, and its copy in the browser's storage. */
export class ProjectStore {
  project = createDefaultSceneProject();
  selectedSceneId: string | null = null;
  selectedShotId: string | null = null;
  readonly #storage: SafeStorage;
  readonly #onSaveFailed: (text: string) => void;
  #isUnreadable = false;
  #hasUnsavedEdits = false;

  constructor(storage: SafeStorage, onSaveFailed: (text: string) => void) {
    this.#storage = storage;
    this.#onSaveFailed = onSaveFailed;
    if (this.#read() && installNewBuiltInScenes(this.project)) {
      const problem = this.#write();
      if (problem) console.warn('[Scenes] Could not persist built-in scene migration:', problem);
    }
    this.select();
  }

  /** A stored project exists that can't be read. Nothing is written then, until a file is imported. */
  get isUnreadable(): boolean {
    return this.#isUnreadable;
  }

  get projectText(): string {
    return JSON.stringify(this.project, null, 2);
  }

  get selectedScene(): SceneRecord | undefined {
    return this.find(this.selectedSceneId).scene;
  }

  get selectedShot(): SceneShot | undefined {
    return this.find(this.selectedSceneId, this.selectedShotId).shot;
  }

  find(sceneId: string | null, shotId?: string | null): { scene?: SceneRecord; shot?: SceneShot } {
    const scene = this.project.scenes.find(({ id }) => id === sceneId);
    return { scene, shot: scene?.shots.find(({ id }) => id === shotId) };
  }

  /** The first scene and the first shot stand in for those that don't exist. */
  select(sceneId: string | null = null, shotId: string | null = null): void {
    const { scene = this.project.scenes[0], shot = scene?.shots[0] } = this.find(sceneId, shotId);
    this.selectedSceneId = scene?.id ?? null;
    this.selectedShotId = shot?.id ?? null;
  }

  /** The user chose this project in place of the stored one, so saving resumes. */
  replaceByImport(project: SceneProject): void {
    this.project = project;
    this.#isUnreadable = false;
  }

  /** Takes over what another tab saved, which the next save here would otherwise overwrite. True when it did. */
  adoptStored(): boolean {
    if (this.#hasUnsavedEdits || !this.#read()) return false;
    this.select(this.selectedSceneId, this.selectedShotId);
    return true;
  }

  /** False when it failed; the user was told then, and the project stays changed in memory. */
  save(): boolean {
    this.#hasUnsavedEdits = true;
    if (this.#isUnreadable)
      return this.#fail('existing saved project could not be read. Export edits or import a valid file.');
    this.project.updatedAt = new Date().toISOString();
    const problem = this.#write();
    if (problem) {
      console.warn('[Scenes] Could not persist project (storage unavailable):', problem);
      return this.#fail(problem);
    }
    this.#hasUnsavedEdits = false;
    return true;
  }

  /** Beside an unreadable project the old checkpoint may be the only good copy, so it is left alone. */
  writeCheckpoint(): boolean {
    if (this.#isUnreadable) return true;
    return this.#storage.write(SCENE_CHECKPOINT_KEY, JSON.stringify(this.project)) || this.#fail(STORAGE_UNAVAILABLE);
  }

  #read(): boolean {
    const text = this.#storage.read(SCENE_PROJECT_KEY);
    if (text === null) return false;
    try {
      this.project = normalizeSceneProject(parseSceneProject(text));
      this.#isUnreadable = false;
    } catch (error) {
      console.warn('[Scenes] Could not read the saved project:', error);
      this.#isUnreadable = true;
    }
    return !this.#isUnreadable;
  }

  /** Returns what went wrong. */
  #write(): string | null {
    try {
      const text = serializeSceneProject(this.project, { compact: true });
      return this.#storage.write(SCENE_PROJECT_KEY, text) ? null : STORAGE_UNAVAILABLE;
    } catch (error) {
      return error instanceof SceneDocumentError ? error.message : STORAGE_UNAVAILABLE;
    }
  }

  #fail(why: string): false {
    this.#onSaveFailed(`Scene not saved — ${why}`);
    return false;
  }
}
