import { expect, onTestFinished, test, vi } from 'vitest';
import { refreshOnWake } from './refreshOnWake.ts';

test('after a nap only the layers that missed a poll are refreshed', () => {
  vi.useFakeTimers();
  vi.stubGlobal('document', new EventTarget());
  onTestFinished(() => void vi.useRealTimers().unstubAllGlobals());
  const intervals = { flights: 30_000, radio: 2_700_000, dams: 0 };
  const layers = new Map(
    Object.entries(intervals).map(([id, updateInterval]) => [id, { module: { id, updateInterval } }]),
  );
  const refreshLayer = vi.fn(async () => true);
  const stop = refreshOnWake({ layers, refreshLayer });
  vi.setSystemTime(Date.now() + 600_000);
  vi.advanceTimersByTime(5_000);
  stop();
  expect(refreshLayer.mock.calls).toEqual([['flights']]);
});
