import { expect, test, vi } from 'vitest';
import { liveSourceHttpError } from '../app/sources/liveSource.ts';
import { createPolledFeed } from './polledFeed.ts';

vi.spyOn(console, 'warn').mockImplementation(() => {});

function setUp() {
  const clock = { ms: 1_000 };
  const asked: { resolve(rows: string[]): void; reject(error: Error): void }[] = [];
  const feed = createPolledFeed<string[]>({
    name: 'Tides',
    load: () => new Promise((resolve, reject) => asked.push({ resolve, reject })),
    show: (rows) => rows.length,
    now: () => clock.ms,
  });
  return { feed, asked, clock };
}

test('only the newest request counts, and none that was cancelled', async () => {
  const { feed, asked } = setUp();
  const polls = [feed.update(), feed.update()];
  asked[1]!.resolve(['new']);
  asked[0]!.resolve(['old']);
  expect(await Promise.all(polls)).toEqual([false, true]);

  const cancelled = feed.update();
  feed.cancel();
  asked[2]!.reject(new Error('too late'));
  await cancelled;
  expect([feed.data, feed.getStats().error]).toEqual([['new'], null]);
});

test('a refusal keeps the last data, is waited out, and is forgotten with the next success', async () => {
  const { feed, asked, clock } = setUp();
  await Promise.all([feed.update(), asked[0]!.resolve(['a', 'b'])]);
  await Promise.all([feed.update(), asked[1]!.reject(liveSourceHttpError({ status: 429 }, 'Tides'))]);
  expect(feed.getStats()).toEqual({ count: 2, lastUpdate: 1_000, error: 'Tides rate limited' });
  expect([await feed.update(), asked.length]).toEqual([false, 2]);

  clock.ms = 60_000;
  await Promise.all([feed.update(), asked[2]!.resolve([])]);
  expect(feed.getStats()).toEqual({ count: 0, lastUpdate: 60_000, error: null });
});
