import { Event, ImageryLayer, ImageryLayerCollection } from '@cesium/engine';
import { expect, test } from 'vitest';
import { navigation } from '../../../app/navigation.ts';
import { normalizeFeedState } from '../../../data/feedState.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { orderImageryLayers } from '../imageryOrder.ts';
import { createWeatherClock } from '../weatherClock.ts';
import { chooseDetailWindow } from './detailWindow.ts';
import { cloudBrightnessFilter } from './frameDownload.ts';
import type { RendererDiagnostics, WeatherRenderer } from './renderer.ts';
import { createWeatherImageryLayer } from './weatherImageryLayer.ts';
import { createWeatherSource, validateWeatherManifest, weatherImageUrl } from './weatherSource.ts';

const CONUS = { west: -130, south: 20, east: -60, north: 55 };
const TIMES = ['2026-05-01T12:00:00.000Z', '2026-05-01T12:10:00.000Z'];
const MANIFEST = {
  schemaVersion: 1,
  product: 'radar',
  bounds: CONUS,
  times: TIMES,
  latest: TIMES[1],
  tileSize: 256,
  maxLevel: 6,
  tilingScheme: 'geographic',
};

test.each([
  { product: 'lightning' },
  { latest: TIMES[0] },
  { times: [TIMES[1], TIMES[1]] },
  { times: ['2026-02-30T12:00:00.000Z', TIMES[1]] },
  { bounds: { ...CONUS, west: 170, east: -170 } },
])('refuses a manifest with %j', (change) => {
  expect(() => validateWeatherManifest({ ...MANIFEST, ...change }, 'radar')).toThrow('Malformed weather manifest');
});

test('names a size only when it is smaller than the full one', () => {
  const url = (width: number, box?: typeof CONUS) =>
    weatherImageUrl('clouds', TIMES[0]!, { width, height: width / 2 }, box);
  expect([url(2048), url(1024), url(4096, CONUS)].map((text) => text.split('Z')[1])).toEqual([
    '',
    '&size=1024x512',
    '&bbox=-130,20,-60,55',
  ]);
  expect(() => url(4096)).toThrow('Invalid weather image size');
});

test('the detail window follows the view lazily, and is none for a wide view', () => {
  const view = (west: number, width: number) => ({ west, east: west + width, south: 39.5, north: 40.5 });
  const box = chooseDetailWindow(view(-101, 2), CONUS, null);
  expect(box).toEqual({ west: -103, south: 38.5, east: -97, north: 41.5 });
  expect(chooseDetailWindow(view(-100, 2), CONUS, box)).toBe(box);
  expect(chooseDetailWindow(view(-131, 2), CONUS, box)?.west).toBe(-130);
  expect([view(-120, 40), view(10, 2)].map((far) => chooseDetailWindow(far, CONUS, box))).toEqual([null, null]);
});

test('the cloud filter keeps only bright pixels', () => {
  const pixels = Uint8ClampedArray.of(150, 150, 150, 255, 0, 194, 0, 255, 230, 230, 230, 200);
  cloudBrightnessFilter(pixels);
  expect([pixels[3], pixels[7], pixels[11]]).toEqual([0, 125, 200]);
});

test('weather layers go to their place without moving the others', () => {
  const collection = new ImageryLayerCollection();
  const layers = [0, 1, 2, 3, 4].map(() => new ImageryLayer());
  collection.add(layers[0]!);
  collection.layerMoved.addEventListener(() => expect.unreachable());
  for (const [index, priority] of [3, 1, 2, 1].entries()) orderImageryLayers(collection, layers[index + 1]!, priority);
  expect(layers.map((layer) => collection.indexOf(layer))).toEqual([0, 4, 1, 3, 2]);
});

test('follows the clock, hides without a frame, and keeps the last one when the feed or a frame fails', async () => {
  let answer = () => Response.json(MANIFEST);
  const drawn = { time: null as string | null, hidden: false, fails: false };
  const renderer: Partial<WeatherRenderer> = {
    async setFrame(_, time) {
      if (!drawn.fails) drawn.time = time;
      return !drawn.fails;
    },
    setHidden: (hidden) => Object.assign(drawn, { hidden }),
    getDiagnostics: () => ({ time: drawn.hidden ? null : drawn.time }) as RendererDiagnostics,
    setAlpha() {},
    cancelPrefetch() {},
  };
  const clock = createWeatherClock();
  const viewer = { camera: { moveEnd: new Event(), pickEllipsoid() {} }, canvas: {} } as unknown as GlobeViewer;
  const layer = createWeatherImageryLayer({
    navigation,
    clock,
    source: createWeatherSource({ fetchImpl: async () => answer() }),
    createRendering: () => renderer as WeatherRenderer,
    now: () => Date.parse(TIMES[1]!) + 5 * 60_000,
  });
  const summary = () => layer.getRowControls().summary;
  layer.enable(viewer);
  await layer.update(viewer, { signal: null });
  expect(summary()).toMatchObject({ detail: 'Observed · 05-01 12:10 UTC · 5m ago', status: null });

  await clock.setTarget('2026-05-01T12:55:00Z');
  const noFrame = 'No frame within 30 min of 05-01 12:55 UTC';
  expect(summary()).toMatchObject({ shownTime: null, status: noFrame });
  expect(layer.getStats()).toMatchObject({ status: 'empty', statusMessage: noFrame });
  await clock.setTarget('2026-05-01T12:05:00Z');
  expect(summary().detail).toBe('History · 05-01 12:00 UTC · 15m ago · nearest');

  drawn.fails = true;
  await clock.latest();
  expect(summary()).toMatchObject({ shownTime: TIMES[0], status: 'Frame unavailable; previous observation retained' });
  await clock.setTarget('2026-05-01T12:55:00Z');
  expect(layer.getStats()).toMatchObject({ error: null, statusMessage: noFrame });
  drawn.fails = false;
  await clock.latest();
  answer = () => new Response(null, { status: 502 });
  expect(await layer.update(viewer, { signal: null })).toBe(true);
  expect(layer.getStats()).toMatchObject({ count: 1, error: 'Weather HTTP 502' });
  // A feed that fails isn't fine because the chosen moment has no frame.
  await clock.setTarget('2026-05-01T12:55:00Z');
  expect(normalizeFeedState(layer.getStats())).toBe('unavailable');
});
