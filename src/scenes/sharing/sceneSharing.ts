import { messageOf } from '../../../contract/messageOf.ts';
import type { CameraPose } from '../../engine/cameraPose.ts';
import { element } from '../../lib/element.ts';
import type { ProjectStore } from '../director/projectStore.ts';
import { throwDocumentError } from '../document/checks.ts';
import { applySceneDetails, extractSceneProject, SCENE_DETAILS, SHOT_DETAILS } from '../document/editProject.ts';
import { cloneJson, MIN_FLIGHT_SEC, type SceneRecord, type SceneShot } from '../document/sceneProject.ts';
import { serializeSceneProject } from '../document/validateProject.ts';
import { createFileChooser, downloadText } from './files.ts';
import {
  assetsUsedBy,
  type BundleAssets,
  exportSceneBundle,
  packsOf,
  readSceneImportFile,
  type SceneShare,
} from './sceneBundle.ts';
import { summarizeSceneShare, summaryLines } from './shareSummary.ts';
import { SharingDialog } from './sharingDialog.ts';

export interface ImportOptions {
  /** The file, already read. */
  prepared?: SceneShare;
  /** The project's text when the user began; if it has changed since, nothing is applied. */
  expectedProject?: string;
  selection?: { sceneId: string; shotId: string };
  signal?: AbortSignal;
}

/** What the dialogs need of the director. */
export interface SharingHost {
  readonly store: ProjectStore;
  setStatus(text: string): void;
  getCameraState(): CameraPose | null;
  importProjectFile(file: File, options: ImportOptions): Promise<boolean>;
  sourceIds(): string[];
  layerIds(): string[];
  bundleAssets(): BundleAssets;
}

export type SceneSharing = ReturnType<typeof createSceneSharing>;

const DEFAULT_MOVE_SEC = 3;
const MAX_NAMES = 8;
const PRIMARY = { class: 'btn primary' };

