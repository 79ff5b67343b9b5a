import type { SceneRecord, SceneShot } from '../document/sceneProject.ts';

const PLAYLIST_STEPS = [
  'selectShot',
  'applyVisual',
  'applyLayers',
  'travel',
  'settle',
  'hold',
  'completeShot',
] as const;

export interface PlaylistEntry {
  readonly scene: SceneRecord;
  readonly shot: SceneShot;
}

export interface StepContext extends PlaylistEntry {
  readonly index: number;
  readonly total: number;
  readonly signal: AbortSignal;
}

export interface PlaylistAdapter extends Record<(typeof PLAYLIST_STEPS)[number], (step: StepContext) => unknown> {
  /** Without a signal it can't be cancelled. */
  releaseScene(scene: SceneRecord, signal?: AbortSignal): Promise<boolean>;
  complete(): void;
}

/** The shots of one scene, or of all scenes from this one on and round to the one before it. */
export function buildPlaybackQueue(
  scenes: readonly SceneRecord[],
  sceneId: string | null,
  { single = false } = {},
): PlaylistEntry[] {
  const start = Math.max(
    0,
    scenes.findIndex(({ id }) => id === sceneId),
  );
  const ordered = single ? scenes.slice(start, start + 1) : [...scenes.slice(start), ...scenes.slice(0, start)];
  return ordered.flatMap((scene) => scene.shots.map((shot) => ({ scene, shot })));
}

/** Rejects with what the first failing step throws. */
export async function runShotPlaylist(
  queue: readonly PlaylistEntry[],
  {
    signal,
    adapter,
    previousScene,
    releaseOnFinish = true,
  }: { signal: AbortSignal; adapter: PlaylistAdapter; previousScene?: SceneRecord; releaseOnFinish?: boolean },
): Promise<{ status: 'completed' | 'cancelled'; completedShots: number }> {
  if (previousScene && previousScene.id !== queue[0]?.scene.id) {
    const hasLeft = await adapter.releaseScene(previousScene, signal);
    if (!hasLeft && !signal.aborted) throw new Error(`Could not leave scene: ${previousScene.title}`);
  }
  let current: SceneRecord | undefined;
  let completedShots = 0;
  try {
    for (const [index, entry] of queue.entries()) {
      if (signal.aborted) break;
      if (current && current !== entry.scene) await adapter.releaseScene(current);
      current = entry.scene;
      for (const step of PLAYLIST_STEPS) {
        if (!signal.aborted) await adapter[step]({ ...entry, index, total: queue.length, signal });
      }
      if (!signal.aborted) completedShots += 1;
    }
    if (!signal.aborted) adapter.complete();
    return { status: signal.aborted ? 'cancelled' : 'completed', completedShots };
  } finally {
    if (releaseOnFinish && current) await adapter.releaseScene(current);
  }
}
