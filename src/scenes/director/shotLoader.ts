import { messageOf } from '../../../contract/messageOf.ts';
import type { SceneRefusal, SceneStartResult } from '../../data/sceneHooks.ts';
import type { CameraPose } from '../../engine/cameraPose.ts';
import type { SceneAction, SceneRecord, SceneShot } from '../document/sceneProject.ts';
import { resolveShotCamera } from './cameraMove.ts';
import { buildPlaybackQueue } from './playlist.ts';
import type { ScenePlayback } from './scenePlayback.ts';
import { shotName } from './sceneReporter.ts';
import type { SceneSeekState } from './sceneTimeline.ts';

const LOAD_FLIGHT_SEC = 2.2;
const MAX_TRANSITIONS = 64;

export interface LoadOptions {
  flyDuration?: number;
  /** The camera jumps here before it flies. */
  fromCamera?: CameraPose;
  /** Shows this point of the shot at once, without a flight. */
  sceneSeek?: SceneSeekState;
  playMedia?: boolean;
}

/** No value: something newer came first, or the scene before could not be left. */
export type LoadResult = SceneStartResult | undefined;

export function refusal(reason: SceneRefusal['reason']): SceneRefusal {
  return { started: false, reason };
}

/** Puts the globe into the state of one shot, outside a run. */
export class ShotLoader {
  readonly #playback: ScenePlayback;
  #transitions = 0;

  constructor(playback: ScenePlayback) {
    this.#playback = playback;
  }

  /** Resolves when the camera has arrived; the hold goes on after that. */
  loadShot(sceneId: string, shotId: string, options: LoadOptions = {}): Promise<LoadResult> {
    this.#playback.seekGeneration += 1;
    this.#transitions = 0;
    return this.#playback.track(this.#load(sceneId, shotId, options));
  }

  /** Shows the flight again, from the view of the shot before. */
  async replayShot(sceneId: string, shotId: string): Promise<SceneStartResult> {
    const { scene, shot } = this.#playback.parts.store.find(sceneId, shotId);
    const before = shot && !shot.move && scene!.shots.at(scene!.shots.indexOf(shot) - 1);
    const fromCamera = before ? resolveShotCamera(scene!, before.camera) : undefined;
    return (
      (await this.loadShot(sceneId, shotId, { playMedia: true, flyDuration: shot?.durationSec, fromCamera })) ??
      refusal('cancelled')
    );
  }

  async loadAdjacentShot(sceneId: string, shotId: string, direction: number): Promise<boolean> {
    const shots = this.#playback.parts.store.find(sceneId).scene?.shots ?? [];
    const neighbour = shots[shots.findIndex(({ id }) => id === shotId) + (direction < 0 ? -1 : 1)];
    return Boolean(neighbour && (await this.loadShot(sceneId, neighbour.id))?.started);
  }

  async loadNextShot(): Promise<void> {
    const { project, selectedSceneId, selectedShotId } = this.#playback.parts.store;
    const queue = buildPlaybackQueue(project.scenes, selectedSceneId);
    const next = queue[(queue.findIndex(({ shot }) => shot.id === selectedShotId) + 1) % queue.length];
    if (next) await this.loadShot(next.scene.id, next.shot.id);
  }

