import { Cartesian3, WebMercatorTilingScheme } from '@cesium/engine';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { createTestGlobe } from '../../engine/testing/testGlobe.ts';
import { createTestImagery } from '../../engine/testing/testImagery.ts';
import { createBuiltInImagery } from './imageryProviders.ts';
import type { MapSource } from './mapSources.ts';
import { MapStackController } from './mapStackController.ts';
import type { MapStackState } from './mapStackState.ts';

let viewer: GlobeViewer;
let controller: MapStackController;

beforeAll(() => {
  viewer = createTestGlobe({ width: 300, height: 200 });
});
afterEach(() => controller.destroy());
afterAll(() => viewer.destroy());

const picture = (color = 'black') => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 256, height: 256 });
  const context = canvas.getContext('2d')!;
  context.fillStyle = color;
  context.fillRect(0, 0, 256, 256);
  return Promise.resolve(canvas);
};

function source(id: string, details: Partial<MapSource>): MapSource {
  return { descriptor: { id, label: id.toUpperCase(), shortLabel: id, kind: id, requiresIon: false }, ...details };
}

function control(sources: MapSource[], options: { builtIn?: boolean } = {}) {
  const states: MapStackState[] = [];
  const errors: string[] = [];
  const ends = vi.fn();
  controller = new MapStackController(viewer, {
    registry: {
      defaultId: sources[0]!.descriptor.id,
      unknownId: 'photoreal',
      recoveryId: null,
      state: {},
      sources,
      ...(options.builtIn && { builtInImagery: createBuiltInImagery }),
    },
    onChange: (state) => states.push(state),
    onError: (message) => errors.push(message),
  });
  controller.subscribe(ends);
  return { states, errors, ends, told: () => states.map(({ status, activeId }) => `${status} ${activeId}`) };
}

/** From the bottom up. */
const allImagery = () => {
  const { imageryLayers } = viewer;
  return Array.from({ length: imageryLayers.length }, (_, i) => imageryLayers.get(i).imageryProvider);
};
const shownImagery = () => allImagery().slice(-1);

test('the former map stays until the new one has come, up to the pole', async () => {
  let deliver = () => {};
  const delivered = new Promise<void>((resolve) => {
    deliver = resolve;
  });
  const former = createTestImagery(() => picture('blue'));
  const slow = createTestImagery(() => delivered.then(() => picture('red')), new WebMercatorTilingScheme());
  const silent = createTestImagery(() => new Promise(() => {}));
  control(
    Object.entries({ former, silent, slow }).map(([id, imagery]) => source(id, { imagery: async () => imagery })),
  );
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(0, 89, 1_000_000) });

  await controller.setStack('former');
  await vi.waitFor(() => expect(isRedder()).toBe(false));
  await controller.setStack('silent');
  await controller.setStack('slow');
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(allImagery()).toEqual([former, slow]);
  expect(isRedder()).toBe(false);
  deliver();
  await vi.waitFor(() => expect(allImagery()).toEqual([slow]));
  await vi.waitFor(() => expect(isRedder()).toBe(true));
  viewer.camera.flyHome(0);
});

/** Whether the middle of the picture is more red than blue. */
function isRedder(): boolean {
  const gl = viewer.canvas.getContext('webgl2')!;
  const pixel = new Uint8Array(4);
  gl.readPixels(gl.drawingBufferWidth / 2, gl.drawingBufferHeight / 2, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, pixel);
  return pixel[0]! > pixel[2]!;
}

test('the newest switch wins, and what was built is kept', async () => {
  const [first, second] = [createTestImagery(picture), createTestImagery(picture)];
  const buildFirst = vi.fn(async () => first);
  const { ends, told } = control([source('a', { imagery: buildFirst }), source('b', { imagery: async () => second })]);

  const overtaken = controller.setStack('a');
  await controller.setStack('b');
  await overtaken;
  expect(shownImagery()).toEqual([second]);
  expect(told()).toEqual(['switching a', 'switching a', 'ready b']);
  expect(ends).toHaveBeenCalledOnce();

  await controller.setStack('a', { silent: true });
  expect(shownImagery()).toEqual([first]);
  expect(buildFirst).toHaveBeenCalledOnce();
  expect(told()).toHaveLength(3);
});

