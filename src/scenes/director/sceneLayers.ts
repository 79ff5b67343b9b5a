import { messageOf } from '../../../contract/messageOf.ts';
import { CONTEXT_ANCHOR_LAYERS } from '../../app/contextAnchors.ts';
import { FOLLOWED_LAYERS } from '../../app/followedLayers.ts';
import type { LayerParams } from '../../data/dataLayer.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import type { SceneBeatControls, SceneLayerHooks, SceneMediaHold, SceneTravel } from '../../data/sceneHooks.ts';
import type { CameraPose } from '../../engine/cameraPose.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { CONTEXT_MODE_LAYERS } from '../../ui/context/modes/contextModes.ts';
import type { SceneRecord, SceneShot, ShotLayerState, ShotLayers } from '../document/sceneProject.ts';
import type { SceneReporter } from './sceneReporter.ts';
import type { SceneShell } from './sceneShell.ts';
import { controlsOf, type LayerStateOptions, type SceneSeekState, type SceneTimeline } from './sceneTimeline.ts';

/** A shot never starts to follow what was followed when it was captured. */
const TRACKING_SELECTION_PARAMS = FOLLOWED_LAYERS.map(({ optionKey }) => optionKey);
/**
 * Params that would do more than show something. The Global Context, once it isn't `passive`, picks an aircraft and
 * takes the camera from the film. A camera's `calibration` can overwrite the one that the user saved.
 */
const ACTING_PARAMS = ['passive', 'calibration'];
const IGNORED_PARAMS = [...TRACKING_SELECTION_PARAMS, ...ACTING_PARAMS];
/** This mode refuses every layer but its own. */
const ISOLATING_CONTEXT_MODE = 'space-missions';
/** As long as a restored link waits for its layers. */
const MAX_LAYER_WAIT_MS = 5_000;
const ORIGIN = { origin: 'scene' } as const;

export interface SceneLayersOptions {
  dataManager: DataManager;
  shell: SceneShell;
  timeline: SceneTimeline;
  reporter: SceneReporter;
}

/** All that playback does to data layers. Nothing is rolled back: only the layers that a scene owns go off again. */
export class SceneLayers {
  readonly #options: SceneLayersOptions;
  #playingMedia: SceneLayerHooks[] = [];
  #travel: { travel: SceneTravel; scene: SceneRecord; shot: SceneShot } | null = null;
  #travelCount = 0;

  constructor(options: SceneLayersOptions) {
    this.#options = options;
  }

  readonly lookup = (id: string): SceneLayerHooks | undefined => this.#options.dataManager.layers.get(id)?.module;

  /**
   * Starts all layers and waits for them together. Slow ones go on loading while the shot plays, and one that refuses
   * does not stop the rest. Returns the ids of those that refused in time.
   */
  async apply(states: ShotLayers, signal: AbortSignal): Promise<string[]> {
    const { reporter } = this.#options;
    const refused: string[] = [];
    if (signal.aborted) return refused;
    const wait = new Lifetime();
    const limit = () => new Promise<void>((resolve) => wait.timeout(resolve, MAX_LAYER_WAIT_MS));
    // Only while the shot waits for a layer is it cancelled with the shot.
    const cancelling = new AbortController();
    wait.listen(signal, 'abort', () => cancelling.abort());
    const stop = new Promise<void>((resolve) => wait.listen(signal, 'abort', () => resolve()));
    await Promise.race([this.#exitContextModeFor(states), limit(), stop]);
    const timeout = limit();
    const starting: Promise<void>[] = [];
    for (const entry of this.#registered(states).sort(anchorsFirst)) {
      if (signal.aborted) break;
      const [id, { enabled }] = entry;
      const start = this.#switch(entry, cancelling.signal).then((isDone) => {
        if (isDone || signal.aborted) return;
        console.warn(`[Scenes] Layer refused: ${id} → ${enabled ? 'on' : 'off'}`);
        refused.push(id);
      });
      starting.push(start);
      if (CONTEXT_ANCHOR_LAYERS.includes(id)) await Promise.race([start, timeout]);
    }
    await Promise.race([Promise.all(starting), timeout]);
    wait.destroy();
    if (refused.length > 0 && !signal.aborted) {
      reporter.setStatus(`Layers refused: ${refused.join(', ')}`);
      reporter.logRunEvent('shot_layers_refused', { layerIds: refused });
    }
    return [...refused];
  }