/** The three dialogs: review an import, edit a shot's details, share a scene. One is open at a time. */
export function createSceneSharing(host: SharingHost) {
  const { store } = host;
  let current: SharingDialog | null = null;
  let stagedAssets = 0;

  function open(title: string): SharingDialog {
    current?.close();
    stagedAssets = 0;
    current = new SharingDialog(title);
    return current;
  }

  function stage(dialog: SharingDialog, share: SceneShare): void {
    stagedAssets = share.assets.size;
    dialog.say(...summaryLines(summarizeSceneShare(share, { sourceIds: host.sourceIds(), layerIds: host.layerIds() })));
  }

  async function apply(dialog: SharingDialog, file: File, options: ImportOptions): Promise<void> {
    if (options.expectedProject !== store.projectText) throw new Error('The project changed meanwhile');
    if (await host.importProjectFile(file, { ...options, signal: dialog.signal })) dialog.close();
    else dialog.setStatus('Import was not applied. The current project may have changed.');
  }

  function preview(file: File): Promise<void> {
    const dialog = open('Review scene import');
    const expectedProject = store.projectText;
    dialog.say('Nothing is loaded or changed until you apply this file.');
    return dialog.run(async () => {
      const prepared = await readSceneImportFile(file, { signal: dialog.signal });
      dialog.signal.throwIfAborted();
      stage(dialog, prepared);
      dialog.setStatus('Ready to import');
      dialog.say('Apply replaces the current project. Export your current project first if you want to keep both.');
      dialog.footerAction('Apply import', () => apply(dialog, file, { prepared, expectedProject }), {
        ...PRIMARY,
        'data-director-apply-import': true,
      });
    });
  }

  function edit(): void {
    const { selectedScene: scene, selectedShot: shot } = store;
    if (!scene || !shot) {
      host.setStatus('Select a scene and shot first');
      return;
    }
    const dialog = open('Edit scene details');
    const base = cloneJson(store.project);
    const expectedProject = store.projectText;
    dialog.say(
      'Camera positions use degrees and meters above the ellipsoid. Drafts are validated before they replace your saved scene.',
    );
    const sceneDraft = draftField<SceneRecord>(dialog, 'Anchors and data packs', scene, SCENE_DETAILS);
    const shotDraft = draftField<SceneShot>(dialog, 'Shot camera, timing, packs and actions', shot, SHOT_DETAILS);
    const anchorId = dialog.field('New anchor ID', element('input', { class: 'field', value: 'anchor-1' }));
    const withDetails = (ofScene = sceneDraft.read(), ofShot = shotDraft.read()) =>
      applySceneDetails(base, scene.id, shot.id, ofScene, ofShot);
    const camera = () => {
      const pose = host.getCameraState();
      if (!pose) throw new Error('The camera is not ready');
      return { ...pose, altitudeReference: 'ellipsoid' as const };
    };

    dialog.bodyActions({
      'Capture camera as anchor'() {
        const details = sceneDraft.read();
        const { lat, lon, alt, altitudeReference } = camera();
        const id = anchorId.value.trim();
        if (details.anchors?.some((anchor) => anchor.id === id)) throw new Error('The anchor exists already');
        details.anchors = [...(details.anchors ?? []), { id, lat, lon, alt, altitudeReference }];
        withDetails(details);
        sceneDraft.write(details);
        dialog.setStatus('Anchor added to draft');
      },
      'Set move start to current camera'() {
        const details = shotDraft.read();
        details.move = { from: camera(), easing: 'cubic-in-out' };
        if (details.camera && !details.camera.anchorId) details.camera.altitudeReference = 'ellipsoid';
        details.durationSec = Math.max(MIN_FLIGHT_SEC, details.durationSec || DEFAULT_MOVE_SEC);
        withDetails(undefined, details);
        shotDraft.write(details);
        dialog.setStatus('Move added to draft; destination remains the shot camera');
      },
      'Use ordinary flight'() {
        try {
          shotDraft.write({ ...shotDraft.read(), move: undefined });
        } catch {
          dialog.setStatus('Invalid shot JSON');
        }
      },
    });
    const applyDetails = () => {
      const prepared = { project: withDetails(), assets: host.bundleAssets() };
      return apply(dialog, new File([], 'scene details'), {
        prepared,
        expectedProject,
        selection: { sceneId: scene.id, shotId: shot.id },
      });
    };
    dialog.footerAction('Apply details', applyDetails, { ...PRIMARY, 'data-director-apply-details': true });
  }

  function share(): void {
    if (!store.selectedScene) {
      host.setStatus('Select a scene first');
      return;
    }
    const project = extractSceneProject(store.project, store.selectedScene.id);
    const assets = assetsUsedBy(project, host.bundleAssets());
    const dialog = open('Share selected scene');
    stage(dialog, { project, assets });
    dialog.say(
      'Scene JSON preserves authored settings and attribution. It does not include asset files. Bundles include only pack files you choose here or previously imported bundle files.',
    );
    const pickers = [
      dialog.field('Choose data-pack files', element('input', { type: 'file', multiple: true })),
      dialog.field(
        'Or choose a data-pack folder',
        element('input', { type: 'file', multiple: true, webkitdirectory: true }),
      ),
    ];
    dialog.footerAction('Download scene JSON', () => downloadText(serializeSceneProject(project), 'scene.json'));
    const downloadBundle = async () => {
      const files = pickers.flatMap((picker) => [...(picker.files ?? [])]);
      const chooser = createFileChooser(packsOf(project), files, assets);
      const text = await exportSceneBundle(project, chooser.select, { signal: dialog.signal });
      downloadText(text, 'scene.zlmbundle.json');
      const unused = chooser.getUnused().map(({ name }) => name);
      const more = unused.length > MAX_NAMES ? ` and ${unused.length - MAX_NAMES} more` : '';
      dialog.setStatus(
        unused.length === 0
          ? 'Asset bundle downloaded'
          : `Asset bundle downloaded without ${unused.slice(0, MAX_NAMES).join(', ')}${more}: no data pack of this scene names them.`,
      );
    };
    dialog.footerAction('Download asset bundle', downloadBundle, PRIMARY);
  }

  return {
    preview,
    edit,
    share,
    close: () => current?.close(),
    getState() {
      const open = current !== null && !current.signal.aborted;
      return { open, busy: open && current!.busy, stagedAssets: open ? stagedAssets : 0 };
    },
  };
}

/** A text area with some fields of a record as JSON. */
function draftField<Subject>(dialog: SharingDialog, label: string, subject: Subject, keys: readonly (keyof Subject)[]) {
  const area = dialog.field(label, element('textarea', { class: 'field', rows: '9', spellcheck: 'false' }));
  const write = (details: Partial<Subject>) => {
    area.value = JSON.stringify(details, null, 2);
  };
  write(Object.fromEntries(keys.map((key) => [key, subject[key]])) as Partial<Subject>);
  const read = (): Partial<Subject> => {
    try {
      return JSON.parse(area.value);
    } catch (error) {
      return throwDocumentError(label, `this JSON is broken. ${messageOf(error)}`);
    }
  };
  return { write, read };
}