test('falls back when imagery cannot be built, and when its tiles fail', async () => {
  const good = createTestImagery(picture);
  const failing = createTestImagery(() => Promise.reject(new Error('refused')));
  const { errors, told } = control([
    source('unbuilt', {
      imagery: () => Promise.reject(new Error('no answer')),
      constructionFallback: { id: 'good', message: 'using good' },
    }),
    source('failing', {
      imagery: async () => failing,
      tileFailureFallback: { id: 'good', threshold: 2, message: 'tiles failed; using good' },
    }),
    source('good', { imagery: async () => good }),
  ]);

  expect(await controller.setStack('unbuilt')).toMatchObject({
    activeId: 'good',
    switchOrigin: 'automatic',
    lastError: 'using good',
  });
  expect(told()).toEqual(['switching unbuilt', 'ready good']);

  await controller.setStack('failing');
  await vi.waitFor(() => expect(told().slice(2)).toEqual(['switching good', 'ready failing', 'error good']));
  expect(shownImagery()).toEqual([good]);
  expect(errors).toEqual(['using good', 'tiles failed; using good']);
});

test('a tile that gets lost is asked for again, and the map stays', async () => {
  let requests = 0;
  let busyUntil = 0;
  const getLost = async () => {
    await new Promise((resolve) => setTimeout(resolve, 200));
    busyUntil = performance.now() + 1_500;
    throw new Error('lost');
  };
  const lossy = createTestImagery(() => {
    // As when too many other tiles are on their way.
    if (performance.now() < busyUntil) return undefined;
    return ++requests === 2 ? getLost() : picture();
  });
  const { errors } = control([source('lossy', { imagery: async () => lossy })]);
  const onError = vi.fn();
  lossy.errorEvent.addEventListener(onError);
  await controller.setStack('lossy');
  await vi.waitFor(() => {
    viewer.scene.requestRender(); // as the engine does when a real request ends
    expect(requests > 2 && viewer.scene.globe.tilesLoaded).toBe(true);
  }, 20_000);
  expect(onError).not.toHaveBeenCalled();
  expect(errors).toEqual([]);
  expect(shownImagery()).toEqual([lossy]);
});

test('there is a globe even when no host answers, and it returns to the stack that comes back', async () => {
  let alive = false;
  const { errors } = control(
    [
      source('slow', { imagery: () => new Promise(() => {}) }),
      source('dead', {
        imagery: () => (alive ? Promise.resolve(createTestImagery(picture)) : Promise.reject(new Error('no answer'))),
      }),
    ],
    { builtIn: true },
  );

  void controller.setStack('slow');
  await vi.waitFor(() => expect(shownImagery()).toHaveLength(1));
  const [builtIn] = shownImagery();
  expect(viewer.scene.globe.show).toBe(true);

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const state = await controller.setStack('dead');
  expect(state?.lastError).toBe('no answer; showing the built-in map');
  expect(shownImagery()).toEqual([builtIn]);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(errors).toHaveLength(4);
  alive = true;
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  expect(shownImagery()).not.toEqual([builtIn]);
  expect(controller.getState()).toMatchObject({ activeId: 'dead', lastError: null });
});

test('gives up on a host that falls silent while it is shown', async () => {
  const silent = createTestImagery(() => Promise.reject(new Error('gone')));
  const { errors, told } = control([source('silent', { imagery: async () => silent })], { builtIn: true });
  await controller.setStack('silent');
  await vi.waitFor(() => expect(told().at(-1)).toBe('error silent'));
  expect(errors.at(-1)).toBe('SILENT tile requests failed; showing the built-in map');
  expect(shownImagery()).not.toEqual([silent]);
});

test('returns to a stack whose tiles failed while its substitute was silent, too', async () => {
  let alive = false;
  const picky = createTestImagery(() => (alive ? Promise.resolve(picture) : Promise.reject(new Error('gone'))));
  control(
    [
      source('picky', {
        imagery: async () => picky,
        tileFailureFallback: { id: 'silent', threshold: 2, message: 'using silent' },
      }),
      source('silent', { imagery: () => Promise.reject(new Error('no answer')) }),
    ],
    { builtIn: true },
  );
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await controller.setStack('picky');
  await vi.waitFor(() => expect(shownImagery()).not.toEqual([picky]));
  expect(controller.getState().lastError).toBe('no answer; showing the built-in map');

  alive = true;
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(shownImagery()).toEqual([picky]));
  expect(controller.getState()).toMatchObject({ activeId: 'picky', lastError: null });
});

test('unavailable stacks change nothing; a destroyed controller does nothing', async () => {
  const { errors, told } = control([
    source('a', { imagery: async () => createTestImagery(picture) }),
    source('photoreal', { available: false, unavailableReason: 'Needs a key' }),
  ]);
  await controller.setStack('unheard-of');
  expect(errors).toEqual(['Needs a key']);
  expect(told()).toEqual([]);

  controller.destroy();
  await controller.setStack('a');
  expect(shownImagery()).toEqual([]);
  expect(controller.getImageryHostTileset()).toBeNull();
  expect(() => control([source('x', { constructionFallback: { id: 'x', message: '' } })])).toThrow('fallback cycle');
});
