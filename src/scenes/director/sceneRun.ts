import { messageOf } from '../../../contract/messageOf.ts';
import type { SceneRefusal } from '../../data/sceneHooks.ts';
import { clamp } from '../../lib/clamp.ts';
import { sum } from '../../lib/sum.ts';
import { setFilmPlaying } from '../../overlay/camera/takeCamera.ts';
import {
  buildPlaybackQueue,
  type PlaylistAdapter,
  type PlaylistEntry,
  runShotPlaylist,
  type StepContext,
} from './playlist.ts';
import { WAIT_SLICE_MS } from './sceneClock.ts';
import type { ScenePlayback } from './scenePlayback.ts';
import { shotName } from './sceneReporter.ts';
import { refusal } from './shotLoader.ts';

const MAX_MEDIA_WAIT_MS = 20_000;

export interface RunOptions {
  /** Only this scene, not all scenes from it on. */
  single?: boolean;
  afterShotId?: string | null;
  /** Hides the panels while it plays, and switches the scene's own layers off at its end. */
  preview?: boolean;
}

/** Plays shots one after the other. Resolves without a value when the run has ended, however it did. */
export async function runScene(
  playback: ScenePlayback,
  sceneId: string | null,
  { single = false, afterShotId = null, preview = true }: RunOptions,
): Promise<SceneRefusal | undefined> {
  const { store, reporter } = playback.parts;
  if (playback.destroyed) return refusal('destroyed');
  playback.seekGeneration += 1;
  if (playback.running) return refusal('already-running');
  let queue = buildPlaybackQueue(store.project.scenes, sceneId ?? store.selectedSceneId, { single });
  if (afterShotId !== null) {
    const index = queue.findIndex(({ scene, shot }) => scene.id === sceneId && shot.id === afterShotId);
    if (index < 0) return refusal('shot-not-found');
    queue = queue.slice(index + 1);
    if (queue.length === 0) return refusal('scene-complete');
  }
  if (queue.length === 0) {
    reporter.setStatus('No shots to run');
    return refusal('no-shots');
  }
  if (!playback.camera.claim()) return refusal('camera-unavailable');

  const run = new AbortController();
  try {
    beginRun(playback, run, queue, preview);
    await runShotPlaylist(queue, {
      signal: run.signal,
      adapter: createSceneRunAdapter(playback, preview),
      previousScene: store.find(playback.loadedSceneId).scene,
      releaseOnFinish: preview,
    });
  } catch (error) {
    const message = messageOf(error);
    reporter.setStatus(`Error: ${message || 'run failed'}`);
    reporter.logRunEvent('scene_run_error', { message: message || 'unknown error' });
  } finally {
    finishRun(playback, run);
  }
}

function beginRun(
  playback: ScenePlayback,
  run: AbortController,
  queue: readonly PlaylistEntry[],
  preview: boolean,
): void {
  const { reporter, shell, store } = playback.parts;
  const estimatedDurationSec = sum(queue.map(({ shot }) => playback.timeline.runtimeSec(shot)));
  playback.clearShot();
  playback.camera.usesAuthoredCamera = queue.some(({ shot }) => shot.move);
  playback.run = run;
  setFilmPlaying(true);
  reporter.activeRun = {
    recipeId: `project-${store.project.version}`,
    title: 'Editable Scene Run',
    startedAt: new Date().toISOString(),
    estimatedDurationSec,
    scenesRun: queue.length,
    events: [],
  };
  if (preview) {
    reporter.set('playbackActive', true);
    shell.setRecordingMode(true, { hidePanels: true, hudMode: 'full', safeFrame: '16:9' });
    // A stop gives the page back at once, whatever the shot still waits for.
    run.signal.addEventListener('abort', () => {
      shell.setRecordingMode(false);
      reporter.set('playbackActive', false);
    });
  }
  reporter.publish({ type: 'buttons-changed', running: true });
  playback.clock.startRunProgress(estimatedDurationSec);
  reporter.logRunEvent('scene_run_start', { count: queue.length });
  reporter.set('keyboardEnabled', true);
}

