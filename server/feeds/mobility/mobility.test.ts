import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { GBFS_CITIES, GBFS_SYSTEMS, validGbfsSystems } from '../../../contract/gbfsSystems.ts';
import type { TransitHistory, TransitSnapshot } from '../../../contract/transit.ts';
import { TRANSIT_FEEDS } from '../../../contract/transitFeeds.ts';
import { pictureOfEarth } from '../../../world/drawing/earthPainter.ts';
import { isLand } from '../../../world/earth/water.ts';
import { type RunningWorld, startWorld } from '../../../world/worldServer.ts';
import { serveFeed } from '../../testing/serveFeed.ts';
import { gbfs } from './gbfs.ts';
import { tomTom } from './tomTom.ts';
import { transit } from './transit.ts';

let world: RunningWorld;
// The simulated Earth learns its shores at the first question. That time must not count as a service that hangs.
beforeAll(() => void isLand(0, 0));
beforeEach(async () => {
  world = await startWorld();
});
afterEach(() => world.close());

const serve = (env: Record<string, string> = {}) =>
  serveFeed([gbfs, tomTom, transit], { fetchImpl: fetch, env: { ...world.settings, ...env }, now: world.clock.now });
const gbfsPath = (address: string) => `/api/gbfs/${encodeURIComponent(address)}`;

test('serves every bike-share system of the table, and no other address', async () => {
  const call = serve();
  expect(GBFS_CITIES).toHaveLength(31);
  for (const { stationStatusUrl } of GBFS_CITIES) expect((await call(gbfsPath(stationStatusUrl))).status).toBe(200);
  const known = GBFS_CITIES[0]!.stationStatusUrl;
  for (const address of ['https://192.168.0.1/station_status.json', `${known}?x`, `${known}/../a.json`, 'nonsense']) {
    expect((await call(gbfsPath(address))).status).toBe(403);
  }
});

test('a mistyped address costs only its own row of the table', () => {
  const [first, second] = [GBFS_SYSTEMS[0]!, GBFS_SYSTEMS[1]!];
  const errors: unknown[] = [];
  const rows = [{ ...first, stationStatusUrl: 'htps//x' }, second, second];
  expect(validGbfsSystems(rows, (error) => errors.push(error))).toEqual([second]);
  expect(errors).toHaveLength(2);
});

test('every transit feed gives each of its vehicles once, and none that is long gone', async () => {
  const call = serve();
  for (const { id } of TRANSIT_FEEDS) {
    const { vehicles, fetchedAt } = (await (await call(`/api/transit/vehicles/${id}`)).json()) as TransitSnapshot;
    expect(vehicles.length).toBeGreaterThan(20);
    expect(new Set(vehicles.map((vehicle) => vehicle.id)).size).toBe(vehicles.length);
    expect(vehicles.every(({ timestamp }) => fetchedAt - timestamp! * 1000 <= 600_000)).toBe(true);
    expect(vehicles.every(({ bearing = 0 }) => bearing >= 0)).toBe(true);
    if (id === 'hsl-helsinki') expect(vehicles[0]).toSatisfy((bus) => bus.id.includes('/') && !('tripId' in bus));
  }
});

test('keeps a trail, gives the last snapshot through an outage, and then says when to ask again', async () => {
  const call = serve();
  const path = '/api/transit/vehicles/mbta';
  const { vehicles } = (await (await call(path)).json()) as TransitSnapshot;
  for (let poll = 0; poll < 8; poll++) {
    world.clock.jump(15_000);
    await call(path);
  }
  // Any one bus may stand still or begin a new trip meanwhile, so the longest trail of several is taken.
  let times: number[] = [];
  for (const { id } of vehicles.slice(0, 20)) {
    const { fixes } = (await (await call(`/api/transit/trail/mbta/${id}`)).json()) as TransitHistory;
    if (fixes.length > times.length) times = fixes.map(([t]) => t);
  }
  expect(times.length).toBeGreaterThan(3);
  expect(times).toEqual([...new Set(times)].sort());

  world.setFault('transit', { kind: 'nonsense' });
  world.clock.jump(15_000);
  expect((await call(path)).headers.get('x-zlm-cache')).toBe('STALE-ERROR');
  world.clock.jump(300_000);
  expect(await (await call(path)).json()).toMatchObject({ retryInSec: 10 });
});

test('calls OVapi under a name of its own, which it keeps', async () => {
  const names: (string | null)[] = [];
  const fetchImpl: typeof fetch = (url, init) => {
    names.push(new Headers(init?.headers).get('user-agent'));
    return fetch(url, init);
  };
  const folder = mkdtempSync(join(tmpdir(), 'zelmora-name-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  for (const place of ['', folder, folder]) {
    const env = { ...world.settings, ZLM_CACHE_FOLDER: place };
    await serveFeed(transit, { fetchImpl, env })('/api/transit/vehicles/ovapi-nl');
  }
  expect(names[1]).toBe(names[2]);
  expect(new Set(names).size).toBe(2);
});

test("takes the page's TomTom key when the server has none or a wrong one", async () => {
  const [path, headers] = ['/api/tomtom/flow/12/935/1686.pbf', { 'x-tomtom-key': 'simulated' }];
  await pictureOfEarth('vector', { z: 12, x: 935, y: 1686 }); // the first takes longer than the server waits
  const keyless = serve({ TOMTOM_API_KEY: '' });
  expect(await (await keyless('/api/tomtom/status')).json()).toEqual({ hasKey: false });
  expect(await (await keyless('/api/tomtom/status', { headers })).json()).toEqual({ hasKey: true });
  expect((await keyless(path)).status).toBe(503);
  const wrong = serve({ TOMTOM_API_KEY: 'wrong' });
  expect((await wrong(path)).status).toBe(503);
  expect(await (await wrong(path, { headers })).text()).toContain('Traffic flow');
});

test("keeps to TomTom's daily budget across a restart", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zelmora-budget-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  world.setFault('tomtom', { kind: 'answer', body: '' });
  const env = { ZLM_TOMTOM_DAILY_TILES: '1', ZLM_CACHE_FOLDER: folder };
  expect((await serve(env)('/api/tomtom/flow/12/1/1.pbf')).status).toBe(200);
  const restarted = serve(env);
  expect((await restarted('/api/tomtom/flow/12/1/2.pbf')).status).toBe(429);
  world.clock.jump(86_400_000);
  expect((await restarted('/api/tomtom/flow/12/1/2.pbf')).status).toBe(200);
});

test('counts no tile for which a silent TomTom is no longer asked', async () => {
  const fetchImpl = () => Promise.reject(new TypeError('fetch failed'));
  const call = serveFeed(tomTom, { fetchImpl, env: { TOMTOM_API_KEY: 'simulated', ZLM_TOMTOM_DAILY_TILES: '4' } });
  for (let x = 0; x < 6; x++) expect((await call(`/api/tomtom/flow/12/${x}/1.pbf`)).status).toBe(502);
});
