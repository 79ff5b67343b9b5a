import type { StateMessage } from '../../data/links/productState.ts';
import { clamp } from '../../lib/clamp.ts';
import { element } from '../../lib/element.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import type { ProjectStore } from '../director/projectStore.ts';
import type { SceneEditor } from '../director/sceneEditor.ts';
import type { ScenesChange, ScenesState } from '../director/sceneReporter.ts';
import type { SceneSharing } from '../sharing/sceneSharing.ts';
import { markActiveShotRow, renderShotRows } from './shotRows.ts';

/** What the panel asks of the director. */
interface PanelDirector {
  subscribe(listener: (message: StateMessage<ScenesState, ScenesChange>) => void): () => void;
  selectScene(sceneId: string): void;
  selectShot(shotId: string): void;
  loadShot(sceneId: string, shotId: string): unknown;
  startScene(): unknown;
  stopScene(reason?: string): void;
  runNextScene(): unknown;
  downloadLastRunMetadata(): void;
}

export interface ScenesPanelOptions {
  director: PanelDirector;
  store: ProjectStore;
  editor: SceneEditor;
  sharing: SceneSharing;
}

type ChangeType = ScenesChange['type'];

const REDRAWS_BOTH: readonly ChangeType[] = ['scene-created', 'scene-deleted', 'project-imported'];
const REDRAWS_SCENES: readonly ChangeType[] = [...REDRAWS_BOTH, 'scene-options-changed'];
const REDRAWS_SHOTS: readonly ChangeType[] = [
  ...REDRAWS_BOTH,
  'shots-changed',
  'shot-captured',
  'shot-updated',
  'shot-renamed',
  'shot-deleted',
];
const IDLE_ONLY = [
  'select',
  'new-btn',
  'delete-btn',
  'capture-btn',
  'update-shot-btn',
  'start-btn',
  'next-btn',
  'export-btn',
  'import-btn',
  'edit-btn',
  'share-btn',
];

/** Binds the scenes panel to the director. It holds no scene data of its own. */
export class ScenesPanelView {
  readonly #options: ScenesPanelOptions;
  readonly #lifetime = new Lifetime();
  #unbindEscape: (() => void) | null = null;
  #actionCount = 0;

  constructor(options: ScenesPanelOptions) {
    this.#options = options;
    const select = byId<HTMLSelectElement>('select');
    if (!select) return;
    const { director, store, editor, sharing } = options;
    const file = byId<HTMLInputElement>('import-file');
    const clicks: Record<string, () => unknown> = {
      'new-btn': () => editor.createScene(prompt('New scene name', `Scene ${store.project.scenes.length + 1}`) ?? ''),
      'delete-btn': () =>
        store.selectedScene &&
        confirm(`Delete scene "${store.selectedScene.title}" and all shots?`) &&
        editor.deleteScene(),
      'capture-btn': () => editor.captureShot(),
      'update-shot-btn': () => editor.updateSelectedShot(),
      'start-btn': () => director.startScene(),
      'stop-btn': () => director.stopScene(),
      'runtime-stop': () => director.stopScene(),
      'next-btn': () => director.runNextScene(),
      'export-btn': () => editor.exportProject(),
      'import-btn': () => file.click(),
      'download-btn': () => director.downloadLastRunMetadata(),
      'edit-btn': sharing.edit,
      'share-btn': sharing.share,
    };
    const lifetime = this.#lifetime;
    for (const [id, action] of Object.entries(clicks)) lifetime.listen(byId(id), 'click', () => this.#run(action));
    lifetime.listen(select, 'change', () => director.selectScene(select.value));
    lifetime.listen(file, 'change', async () => {
      const chosen = file.files?.[0];
      if (chosen) await this.#run(() => sharing.preview(chosen));
      file.value = ''; // so that the same file can be chosen again
    });
    lifetime.add(() => {
      byId('shot-list').replaceChildren();
      showRuntime('');
      document.body.classList.remove('scene-playback-mode');
    });
    lifetime.add(director.subscribe((message) => this.#present(message)));
  }

  destroy(): void {
    this.#lifetime.destroy();
  }

  #present({ state, change }: StateMessage<ScenesState, ScenesChange>): void {
    const is = (...types: readonly ChangeType[]) => !change || types.includes(change.type);
    if (is(...REDRAWS_SCENES)) this.#renderSceneSelect();
    if (is(...REDRAWS_SHOTS)) this.#renderShotList();
    if (is('selection-changed')) markActiveShotRow(byId('shot-list'), state.selectedShotId);
    if (is('buttons-changed')) showButtons(state);
    if (is('progress-changed')) showProgress(state.progress);
    if (is('status-changed')) byId('status').textContent = state.status;
    if (is('runtime-changed')) showRuntime(state.runtime);
    if (is('playback-presentation')) document.body.classList.toggle('scene-playback-mode', state.playbackActive);
    if (is('playback-keyboard')) this.#bindEscape(state.keyboardEnabled);
  }

  #renderSceneSelect(): void {
    const { project, selectedSceneId } = this.#options.store;
    const options = project.scenes.map(({ id, title }) =>
      element('option', { value: id, selected: id === selectedSceneId }, title),
    );
    byId('select').replaceChildren(...options);
  }

  #renderShotList(): void {
    const { director, store, editor } = this.#options;
    const { id: sceneId = '', shots = [] } = store.selectedScene ?? {};
    renderShotRows(byId('shot-list'), shots, {
      select: ({ id }) => director.selectShot(id),
      load: ({ id }) => this.#run(() => director.loadShot(sceneId, id)),
      rename: ({ id }, title) => this.#run(() => editor.renameShot(sceneId, id, title)),
      remove: ({ id, title }) => this.#run(() => confirm(`Delete shot "${title}"?`) && editor.deleteShot(sceneId, id)),
    });
    markActiveShotRow(byId('shot-list'), store.selectedShotId);
  }

  #bindEscape(isOn: boolean): void {
    this.#unbindEscape?.();
    const stop = ({ key }: KeyboardEvent) => key === 'Escape' && this.#options.director.stopScene('Stopped (Esc)');
    this.#unbindEscape = isOn ? this.#lifetime.listen(document, 'keydown', stop, { capture: true }) : null;
  }

  /** Only the failure of the newest action is shown. */
  async #run(action: () => unknown): Promise<void> {
    const count = ++this.#actionCount;
    try {
      await action();
    } catch (error) {
      console.warn('[Scenes] Scene action failed:', error);
      if (count === this.#actionCount && !this.#lifetime.destroyed) byId('status').textContent = 'Scene action failed';
    }
  }
}

function byId<Kind extends HTMLElement = HTMLButtonElement>(name: string): Kind {
  return document.getElementById(`scene-${name}`) as Kind;
}

function showButtons({ running, hasRun }: ScenesState): void {
  for (const id of IDLE_ONLY) byId(id).disabled = running;
  byId('stop-btn').disabled = !running;
  byId('download-btn').disabled = !hasRun;
  byId('panel').classList.toggle('running', running);
}

function showProgress(fraction: number): void {
  const fill = byId('progress-fill');
  const text = `${Math.round(clamp(fraction, 0, 1) * 100)}%`;
  if (fill.textContent === text) return;
  fill.textContent = text;
  fill.style.width = text;
}

function showRuntime(text: string): void {
  byId('runtime-text').textContent = text;
  byId('runtime').classList.toggle('active', text !== '');
}
