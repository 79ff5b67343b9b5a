import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Vessels, VesselTrack } from '../../../contract/vessels.ts';
import { createShips, shipAt } from '../../../world/earth/sea/ships.ts';
import { isLand } from '../../../world/earth/water.ts';
import { aisStream } from '../../../world/services/aisStream.ts';
import { startWorld } from '../../../world/worldServer.ts';
import { createLog } from '../../log.ts';
import { readSettings } from '../../settings.ts';
import { startServer } from '../../startServer.ts';
import { vessels } from './vessels.ts';

vi.setConfig({ testTimeout: 60_000 });

async function open(key = 'simulated') {
  const closeCodes: number[] = [];
  const connect: typeof aisStream.connect = (socket, ...rest) => {
    socket.on('close', (code) => closeCodes.push(code));
    aisStream.connect!(socket, ...rest);
  };
  const world = await startWorld({ services: [{ ...aisStream, connect }] });
  const folder = mkdtempSync(join(tmpdir(), 'zelmora-vessels-'));
  const settings = readSettings({ ...world.settings, AISSTREAM_API_KEY: key }, join(folder, '.env'));
  const server = await startServer(settings, {
    port: 0,
    feeds: [vessels],
    now: world.clock.now,
    log: createLog(() => {}),
  });
  onTestFinished(async () => {
    await server.close();
    await world.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
  });
  const call = (path = '', pageKey = '') =>
    fetch(`${server.url}/api/vessels${path}`, { headers: pageKey ? { 'x-aisstream-key': pageKey } : {} });
  const read = async (path = '?maxRows=500', pageKey = '') => (await (await call(path, pageKey)).json()) as Vessels;
  const until = (status: string) =>
    vi.waitUntil(() => read().then((answer) => answer.status === status && answer), { timeout: 20_000, interval: 100 });
  const untilAllHeard = () =>
    vi.waitUntil(async () => (await read('')).rows.length === createShips(1).length, { timeout: 20_000 });
  return { world, server, closeCodes, call, read, until, untilAllHeard };
}

test('answers from one connection, keeps its ships when a key is saved, and closes cleanly', async () => {
  const { world, server, closeCodes, call, read, untilAllHeard } = await open();
  await untilAllHeard();
  const before = await call('?maxRows=500');
  const { rows } = (await before.json()) as Vessels;
  expect(rows.filter(({ name, type }) => name && type).length).toBeGreaterThan(490);
  const { samples } = (await (await call(`/track?mmsi=${rows[0]!.mmsi}`)).json()) as VesselTrack;
  expect(samples[0]!.lat).toBeCloseTo(rows[0]!.lat, 1);

  await fetch(`${server.url}/api/setup/keys`, {
    method: 'POST',
    headers: { origin: server.url, 'content-type': 'application/json' },
    body: JSON.stringify({ TOMTOM_API_KEY: 'another-key' }),
  });
  const instanceOf = ({ headers }: Response) => headers.get('x-zlm-instance');
  await vi.waitUntil(async () => instanceOf(await call('?maxRows=1')) !== instanceOf(before), { timeout: 10_000 });
  expect((await read()).rows.map(({ mmsi }) => mmsi)).toEqual(rows.map(({ mmsi }) => mmsi));
  expect(world.getRequests().aisStream).toBe(1);

  const inland = '?lat=47&lon=100&radius_km=50';
  world.clock.jump(21_000);
  expect(await read(inland)).toMatchObject({ rows: [], refreshing: false });
  await server.close();
  await expect.poll(() => closeCodes, { timeout: 10_000 }).toEqual([1000]);
});

test('names a missing key, tries a refused key once, and takes a better one from the page', async () => {
  const { world, call, read } = await open('');
  const missing = await call();
  expect([missing.status, await missing.json()]).toMatchObject([503, { status: 'missing-key' }]);
  for (let request = 0; request < 2; request++) {
    const refused = await call('', 'wrong-key');
    expect([refused.status, await refused.json()]).toMatchObject([401, { status: 'auth-failed' }]);
  }
  expect(world.getRequests().aisStream).toBe(1);
  expect(await read('?maxRows=1', 'simulated-key')).toMatchObject({ status: 'live', rows: [{}] });
});

test('reports silence, backs off after a dropped line, retries a refused key much later, and recovers', async () => {
  const { world, read, until, untilAllHeard } = await open();
  await untilAllHeard();
  world.setFault('aisStream', { kind: 'hang' });
  await vi.waitUntil(async () => world.clock.now() - (await read()).lastMessageAt! > 1000, { timeout: 20_000 });
  world.clock.jump(40_000);
  expect((await until('stale')).silentForMs).toBeGreaterThan(40_000);

  world.setFault('aisStream', { kind: 'refuse', status: 429 });
  for (const [index, pauseS] of [5, 30, 120, 600].entries()) {
    const { status, nextAttemptAt, rows } = await vi.waitUntil(
      () => read().then((answer) => (answer.reconnectAttempt === index + 1 && answer.nextAttemptAt ? answer : null)),
      { timeout: 20_000 },
    );
    const waitMs = nextAttemptAt! - world.clock.now();
    expect([status, rows.length]).toEqual([index < 3 ? 'reconnecting' : 'down', 500]);
    expect(waitMs).toBeGreaterThan((pauseS - 5) * 1000);
    if (index === 3) world.setFault('aisStream', { kind: 'answer', body: '{"error": "Api Key Is Not Valid"}' });
    world.clock.jump(waitMs);
  }
  await until('auth-failed');
  world.setFault('aisStream', null);
  world.clock.jump(31 * 60_000);
  await until('live');
  expect(world.getRequests().aisStream).toBe(6);
});

test('the simulated ships sail on water', () => {
  const spots = createShips(1).flatMap((ship, index) => (index % 20 ? [] : shipAt(ship, Date.UTC(2026, 5, 1))));
  expect(spots.filter(({ lat, lon }) => isLand(lat, lon))).toEqual([]);
});
