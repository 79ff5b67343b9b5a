import { Cartesian3 } from '@cesium/engine';
import { bench, describe } from 'vitest';
import { createGlobeViewer } from '../../app/viewer/createViewer.ts';
import { getWorldOverlayDiagnostics, initWorldOverlay, setOverlayEntries } from './worldOverlay.ts';

const COUNT = 5000;

document.body.innerHTML = `
  <style>body { margin: 0 } #globe { width: 1440px; height: 900px }</style>
  <main id="globe"></main><div id="credits"></div>`;
const viewer = createGlobeViewer({
  container: document.getElementById('globe')!,
  creditContainer: document.getElementById('credits')!,
});
// Only the overlay's part of a frame counts.
viewer.useDefaultRenderLoop = false;
viewer.camera.setView({ destination: Cartesian3.fromDegrees(0, 0, 6_000_000) });
initWorldOverlay(viewer);
setOverlayEntries(
  'crowd',
  Array.from({ length: COUNT }, (_, index) => ({
    id: String(index),
    position: Cartesian3.fromRadians(2.39996 * index, Math.asin((2 * index + 1) / COUNT - 1)),
    title: `M ${index % 10}`,
    edgeFade: 'none' as const,
  })),
  { collisionCapacity: 300, cohortLimit: 900 },
);

const drawFrame = () => viewer.scene.postRender.raiseEvent(viewer.scene, viewer.clock.currentTime);
const context = (document.getElementById('world-overlay-canvas') as HTMLCanvasElement).getContext('2d')!;
drawFrame();
await new Promise((resolve) => setTimeout(resolve, 300));
const calls = recordFrame();
const { paintedCount } = getWorldOverlayDiagnostics();

describe(`an overlay frame, ${paintedCount} visible of 5,000 entries`, () => {
  bench('floor: the same canvas calls with nothing around them', () => {
    for (const call of calls) call();
  });

  bench('with a still camera', drawFrame);

  bench('while the globe turns', () => {
    viewer.camera.rotateRight(0.0001);
    drawFrame();
  });
});

/** Draws one frame, and returns everything that it asked of the canvas. */
function recordFrame(): (() => void)[] {
  const recorded: (() => void)[] = [];
  const prototype = CanvasRenderingContext2D.prototype as unknown as Record<string, (...args: unknown[]) => unknown>;
  for (const [name, { value: method, set }] of Object.entries(Object.getOwnPropertyDescriptors(prototype))) {
    if (set) {
      Object.defineProperty(context, name, {
        configurable: true,
        get: () => Reflect.get(prototype, name, context),
        set: (value: unknown) => {
          recorded.push(() => Reflect.set(context, name, value));
          set.call(context, value);
        },
      });
    } else if (typeof method === 'function') {
      Object.defineProperty(context, name, {
        configurable: true,
        value: (...args: unknown[]) => {
          recorded.push(() => method.apply(context, args));
          return method.apply(context, args);
        },
      });
    }
  }
  drawFrame();
  for (const name of Object.getOwnPropertyNames(context)) Reflect.deleteProperty(context, name);
  return recorded;
}
