import { CesiumWidget, EllipsoidTerrainProvider } from '@cesium/engine';
import { expect, test, vi } from 'vitest';
import { hasDrawnTiles } from './drawnTiles.ts';
import { limitTerrainRequests } from './tileRequests.ts';

test('the globe comes back although its coarsest terrain failed at first', async () => {
  document.body.innerHTML = '<div style="width: 200px; height: 150px"></div>';
  const terrainProvider = new EllipsoidTerrainProvider();
  const { requestTileGeometry } = terrainProvider;
  let failures = 0;
  terrainProvider.requestTileGeometry = (...tile) =>
    failures++ < 2 ? Promise.reject(new Error('gone')) : requestTileGeometry.apply(terrainProvider, tile);
  limitTerrainRequests(terrainProvider);

  const viewer = new CesiumWidget(document.querySelector('div')!, {
    baseLayer: false,
    skyAtmosphere: false,
    terrainProvider,
  });
  await vi.waitFor(
    () => expect(viewer.scene.globe.tilesLoaded && hasDrawnTiles(viewer.scene.globe)).toBe(true),
    20_000,
  );
  expect(failures).toBeGreaterThan(2);
  viewer.destroy();
});
