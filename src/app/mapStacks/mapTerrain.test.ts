import type { TerrainProvider } from '@cesium/engine';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { MapTerrain } from './mapTerrain.ts';

const [flat, real] = ['flat', 'real'] as unknown as TerrainProvider[];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('flat ground gives way once the terrain server answers, however late', async () => {
  const viewer = {} as GlobeViewer;
  const terrain = new MapTerrain(viewer);
  const retry = vi.fn().mockRejectedValueOnce(new Error('down')).mockResolvedValueOnce(real);
  terrain.show('keyless', { provider: flat!, retry });
  await vi.advanceTimersByTimeAsync(30_000);
  expect(viewer.terrainProvider).toBe(flat);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(viewer.terrainProvider).toBe(real);
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(retry).toHaveBeenCalledTimes(2);
});

test('a late answer changes nothing once other ground is shown', async () => {
  const viewer = {} as GlobeViewer;
  const terrain = new MapTerrain(viewer);
  let answer = (_: TerrainProvider) => {};
  terrain.show('keyless', { provider: flat!, retry: () => new Promise((resolve) => (answer = resolve)) });
  await vi.advanceTimersByTimeAsync(30_000);
  const other = {} as TerrainProvider;
  terrain.show('world', { provider: other });
  answer(real!);
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(viewer.terrainProvider).toBe(other);
});
