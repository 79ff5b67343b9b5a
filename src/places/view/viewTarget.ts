import { Cartographic } from '@cesium/engine';
import { messageOf } from '../../../contract/messageOf.ts';
import { afterFirstView } from '../../app/viewer/firstView.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { latLonOf } from '../../engine/inDegrees.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { scheduleIdle } from '../../lib/scheduleIdle.ts';
import { pickScreenCenter } from './screenPicks.ts';

const REUSE_MS = 2_500;
const PREWARM_DELAY_MS = 120;

const VIEW_TARGET_CACHE = new WeakMap<
  GlobeViewer,
  { signature: string; target: Cartographic | null; cachedAt: number }
>();

/** The point under the centre of the screen. A depth pick is costly, so it is kept while the camera stands. */
export function getViewTarget(viewer: GlobeViewer): Cartographic | null {
  const { positionCartographic: place, heading, pitch } = viewer.camera;
  const { lat, lon } = latLonOf(place);
  const signature = [
    lat.toFixed(5),
    lon.toFixed(5),
    Math.round(place.height / 2),
    heading.toFixed(3),
    pitch.toFixed(3),
  ].join(':');
  const cached = VIEW_TARGET_CACHE.get(viewer);
  if (cached?.signature === signature && performance.now() - cached.cachedAt < REUSE_MS) return cached.target;
  const position = pickScreenCenter(viewer);
  const target = position && Cartographic.fromCartesian(position);
  VIEW_TARGET_CACHE.set(viewer, { signature, target, cachedAt: performance.now() });
  return target;
}

/**
 * Picks the target in idle time after each camera move, so that a question finds it ready. Not before the first map
 * stands, which it would delay. Returns the removal.
 */
export function installViewTargetPrewarm(viewer: GlobeViewer): () => void {
  const lifetime = new Lifetime();
  let timer: number | null = null;
  let hasFailed = false;
  const prewarm = () => {
    if (lifetime.destroyed) return;
    try {
      getViewTarget(viewer);
    } catch (error) {
      if (!hasFailed) console.debug('[Voice] view-target prewarm skipped:', messageOf(error));
      hasFailed = true;
    }
  };
  const prewarmSoon = () => {
    lifetime.cancelTimeout(timer);
    timer = lifetime.timeout(() => scheduleIdle(prewarm, 500), PREWARM_DELAY_MS);
  };
  lifetime.add(
    afterFirstView(viewer, () => lifetime.add(listenToScene(viewer.camera.moveEnd, 'View target', prewarmSoon))),
  );
  return () => lifetime.destroy();
}