  async seekScene(sceneId: string, progress: number): Promise<boolean> {
    const playback = this.#playback;
    if (playback.destroyed) return false;
    playback.stop('Seeking scene clock');
    const generation = playback.seekGeneration;
    const isNewest = () => playback.seekGeneration === generation;
    if (playback.running) await playback.settled();
    const { scene } = playback.parts.store.find(sceneId);
    const sceneSeek = scene && isNewest() && playback.timeline.seekState(scene, progress);
    if (!sceneSeek) return false;
    if (this.#seekLoadedShot(scene, sceneSeek)) return true;
    const result = await playback.track(this.#load(sceneId, sceneSeek.shot.id, { sceneSeek }));
    return Boolean(result?.started) && isNewest();
  }

  async executeInteraction(action: SceneAction, signal: AbortSignal): Promise<boolean> {
    const { camera, clock, timeline, running, destroyed, parts } = this.#playback;
    const scene = parts.store.selectedScene;
    if (signal.aborted || running || destroyed || !scene) return false;
    if (action.type === 'layer') {
      const switching = parts.dataManager.setEnabled(action.layerId, action.enabled, { signal, origin: 'scene' });
      return Boolean(await this.#playback.track(switching));
    }
    if (action.type === 'focus') {
      if (!camera.claim()) return false;
      this.#playback.cancelTravel();
      clock.stopShot();
      camera.setView(resolveShotCamera(scene, { anchorId: action.anchorId, pitch: -90 }));
      return true;
    }
    const target = action.type === 'shot' && parts.store.find(scene.id, action.shotId).shot;
    if (!target) return false;
    if (++this.#transitions <= MAX_TRANSITIONS)
      return this.seekScene(scene.id, timeline.timingForShot(scene, target).startProgress);
    parts.reporter.setStatus('Scene transition limit reached — load a shot to reset');
    return false;
  }

  async #load(sceneId: string, shotId: string, options: LoadOptions): Promise<LoadResult> {
    const playback = this.#playback;
    if (playback.destroyed) return refusal('destroyed');
    if (playback.running) return refusal('already-running');
    const { scene, shot } = playback.parts.store.find(sceneId, shotId);
    if (!scene || !shot) return refusal('shot-not-found');
    if (!playback.camera.claim()) return refusal('camera-unavailable');

    const signal = playback.beginLoad();
    if (options.fromCamera) playback.camera.setView(options.fromCamera);
    playback.camera.usesAuthoredCamera = Boolean(shot.move);
    playback.parts.reporter.set('progress', 0);
    let result: LoadResult;
    try {
      result = await this.#show(scene, shot, signal, options);
      return result;
    } finally {
      if (!result?.started && !signal.aborted) playback.clearShot();
    }
  }

  async #show(
    scene: SceneRecord,
    shot: SceneShot,
    signal: AbortSignal,
    { flyDuration, sceneSeek, playMedia }: LoadOptions,
  ): Promise<LoadResult> {
    const playback = this.#playback;
    const { store, reporter } = playback.parts;
    const previous = store.find(playback.loadedSceneId).scene;
    const hasLeft = !previous || previous === scene || (await playback.releaseScene(previous, signal));
    if (signal.aborted) return;
    if (!hasLeft) return void reporter.setStatus(`Could not leave scene: ${previous.title}`);

    playback.select(scene, shot);
    await playback.applyVisual(shot, signal);
    if (signal.aborted) return;
    if (playMedia && !sceneSeek) playback.layers.playMedia(scene, shot, signal);
    // Set before the layers are: a load that is cancelled half-way has switched some of them on.
    playback.loadedSceneId = scene.id;
    const refused = await playback.layers.apply(this.#layerStates(scene, shot, sceneSeek), signal);
    if (signal.aborted) return;
    if (refused.length > 0) return refusal('layers-refused');
    playback.appliedShot = shot;
    const hasPacks = await playback.applyDataPacks(scene, shot, signal);
    if (signal.aborted) return;
    if (!hasPacks) return refusal('data-packs-unavailable');

    if (sceneSeek) this.#showSeek(scene, sceneSeek);
    else await this.#flyAndHold(scene, shot, flyDuration ?? (shot.move ? shot.durationSec : LOAD_FLIGHT_SEC), signal);
    if (signal.aborted) return;
    // The move is over: whoever looks around now keeps the shot's packs and actions.
    playback.camera.usesAuthoredCamera = false;
    try {
      playback.parts.interactions.activate(shot, playback.parts.dataPacks.getTargets());
    } catch (error) {
      reporter.setStatus(messageOf(error));
    }
    return { started: true, shotId: shot.id };
  }

  async #flyAndHold(scene: SceneRecord, shot: SceneShot, flightSec: number, signal: AbortSignal): Promise<void> {
    const { clock, timeline, layers, parts } = this.#playback;
    const holdSec = timeline.effectiveHoldSec(shot);
    const { startProgress, endProgress, durationProgress, startElapsedSec, endElapsedSec } = timeline.timingForShot(
      scene,
      shot,
    );
    const arrival = startProgress + (durationProgress * flightSec) / (flightSec + holdSec);
    const arrivalSec = startElapsedSec + flightSec;
    const span = (sceneElapsedFrom: number, sceneElapsedTo: number) => ({
      scene,
      shot,
      sceneElapsedFrom,
      sceneElapsedTo,
    });

    clock.startShotProgress(signal, flightSec, startProgress, arrival, span(startElapsedSec, arrivalSec));
    await this.#playback.travel(scene, shot, flightSec, signal);
    if (!signal.aborted) layers.settleTravel();
    if (signal.aborted) return;
    clock.startShotProgress(signal, holdSec, arrival, endProgress, span(arrivalSec, endElapsedSec));
    parts.reporter.setStatus(`Loaded: ${shotName(scene, shot)}`);
    parts.reporter.publishShot('shot-loaded', scene, shot);
  }

  /** Within the shot on screen only the time changes, so that no layer is switched. */
  #seekLoadedShot(scene: SceneRecord, seek: SceneSeekState): boolean {
    const { appliedShot, camera, layers, parts } = this.#playback;
    const { shot } = seek;
    const isOnScreen = appliedShot === shot && parts.store.selectedShot === shot;
    if (!isOnScreen || shot.dataPackIds?.length || shot.interactions?.length || !camera.claim()) return false;
    if (!layers.applyParams(this.#layerStates(scene, shot, seek))) return false;
    this.#showSeek(scene, seek);
    return true;
  }

  #showSeek(scene: SceneRecord, seek: SceneSeekState): void {
    const { camera, clock, layers, parts } = this.#playback;
    camera.setView(layers.cameraAt(seek));
    parts.reporter.set('progress', seek.sceneProgress);
    clock.publish(scene, seek.shot, seek.sceneElapsedSec, { running: false, seeking: true });
    parts.reporter.setStatus(`Seeked: ${shotName(scene, seek.shot)}`);
  }

  #layerStates(scene: SceneRecord, shot: SceneShot, sceneSeek: SceneSeekState | undefined) {
    return this.#playback.timeline.layerStates(scene, shot, {
      cameraSettled: sceneSeek?.cameraProgress === 1,
      sceneSeek,
    });
  }
}
