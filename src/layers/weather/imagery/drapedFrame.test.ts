import {
  Event,
  GeographicTilingScheme,
  type ImageryProvider,
  type Request,
  type TileProviderError,
} from '@cesium/engine';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { DrapedFrame } from './drapedFrame.ts';
import type { FrameId } from './renderer.ts';

const RADAR = { snapshot: { product: 'radar' }, time: '2026-01-01T00:00:00.000Z' } as FrameId;

test.each([
  { failures: 1, outcome: 'loaded' },
  { failures: 2, outcome: 'failed' },
])('with a tile that fails $failures times the frame has $outcome, and never a hole', async ({ failures, outcome }) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const errorEvent = new Event<(error: TileProviderError) => void>();
  const provider = {
    errorEvent,
    tilingScheme: new GeographicTilingScheme(),
    requestImage: async (x: number) => {
      if (x === 1 && failures-- > 0) throw new Error('no network');
      return {} as HTMLCanvasElement;
    },
  } as unknown as ImageryProvider;
  const frame = new DrapedFrame(RADAR, () => provider, vi.fn());
  const viewer = {
    scene: { postRender: new Event(), globe: { tilesLoaded: false } },
    camera: { moveEnd: new Event() },
  };
  let settled = 'loading';
  frame.untilLoaded(viewer as unknown as GlobeViewer).then(
    () => {
      settled = 'loaded';
    },
    () => {
      settled = 'failed';
    },
  );
  const request = {} as Request;
  await provider.requestImage(0, 0, 1, request);
  // As the engine does it.
  provider
    .requestImage(1, 0, 1, request)!
    .catch((error) => errorEvent.raiseEvent({ x: 1, y: 0, level: 1, error } as TileProviderError));
  const seen = new Set<string>();
  for (let passedMs = 0; passedMs < 2_000; passedMs += 100) {
    await vi.advanceTimersByTimeAsync(100);
    viewer.scene.postRender.raiseEvent();
    if (passedMs < 900) seen.add(settled);
  }
  expect([...seen, settled]).toEqual(['loading', outcome]);
});
