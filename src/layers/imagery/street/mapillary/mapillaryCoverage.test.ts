import { Event } from '@cesium/engine';
import { afterEach, expect, test, vi } from 'vitest';
import { createMapillaryCoverage } from './mapillaryCoverage.ts';

vi.mock('./wantedTiles.ts', () => ({ wantedTiles: () => [{ z: 14, x: 1, y: 1 }] }));
afterEach(() => void vi.useRealTimers());

test('a failing tile is asked for again every 15 seconds while the camera moves, and once it rests', async () => {
  vi.useFakeTimers();
  const camera = { changed: new Event(), moveEnd: new Event() };
  const scene = { postRender: new Event(), globe: { tileLoadProgressEvent: new Event() } };
  const getTile = vi.fn().mockRejectedValue(new Error('Bad gateway'));
  const services = { render: { governorRequestRender() {} } };
  const context = { services, notify() {}, meshSampler: { onSampled: () => () => {} } };
  const isConfigured = () => true;
  const options = { viewer: { camera, scene }, context, source: { getTile }, isConfigured, selectedId: () => null };
  const coverage = createMapillaryCoverage(options as never);
  coverage.refresh();
  for (let seconds = 0; seconds < 50; seconds += 0.1) {
    camera.changed.raiseEvent(1);
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(getTile).toHaveBeenCalledTimes(4);
  camera.moveEnd.raiseEvent();
  expect(getTile).toHaveBeenCalledTimes(5);
  coverage.destroy();
});
