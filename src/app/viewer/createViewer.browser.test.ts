import {
  Cartesian3,
  Color,
  ImageryLayer,
  PointPrimitiveCollection,
  PostProcessStage,
  type Scene,
} from '@cesium/engine';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { SafeStorage } from '../../lib/storage.ts';
import { createBuiltInImagery } from '../mapStacks/imageryProviders.ts';
import { installContextRecovery } from './contextRecovery.ts';
import { createGlobeViewer } from './createViewer.ts';

const complaints: string[] = [];
let viewer: GlobeViewer;

beforeAll(() => {
  document.body.innerHTML = `
    <div id="globe-container" style="width: 300px; height: 200px"></div>
    <div id="globe-credits"></div>`;
  vi.spyOn(console, 'error').mockImplementation((text) => {
    if (String(text).startsWith('[Scene]')) complaints.push(text);
  });
  viewer = createViewer();
});

beforeEach(() => {
  complaints.length = 0;
});

afterAll(() => {
  viewer.destroy();
  vi.restoreAllMocks();
});

function createViewer(): GlobeViewer {
  return createGlobeViewer({
    container: document.querySelector<HTMLElement>('#globe-container')!,
    creditContainer: document.querySelector<HTMLElement>('#globe-credits')!,
  });
}

/** Waits until a frame has been drawn to its end. */
function drawnFrame({ postRender }: Scene = viewer.scene): Promise<void> {
  return new Promise((resolve) => {
    const remove = postRender.addEventListener(() => {
      remove();
      resolve();
    });
  });
}

const nowhere = new Cartesian3(Number.NaN, Number.NaN, Number.NaN);
// In view: what the camera cannot see spoils nothing.
const somewhere = Cartesian3.fromDegrees(-95, 35, 1000);

test.each<[string, RegExp, () => void]>([
  [
    'a point at no place',
    /: PointPrimitiveCollection item "lost"\./,
    () => {
      const points = viewer.scene.primitives.add(new PointPrimitiveCollection());
      points.add({ position: nowhere, id: 'lost' });
      points.add({ position: somewhere, id: 'kept' });
    },
  ],
  ['an entity at no place', /: entity lost\./, () => viewer.entities.add({ id: 'lost', position: nowhere, point: {} })],
  [
    'a line with a corner at no place',
    /: entity spoilt-line\./,
    () =>
      viewer.entities.add({
        id: 'spoilt-line',
        polyline: { positions: [nowhere, somewhere], width: 2, material: Color.RED },
      }),
  ],
  [
    'a primitive that throws',
    /primitive \d/,
    () =>
      viewer.scene.primitives.add({
        update() {
          throw new Error('broken');
        },
        isDestroyed: () => false,
        destroy() {},
      }),
  ],
  [
    'a listener that throws',
    /scene listener spoil/,
    () =>
      viewer.scene.preRender.addEventListener(function spoil() {
        throw new Error('broken');
      }),
  ],
  [
    'a post-process stage that does not compile',
    /post-process stage broken/,
    () => viewer.scene.postProcessStages.add(new PostProcessStage({ name: 'broken', fragmentShader: 'nonsense' })),
  ],
  [
    'a camera at no place',
    /camera/,
    () => {
      viewer.camera.position = Cartesian3.clone(nowhere);
    },
  ],
])('goes on drawing with %s', async (_, reason, spoil) => {
  await drawnFrame();
  spoil();
  await vi.waitFor(() => expect(complaints.join('\n')).toMatch(reason));
  await drawnFrame();
  await drawnFrame();
  expect(complaints).toHaveLength(1);
  expect(viewer.camera.positionCartographic.height).toBeGreaterThan(1e6);
});

test('brings the page back when the device takes the graphics away, but not for ever', async () => {
  const other = createViewer();
  const reload = vi.fn();
  const kept = new Map<string, string>();
  const storage: SafeStorage = {
    read: (key) => kept.get(key) ?? null,
    write: (key, value) => kept.set(key, value) !== undefined,
    remove: (key) => kept.delete(key),
  };
  const loss = other.canvas.getContext('webgl2')!.getExtension('WEBGL_lose_context')!;
  const loseAndRestore = async () => {
    const remove = installContextRecovery(other, { reload, storage });
    loss.loseContext();
    const message = await vi.waitFor(() => other.container.querySelector('[role=alert]') ?? expect.fail());
    const text = message.textContent;
    loss.restoreContext();
    await new Promise((resolve) => other.canvas.addEventListener('webglcontextrestored', resolve, { once: true }));
    remove();
    return text;
  };

  for (const reloads of [1, 2, 3]) {
    expect(await loseAndRestore()).toContain('Bringing the globe back');
    expect(reload).toHaveBeenCalledTimes(reloads);
  }
  expect(await loseAndRestore()).toContain('keep failing');
  expect(reload).toHaveBeenCalledTimes(3);
  other.destroy();
});

test('leaves nothing running, also when destroyed during flights and loads', async () => {
  const sheets = document.head.querySelectorAll('style').length;
  const contexts: WebGL2RenderingContext[] = [];
  const cancelled = vi.fn();
  for (let i = 0; i < 20; i++) {
    const other = createViewer();
    contexts.push(other.canvas.getContext('webgl2')!);
    other.scene.globe.show = true;
    other.imageryLayers.add(ImageryLayer.fromProviderAsync(createBuiltInImagery(), {}));
    other.camera.flyTo({ destination: somewhere, duration: 5, cancel: cancelled });
    other.entities.add({ position: somewhere, ellipse: { semiMajorAxis: 1e5, semiMinorAxis: 1e5, height: 100 } });
    if (i % 5 === 0) await drawnFrame(other.scene);
    other.destroy();
  }
  expect(cancelled).toHaveBeenCalledTimes(20);
  expect(contexts.every((context) => context.isContextLost())).toBe(true);
  expect(document.head.querySelectorAll('style')).toHaveLength(sheets);
  expect(document.querySelectorAll('canvas')).toHaveLength(1);
});

test('says what to do when the browser draws no 3D graphics, and leaves nothing behind', () => {
  const container = document.createElement('div');
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(null);
  expect(() => createGlobeViewer({ container, creditContainer: document.createElement('div') })).toThrow(
    /hardware acceleration/,
  );
  expect(container.childElementCount).toBe(0);
});
