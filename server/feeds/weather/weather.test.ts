import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import type { WeatherManifest } from '../../../contract/weather.ts';
import type { WindManifest } from '../../../contract/wind.ts';
import { weatherAt } from '../../../world/earth/weather.ts';
import { startWorld } from '../../../world/worldServer.ts';
import { serveFeed } from '../../testing/serveFeed.ts';
import { readLayerOffer } from './capabilities.ts';
import { cutFrame, FRAME_SIZE } from './framePictures.ts';
import { weatherImagery } from './weatherImagery.ts';
import { wind } from './wind.ts';

const SLOW = { timeout: 90_000 };

async function serve() {
  const world = await startWorld();
  onTestFinished(() => world.close());
  const call = serveFeed([weatherImagery, wind], { fetchImpl: fetch, env: world.settings, now: world.clock.now });
  return { world, call, json: async <T>(path: string) => (await (await call(path)).json()) as T };
}

test(
  'fetches a frame once, cuts images and tiles from it, and serves it a while after it left the list',
  SLOW,
  async () => {
    const { world, call, json } = await serve();
    const { times } = await json<WeatherManifest>('/api/weather/manifest?product=radar');
    expect(times).toHaveLength(13);
    const frame = `product=radar&time=${times[0]}`;
    const sizeOf = async (path: string) => {
      const { width, height } = await sharp(await (await call(path)).arrayBuffer()).metadata();
      return `${width}x${height}`;
    };

    world.clock.jump(10 * 60_000);
    expect((await json<WeatherManifest>('/api/weather/manifest?product=radar')).times).not.toContain(times[0]);
    expect(await sizeOf(`/api/weather/image?${frame}&bbox=-120,25,-80,45&size=1024x512`)).toBe('1024x512');
    expect(await sizeOf(`/api/weather/tile?${frame}&z=0&x=0&y=0`)).toBe('256x256');
    expect(await sizeOf(`/api/weather/tile?${frame}&z=0&x=1&y=0`)).toBe('256x256');
    expect(world.getRequests().nowCoast).toBe(3);
    // The frame has no more than 351 pixels across this box.
    expect(await sizeOf(`/api/weather/image?${frame}&bbox=-100,30,-94,33&size=1024x512`)).toBe('1024x512');
    expect(world.getRequests().nowCoast).toBe(4);

    for (const bad of [`image?${frame}&size=512x256`, `image?${frame}&bbox=9,0,1,5`, `tile?${frame}&z=1&x=4&y=0`]) {
      expect((await call(`/api/weather/${bad}`)).status, bad).toBe(400);
    }
    world.clock.jump(10 * 60_000);
    expect((await call(`/api/weather/image?${frame}`)).status).toBe(404);
  },
);

test('takes radar from the second address, and marks what is old or missing, when nowCOAST fails', SLOW, async () => {
  const { world, json } = await serve();
  const manifest = (product: string) => json(`/api/weather/manifest?product=${product}`);
  expect(await manifest('lightning')).toMatchObject({ bounds: { west: -180, east: 180 }, stale: false });
  world.setFault('nowCoast', { kind: 'nonsense' });
  world.clock.jump(5 * 60_000);
  expect(await manifest('radar')).toMatchObject({ source: 'NOAA NCEP', stale: false });
  expect(await manifest('lightning')).toMatchObject({ stale: true });
  expect(await manifest('clouds')).toEqual({ schemaVersion: 1, product: 'clouds', unavailable: true });
});

test('puts a cut where it belongs in the tile', async () => {
  const eastHalfRed = new Uint32Array(FRAME_SIZE.width * FRAME_SIZE.height).map((_, i) =>
    i % 4096 < 2048 ? 0 : 0xff0000ff,
  );
  const cut = { box: { west: -180, south: -90, east: 0, north: 90 }, size: { width: 4, height: 4 }, isSmooth: false };
  const png = await cutFrame(new Uint8Array(eastHalfRed.buffer), { west: -135, south: 0, east: -45, north: 45 }, cut);
  const alphas = await sharp(png).extractChannel(3).raw().toBuffer();
  expect([...alphas].flatMap((alpha, index) => (alpha ? [index] : []))).toEqual([6]);
});

test('reads times from intervals, other versions and prefixed names', () => {
  const xml = `<Layer><Name>all_rain</Name><Dimension name="time">2020-01-01T00:00:00Z</Dimension></Layer>
    <wms:Layer><wms:Name> radar:rain </wms:Name><Dimension name="time" units="ISO8601"/>
    <Extent name='time'>2026-01-01T00:00:00Z/2026-01-01T00:09:00Z/PT4M, junk, 2026-01-01T00:10:00</Extent></wms:Layer>`;
  expect(readLayerOffer(xml, 'rain').times.map((time) => time.slice(14))).toEqual([
    '00:00.000Z',
    '04:00.000Z',
    '08:00.000Z',
    '10:00.000Z',
  ]);
  expect(() => readLayerOffer(xml, 'snow')).toThrow();
});

test('a damaged tag holds nothing up', () => {
  const xml = `<Layer><Name>l</Name><Dimension ${'name="time" '.repeat(20_000)}`;
  expect(() => readLayerOffer(xml, 'l')).toThrow('No times');
});

test.each(['gfs', 'ifs'])('serves the wind and pressure of %s at the right places', SLOW, async (model) => {
  const { call, json } = await serve();
  const { gridUrl, cycle, scalar } = await json<WindManifest>(`/api/wind/manifest?model=${model}&overlay=pressure`);
  expect(scalar).toMatchObject({ kind: 'pressure', units: 'hPa' });
  const grid = new Float32Array(await (await call(gridUrl)).arrayBuffer());
  expect(grid).toHaveLength(3 * 360 * 181);
  for (const spot of [
    { lat: 50, lon: 10 },
    { lat: -40, lon: -179 },
  ]) {
    const { eastMps, northMps, pressureHpa } = weatherAt(spot, Date.parse(cycle.validIso));
    const at = (90 - spot.lat) * 360 + ((spot.lon + 360) % 360);
    [eastMps, northMps, pressureHpa].forEach((value, block) => {
      expect(grid[block * 360 * 181 + at]).toBeCloseTo(value, 1);
    });
  }
});

test('keeps the last wind when the store fails, and says which field is missing', SLOW, async () => {
  const { world, call, json } = await serve();
  await json('/api/wind/manifest?model=gfs');
  for (const store of ['gfs', 'ifs']) world.setFault(store, { kind: 'refuse', status: 500 });
  world.clock.jump(3_600_000);
  const kept = await json<WindManifest>('/api/wind/manifest?model=gfs&overlay=temperature');
  expect(kept).toMatchObject({ stale: true, scalarError: 'Temperature field unavailable' });
  expect((await (await call(kept.gridUrl)).arrayBuffer()).byteLength).toBe(8 * 360 * 181);
  expect(await json('/api/wind/manifest?model=ifs')).toMatchObject({ unavailable: true });
});
