import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTerrainRetry, type Throttle } from './terrainRetry.ts';

type FailedTile = NonNullable<Parameters<ReturnType<typeof createTerrainRetry>['retryCallback']>[0]>;

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

const createTile = (request: object = { cancelled: false }) => ({ request }) as FailedTile;
const busy = (retryAfter?: string) => ({
  statusCode: 429,
  responseHeaders: (retryAfter ? { 'Retry-After': retryAfter } : {}) as never,
});

/** When the tile was allowed to try again, and whether it was. */
async function outcome(retry: Promise<boolean>): Promise<[number, boolean]> {
  const again = await retry;
  return [Date.now(), again];
}

test('waits longer each time, and as long as the server asks within reason', async () => {
  const { retryCallback } = createTerrainRetry({ random: () => 0 });
  const tile = createTile();
  for (const [retryAfter, waitMs] of [
    [undefined, 750],
    [undefined, 1500],
    ['30', 15_000],
    ['soon', 6000],
  ] as const) {
    const startedAt = Date.now();
    const retried = outcome(retryCallback(tile, busy(retryAfter)));
    await vi.advanceTimersByTimeAsync(20_000);
    expect(await retried).toEqual([startedAt + waitMs, true]);
  }
});

test('tiles of one throttled server share a window, and leave it one by one', async () => {
  const throttles: Throttle[] = [];
  const random = vi.fn().mockReturnValueOnce(0.2).mockReturnValueOnce(0.8);
  const { retryCallback } = createTerrainRetry({ random, onThrottle: (throttle) => throttles.push(throttle) });
  const first = outcome(retryCallback(createTile(), busy()));
  await vi.advanceTimersByTimeAsync(100);
  const second = outcome(retryCallback(createTile(), busy('5')));
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await Promise.all([first, second])).toEqual([
    [5100 + 300, true],
    [5100 + 1200, true],
  ]);
  expect(throttles.map(({ inWindow, delayMs }) => [inWindow, delayMs])).toEqual([
    [1, 750],
    [2, 5000],
  ]);
});

test('gives up on missing and on cancelled tiles', async () => {
  const { retryCallback } = createTerrainRetry({ random: () => 0 });
  expect(await retryCallback(createTile(), { ...busy(), statusCode: 404 })).toBe(false);
  expect(await retryCallback(createTile({ state: 4 }), busy())).toBe(false);

  const request = { cancelled: false };
  const retried = retryCallback(createTile(request), busy());
  request.cancelled = true;
  await vi.advanceTimersByTimeAsync(750);
  expect(await retried).toBe(false);
});