function finishRun(playback: ScenePlayback, run: AbortController): void {
  const { clock, layers, parts } = playback;
  const { reporter, store } = parts;
  const wasCancelled = run.signal.aborted;
  layers.stopMedia();
  clock.finish();
  reporter.set('keyboardEnabled', false);
  // The packs of the last shot were loaded under this signal, and go with it.
  run.abort();
  playback.cancelTravel();
  reporter.set('runtime', '');
  reporter.lastRunJson = JSON.stringify(
    { ...reporter.activeRun, endedAt: new Date().toISOString(), wasCancelled },
    null,
    2,
  );
  reporter.activeRun = null;
  playback.run = null;
  setFilmPlaying(false);
  reporter.publish({ type: 'buttons-changed', running: false });

  const last = clock.snapshot;
  const { scene, shot } = store.find(last?.sceneId ?? null, last?.shotId);
  if (last && scene && shot)
    clock.publish(scene, shot, last.sceneElapsedSec, { running: false, seeking: last.seeking });
}

function createSceneRunAdapter(playback: ScenePlayback, preview: boolean): PlaylistAdapter {
  const { clock, layers, timeline } = playback;
  const { reporter } = playback.parts;
  return {
    releaseScene: (scene, signal) => playback.releaseScene(scene, signal),
    selectShot({ scene, shot, index, total }) {
      const text = `Running ${index + 1}/${total}: ${shotName(scene, shot)}`;
      playback.select(scene, shot);
      reporter.setStatus(text);
      if (preview) reporter.set('runtime', text);
      reporter.logRunEvent('shot_start', { sceneId: scene.id, shotId: shot.id, title: shot.title, index });
    },
    applyVisual: ({ shot, signal }) => playback.applyVisual(shot, signal),
    async applyLayers({ scene, shot, signal }) {
      layers.playMedia(scene, shot, signal);
      playback.loadedSceneId = scene.id;
      const refused = await layers.apply(timeline.layerStates(scene, shot), signal);
      if (signal.aborted) return;
      // The shot goes on without its data packs, and without those of the shot before.
      if (refused.length > 0) return playback.parts.dataPacks.clear();
      playback.appliedShot = shot;
      if (!(await playback.applyDataPacks(scene, shot, signal)) && !signal.aborted)
        throw new Error('Data packs unavailable');
    },
    travel({ scene, shot, signal }) {
      clock.startScene(scene, shot, signal);
      return playback.travel(scene, shot, shot.durationSec, signal);
    },
    settle: () => layers.settleTravel(),
    hold: (step) => holdShot(playback, step),
    completeShot({ scene, shot, index }) {
      clock.stopSceneTimer();
      clock.publish(scene, shot, timeline.timingForShot(scene, shot).endElapsedSec, { running: true });
      reporter.logRunEvent('shot_end', { sceneId: scene.id, shotId: shot.id, index });
    },
    complete() {
      clock.finish();
      reporter.set('progress', 1);
      reporter.setStatus('Scene run complete');
      reporter.logRunEvent('scene_run_complete', {});
    },
  };
}

/** Where a layer plays media, they decide how long the shot holds. */
async function holdShot(playback: ScenePlayback, { shot, signal }: StepContext): Promise<void> {
  const { clock, layers, timeline } = playback;
  const holds = layers
    .mediaHolds(shot)
    .map((ask) => ({ ask, maxWaitMs: clamp(ask()?.maxWaitMs || 0, 0, MAX_MEDIA_WAIT_MS) }));
  if (holds.length === 0) return clock.wait(timeline.effectiveHoldSec(shot) * 1000, signal);
  const startedAt = Date.now();
  while (!signal.aborted) {
    const pending = holds.filter(({ ask }) => ask()?.pending);
    if (pending.length === 0) return;
    if (pending.some(({ maxWaitMs }) => Date.now() - startedAt >= maxWaitMs)) {
      playback.stop('Scene media timed out');
      throw new Error('Scene media did not finish within its bounded playback window');
    }
    await clock.wait(WAIT_SLICE_MS, signal);
  }
}
