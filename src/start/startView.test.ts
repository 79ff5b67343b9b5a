import { afterEach, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../engine/globeViewer.ts';
import { flyInToStartView } from './startView.ts';

afterEach(() => vi.useRealTimers());

test.each([
  ['nobody', 1],
  ['somebody', 0],
])('when %s takes the camera during the pause, %i opening flights start', (who, flights) => {
  vi.useFakeTimers();
  const camera = { setView() {}, flyTo: vi.fn() };
  let takeCamera = () => {};
  flyInToStartView({ camera, isDestroyed: () => false } as unknown as GlobeViewer, (listener) => {
    takeCamera = listener;
    return () => {};
  });
  vi.advanceTimersByTime(200);
  if (who === 'somebody') takeCamera();
  vi.runAllTimers();
  expect(camera.flyTo).toHaveBeenCalledTimes(flights);
});
