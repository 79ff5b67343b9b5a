import { Cartesian3, Matrix4 } from '@cesium/engine';
import { leadFrames } from '../../engine/frames.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { isReal, listSceneParts, removeUnplaceable, type ScenePart } from '../../engine/sceneParts.ts';

const FIRST_PAUSE_MS = 500;
const MAX_PAUSE_MS = 10_000;

/**
 * Keeps the globe drawing whatever is put on it. A frame that fails is drawn again; when that fails too, what spoils
 * it is found, taken out, and named on the console.
 */
export function installRenderRecovery(viewer: GlobeViewer): void {
  const lastView = { position: new Cartesian3(), direction: new Cartesian3(), up: new Cartesian3() };
  /** What was taken off the globe because it stopped the drawing. */
  const removed = new Set<string>();
  let inARow = 0;
  let pauseMs = FIRST_PAUSE_MS;
  let nextSearchAt = 0;
  let nextFrameAt = 0;
  let reported = false;

  leadFrames(viewer, (draw) => {
    const now = performance.now();
    // A lost context fails every call until the page returns.
    if (now < nextFrameAt || contextIsLost(viewer)) return;
    try {
      draw();
      inARow = 0;
      pauseMs = FIRST_PAUSE_MS;
      rememberView();
    } catch (error) {
      // A frame may end the viewer itself.
      if (viewer.isDestroyed() || contextIsLost(viewer)) return;
      inARow += 1;
      if (inARow > 1 && now < nextSearchAt) nextFrameAt = nextSearchAt;
      else if (inARow > 1) recover(error, draw);
      viewer.scene.requestRender();
    }
  });

  function recover(error: unknown, draw: () => void): void {
    const startedAt = performance.now();
    const draws = () => {
      try {
        viewer.scene.requestRender();
        draw();
        return true;
      } catch {
        return false;
      }
    };
    const found = [...removeUnplaceable(viewer), ...(restoreView() ? ['the camera from a place that is none'] : [])];
    let recovered = draws();
    if (!recovered) {
      const part = findSpoiler(listSceneParts(viewer), draws);
      part?.silence();
      recovered = part !== undefined;
      if (part) found.push(part.name);
    }
    const endedAt = performance.now();
    if (recovered) {
      const news = found.filter((name) => !removed.has(name));
      for (const name of news) removed.add(name);
      if (news.length > 0) {
        console.error(`[Scene] Drawing failed and goes on. Taken off the globe: ${news.join(', ')}.`, error);
      }
      inARow = 0;
      // Whoever puts the same thing back each frame must not keep the search running.
      nextSearchAt = endedAt + 4 * (endedAt - startedAt);
    } else {
      if (!reported) console.error('[Scene] The globe cannot be drawn, and nothing on it explains why.', error);
      reported = true;
      nextFrameAt = nextSearchAt = endedAt + pauseMs;
      pauseMs = Math.min(MAX_PAUSE_MS, pauseMs * 2);
    }
  }

  function rememberView(): void {
    const { positionWC, directionWC, upWC } = viewer.camera;
    if (!isReal(positionWC) || !isReal(directionWC)) return;
    Cartesian3.clone(positionWC, lastView.position);
    Cartesian3.clone(directionWC, lastView.direction);
    Cartesian3.clone(upWC, lastView.up);
  }

  function restoreView(): boolean {
    const { camera } = viewer;
    if ([camera.position, camera.direction, camera.up, camera.right].every(isReal) && isReal(camera.positionWC)) {
      return false;
    }
    camera.cancelFlight();
    Matrix4.clone(Matrix4.IDENTITY, camera.transform);
    Cartesian3.clone(lastView.position, camera.position);
    Cartesian3.clone(lastView.direction, camera.direction);
    Cartesian3.clone(lastView.up, camera.up);
    Cartesian3.cross(lastView.direction, lastView.up, camera.right);
    return true;
  }
}

/**
 * Silences ever more parts, halving the rest each time, until it stands between "draws" and "draws not". With several
 * spoilers that is the last of them; the next frame finds the next.
 */
function findSpoiler(parts: readonly ScenePart[], draws: () => boolean): ScenePart | undefined {
  const drawsWithout = (count: number) => {
    const restore = parts.slice(0, count).map((part) => part.silence());
    try {
      return draws();
    } finally {
      for (const back of restore.reverse()) back();
    }
  };
  if (!drawsWithout(parts.length)) return undefined;
  let tooFew = 0;
  let enough = parts.length;
  while (enough - tooFew > 1) {
    const middle = (tooFew + enough) >> 1;
    if (drawsWithout(middle)) enough = middle;
    else tooFew = middle;
  }
  return parts[enough - 1];
}

function contextIsLost({ canvas }: GlobeViewer): boolean {
  const context = canvas.getContext('webgl2') ?? canvas.getContext('webgl');
  return context?.isContextLost() ?? true;
}
