import { afterEach, expect, test, vi } from 'vitest';
import type { LayerStats } from '../dataLayer.ts';
import { heldStep, openManager } from './testing/testManager.ts';

afterEach(() => vi.restoreAllMocks());

test('a slow refresh skips ticks, and one that hangs is given up', async () => {
  const update = vi.fn<(viewer: unknown, options: { signal: AbortSignal | null }) => unknown>();
  const { manager, clock, take } = openManager([{ id: 'tides', name: 'Tides', updateInterval: 30_000, update }]);
  await manager.setEnabled('tides', true);
  update.mockImplementationOnce(() => clock.wait(45_000));
  await clock.pass(89_000);
  expect([update.mock.calls.length, take('refresh').length]).toEqual([2, 1]);

  update.mockImplementationOnce(() => new Promise(() => {}));
  await clock.pass(1_000 + 120_000);
  expect(take('refresh-failed')).toMatchObject([{ error: { message: 'Tides refresh took longer than 120 s' } }]);
  expect(update.mock.calls[2]![1].signal!.aborted).toBe(true);
  await clock.pass(30_000);
  expect(manager.getAll()[0]!.stats).toMatchObject({ refreshing: false, managerRefreshError: null });
});

test.each<[LayerStats | Error, string]>([
  [{ unavailable: true }, 'Tides refresh unavailable'],
  [{ lastError: 'HTTP 503', count: 3 }, 'HTTP 503'],
  [new Error('no network'), 'no network'],
])('a refresh that ends with %o failed, and the layer stays on', async (ending, message) => {
  let isBroken = false;
  const { manager, take } = openManager([
    {
      id: 'tides',
      name: 'Tides',
      getStats: () => (isBroken && !(ending instanceof Error) ? ending : { count: 1 }),
      update() {
        if (isBroken && ending instanceof Error) throw ending;
      },
    },
  ]);
  await manager.setEnabled('tides', true);
  isBroken = true;
  expect(await manager.refreshLayer('tides')).toBe(false);
  expect(take('refresh-failed')).toHaveLength(1);
  expect(manager.getAll()).toMatchObject([{ enabled: true, stats: { managerRefreshError: message } }]);
  isBroken = false;
  expect(await manager.refreshLayer('tides')).toBe(true);
  expect(manager.getAll()[0]!.stats.managerRefreshError).toBeNull();
});

test('a refresh that answers false without an error was overtaken, and is no failure', async () => {
  const update = vi.fn().mockReturnValueOnce(true).mockReturnValueOnce(false);
  const { manager, take } = openManager([{ id: 'tides', update }]);
  await manager.setEnabled('tides', true);
  expect(await manager.refreshLayer('tides')).toBe(false);
  expect([take('refresh-failed').length, take('refresh-cancelled').length]).toEqual([0, 1]);
  expect(manager.getAll()[0]!.stats).toMatchObject({ refreshing: false, managerRefreshError: null });
});

test('a requested refresh starts after the request; switching off ends it without a late word', async () => {
  const first = heldStep();
  const second = heldStep();
  const update = vi.fn().mockReturnValueOnce(undefined).mockImplementationOnce(first.step);
  const { manager, clock, take, events } = openManager([{ id: 'tides', updateInterval: 1000, update }]);
  await manager.setEnabled('tides', true);
  await clock.pass(1000);
  const requested = manager.refreshLayer('tides');
  expect(await manager.refreshLayer('tides', { signal: AbortSignal.abort() })).toBe(false);
  update.mockImplementationOnce(second.step);
  first.release();
  await clock.pass(1);
  expect([take('refresh').length, update.mock.calls.length]).toEqual([1, 3]);

  const off = manager.setEnabled('tides', false);
  await clock.pass(1);
  expect(take('refresh-cancelled')).toMatchObject([{ reason: 'layer-disabled' }]);
  second.release();
  expect(await Promise.all([requested, off])).toEqual([false, true]);
  expect(events.at(-1)).toMatchObject({ type: 'visibility', enabled: false });
  expect(clock.count()).toBe(0);
});

test('after a failure a layer is asked again, soon at first, and no later than usual', async () => {
  let stats: LayerStats = { error: 'HTTP 503' };
  const asked: number[] = [];
  const { manager, clock } = openManager([
    { id: 'tides', updateInterval: 60_000, update: () => asked.push(clock.now() / 1000), getStats: () => stats },
  ]);
  await manager.setEnabled('tides', true);
  await clock.pass(121_000);
  expect(asked.splice(0)).toEqual([0, 5, 15, 35, 60, 120]);
  stats = {};
  await clock.pass(60_000);
  stats = { error: 'HTTP 429', retryInSec: 30 };
  await clock.pass(100_000);
  expect(asked.splice(0)).toEqual([180, 240, 270]);
  stats = {};
  await clock.pass(60_000);
  stats = { error: 'KEY REQUIRED', keyRequired: true };
  await clock.pass(100_000);
  expect(asked).toEqual([300, 360, 420]);
});

test('a layer that loads by itself is asked again after a failure, until it has recovered', async () => {
  let stats: LayerStats = {};
  const asked: number[] = [];
  const { manager, clock } = openManager([
    {
      id: 'charts',
      updateInterval: 0,
      maxRetryInterval: 10_000,
      update: () => asked.push(clock.now() / 1000),
      getStats: () => stats,
    },
  ]);
  await manager.setEnabled('charts', true);
  await clock.pass(9_500);
  stats = { error: 'HTTP 503' };
  await clock.pass(40_000);
  expect(asked.splice(0)).toEqual([0, 15, 25, 35, 45]);
  stats = {};
  await clock.pass(60_000);
  expect(asked).toEqual([]);
  expect(manager.getAll()[0]!.stats.managerRefreshError).toBeNull();
});

test('a layer that refreshes itself only has its row reread', async () => {
  const { manager, clock, calls } = openManager([{ id: 'receiver', updateInterval: 0, statsRefreshInterval: 500 }]);
  await manager.setEnabled('receiver', true);
  const heard = vi.fn();
  manager.subscribeActivity(heard);
  await clock.pass(1600);
  expect(heard.mock.calls).toEqual([[{ type: 'status' }], [{ type: 'status' }], [{ type: 'status' }]]);
  expect(calls.filter((call) => call === 'receiver update')).toHaveLength(1);
});
