import { expect, onTestFinished, test, vi } from 'vitest';
import { FrameLoader } from './frameLoader.ts';
import type { FrameId, RendererOptions } from './renderer.ts';

const FRAME = { snapshot: { product: 'radar', bounds: {} }, time: '2026-01-01T00:00:00.000Z' } as FrameId;

test('a frame is given up after 25 s without a tile, but not while its tiles keep coming', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const loader = new FrameLoader({ onChange() {} } as RendererOptions);
  const result = loader.load(FRAME, null, () => new Promise(() => {}));
  await vi.advanceTimersByTimeAsync(20_000);
  loader.noteProgress();
  await vi.advanceTimersByTimeAsync(24_000);
  expect(loader.frame).toBe(FRAME);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(await result).toBe(false);
});