  /** Sets params only, and switches nothing. False when a layer refuses them. */
  applyParams(states: ShotLayers): boolean {
    const { dataManager } = this.#options;
    return this.#registered(states).every(
      ([id, { enabled, params }]) => !enabled || !params || dataManager.setLayerParams(id, params, ORIGIN),
    );
  }

  /** True when every layer that the scene owns went off. */
  async release(scene: SceneRecord, signal?: AbortSignal): Promise<boolean> {
    const { dataManager, reporter } = this.#options;
    let isReleased = true;
    for (const layerId of scene.releaseLayerIds) {
      const result = await dataManager.setEnabled(layerId, false, { ...ORIGIN, signal });
      if (signal?.aborted) return false;
      if (result !== false) continue;
      isReleased = false;
      console.warn(`[Scenes] Scene-owned layer refused release: ${layerId}`);
      reporter.logRunEvent('scene_layer_release_refused', { sceneId: scene.id, layerId });
    }
    return isReleased;
  }

  /** Tells the layers that draw in step with the camera that it is under way. */
  beginTravel(scene: SceneRecord, shot: SceneShot, durationSec: number): void {
    const travel = { id: ++this.#travelCount, durationSec, active: true, completed: false, cancelled: false };
    this.#travel = { travel, scene, shot };
    this.#tellCameraLed(scene, shot, 'evidencePathDuringCamera', { cameraTravel: travel });
  }

  settleTravel(): void {
    if (!this.#travel) return;
    const { travel, scene, shot } = this.#travel;
    this.#travel = null;
    const cameraTravel = { ...travel, active: false, completed: true };
    this.#tellCameraLed(scene, shot, 'deferEvidenceUntilCameraSettled', { cameraSettled: true, cameraTravel });
  }

  cancelTravel(): void {
    if (!this.#travel) return;
    const { travel, scene, shot } = this.#travel;
    this.#travel = null;
    const cameraTravel = { ...travel, active: false, cancelled: true };
    for (const id of this.#tellCameraLed(scene, shot, 'evidencePathDuringCamera', { cameraTravel })) {
      console.warn(`[Scenes] Could not cancel camera-led state for ${id}: it is switched off`);
      void this.#options.dataManager.setEnabled(id, false, ORIGIN);
    }
  }

  playMedia(scene: SceneRecord, shot: SceneShot, signal: AbortSignal): void {
    this.stopMedia();
    if (signal.aborted) return;
    this.#playingMedia = this.#enabledLayers(shot).map(({ layer }) => layer);
    for (const layer of this.#playingMedia)
      layer.setSceneMediaPlayback?.({ sceneId: scene.id, shotId: shot.id, signal });
  }

  stopMedia(): void {
    for (const layer of this.#playingMedia.splice(0)) layer.setSceneMediaPlayback?.();
  }

  /** Where a run's camera would be at this point. */
  cameraAt({ shot, camera, holdElapsedSec }: SceneSeekState): CameraPose {
    if (holdElapsedSec === 0) return camera;
    return this.#enabledLayers(shot).reduce(
      (pose, { layer }) => layer.getSceneHoldCamera?.(pose, holdElapsedSec) ?? pose,
      camera,
    );
  }

  /** For each layer that wants to hold the shot for its media, how to ask it again. */
  mediaHolds(shot: SceneShot): (() => SceneMediaHold | null | undefined)[] {
    return this.#enabledLayers(shot)
      .map(
        ({ layer, params }) =>
          () =>
            layer.getSceneShotMediaHold?.(params?.beatId as string | undefined),
      )
      .filter((ask) => ask());
  }

  async #switch([id, { enabled, params }]: [string, ShotLayerState], signal: AbortSignal): Promise<boolean> {
    const { dataManager } = this.#options;
    const options = { ...ORIGIN, signal };
    return params
      ? (await dataManager.restoreLayerState(id, { enabled, params }, options)).succeeded
      : (await dataManager.setEnabled(id, enabled, options)) !== false;
  }

  #enabledLayers(shot: SceneShot) {
    return this.#registered(shot.layers).flatMap(([id, { enabled, params }]) =>
      enabled ? { layer: this.lookup(id)!, params } : [],
    );
  }

  #registered(states: ShotLayers): [string, ShotLayerState][] {
    return Object.entries(states)
      .filter(([id]) => this.lookup(id))
      .map(([id, { enabled, params = {} }]) => {
        return [id, { enabled, params: replayableParams(params) }];
      });
  }

  /** Returns the ids of the layers that refused. */
  #tellCameraLed(
    scene: SceneRecord,
    shot: SceneShot,
    control: keyof SceneBeatControls,
    options: LayerStateOptions,
  ): string[] {
    const { dataManager, timeline } = this.#options;
    const refused: string[] = [];
    for (const [id, state] of this.#registered(timeline.layerStates(scene, shot, options))) {
      const isLed = state.enabled && controlsOf(state)[control] === true;
      if (isLed && !dataManager.setLayerParams(id, state.params!, ORIGIN)) refused.push(id);
    }
    return refused;
  }

  /** A mode that loses one of its layers would end by itself, and bring back the earlier layers amid the shot's. */
  async #exitContextModeFor(states: ShotLayers): Promise<void> {
    const { shell, reporter } = this.#options;
    const state = shell.getContextModeState();
    const mode = state.entering ?? state.mode;
    const losesLayer = mode === 'flights' && CONTEXT_MODE_LAYERS.flights.some((id) => states[id]?.enabled === false);
    if (mode !== ISOLATING_CONTEXT_MODE && !losesLayer) return;
    const { ok, error = null } = await shell
      .setContextMode('off')
      .catch((cause) => ({ ok: false, error: messageOf(cause) }));
    if (ok) return reporter.logRunEvent('context_mode_exited', { mode });
    console.warn(`[Scenes] Could not exit ${mode}:`, error ?? 'unknown reason');
    reporter.setStatus(`Could not exit ${mode} — scene layers may be refused`);
    reporter.logRunEvent('context_mode_exit_failed', { mode, error });
  }
}

/** What a shot may keep of a layer's params, and give back to it. */
export function replayableParams(params: LayerParams | null): LayerParams | undefined {
  const kept = Object.entries(params ?? {}).filter(([key]) => !IGNORED_PARAMS.includes(key));
  return kept.length > 0 ? Object.fromEntries(kept) : undefined;
}

/** An anchor layer changes other layers as it comes and goes; the shot's own word on those must be the last. */
function anchorsFirst([a]: [string, ShotLayerState], [b]: [string, ShotLayerState]): number {
  return Number(CONTEXT_ANCHOR_LAYERS.includes(b)) - Number(CONTEXT_ANCHOR_LAYERS.includes(a));
}
