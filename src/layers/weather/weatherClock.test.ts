import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pause } from '../../lib/abort.ts';
import { createWeatherClock } from './weatherClock.ts';

const at = (minute: number) => new Date(minute * 60_000).toISOString();

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function product(id: string, minutes: number[], { gapMin = 30, loadMs = 0 } = {}) {
  const shown: (number | null)[] = [];
  return {
    id,
    shown,
    maxGapMs: gapMin * 60_000,
    getTimes: () => minutes.map(at),
    getShownTime: () => null,
    isSuspended: () => false,
    async apply(time: string | null, { signal }: { signal: AbortSignal }) {
      if (loadMs) await pause(loadMs, signal);
      shown.push(time === null ? null : Date.parse(time) / 60_000);
    },
  };
}

test('gives each product its newest frame at or before the target, within its gap', async () => {
  const clock = createWeatherClock();
  const [radar, clouds] = [product('radar', [10, 20]), product('clouds', [0, 60], { gapMin: 180 })];
  for (const each of [radar, clouds]) clock.register(each);
  for (const minute of [9, 50, 51]) await clock.setTarget(at(minute));
  await clock.setTarget('1970-01-01T00:51:00Z');
  await clock.latest();
  expect(radar.shown).toEqual([null, 20, null, 20]);
  expect(clouds.shown).toEqual([0, 0, 0, 60]);
  expect(() => clock.register(radar)).toThrow('Duplicate weather product: radar');
});

test('steps stop at both ends', async () => {
  const clock = createWeatherClock();
  const radar = product('radar', [1, 2]);
  clock.register(radar);
  for (const direction of [1, 1, -1, -1, 1]) await clock.step(direction);
  expect(radar.shown).toEqual([2, 1, 2]);
});

test('plays in a loop, waits for slow frames, and stops when the timeline empties', async () => {
  const clock = createWeatherClock();
  const radar = product('radar', [1, 2, 3], { loadMs: 3000 });
  clock.register(radar);
  void clock.play();
  await vi.advanceTimersByTimeAsync(18_500);
  expect(radar.shown).toEqual([3, 1, 2, 3]);
  radar.isSuspended = () => true;
  await vi.advanceTimersByTimeAsync(2000);
  expect([clock.getState().playing, vi.getTimerCount()]).toEqual([false, 0]);
});

test('the others do not wait for a product whose last frame failed', async () => {
  const clock = createWeatherClock();
  const [radar, dead] = [product('radar', [1, 2, 3]), product('dead', [1, 2, 3])];
  dead.apply = (_, { signal }) => pause(25_000, signal).then(() => Promise.reject(new Error('HTTP 502')));
  for (const each of [radar, dead]) clock.register(each);
  void clock.play();
  await vi.advanceTimersByTimeAsync(25_000 + 4 * 2000);
  expect(radar.shown).toEqual([3, 1, 2, 3, 1]);
});

test('a newer target aborts the frame under way', async () => {
  const clock = createWeatherClock();
  const radar = product('radar', [1, 2, 3], { loadMs: 1000 });
  clock.register(radar);
  const first = clock.setTarget(at(1));
  await vi.advanceTimersByTimeAsync(500);
  const second = clock.setTarget(at(2));
  await vi.advanceTimersByTimeAsync(1000);
  expect([await first, await second, radar.shown]).toEqual([false, true, [2]]);
});
