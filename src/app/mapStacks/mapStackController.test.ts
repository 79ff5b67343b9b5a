import { type Cesium3DTileset, Event, GeographicTilingScheme, type ImageryProvider } from '@cesium/engine';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { limitImageryRequests } from '../../engine/tileRequests.ts';
import type { MapSource } from './mapSources.ts';
import { MapStackController } from './mapStackController.ts';

beforeEach(() => vi.stubGlobal('navigator', { onLine: true }));
afterEach(() => vi.unstubAllGlobals());

/** Google 3D, Esri, and an OSM that doesn't answer, over a globe that draws nothing. */
function openMaps({ hasTiles = true } = {}) {
  const tilingScheme = new GeographicTilingScheme();
  const { rectangle } = tilingScheme;
  function createImagery(): ImageryProvider {
    const requestImage = () => Promise.reject(new Error('refused'));
    const provider = { tilingScheme, rectangle, errorEvent: new Event(), requestImage } as unknown as ImageryProvider;
    limitImageryRequests(provider);
    return provider;
  }
  const esri = createImagery();
  const tileset = hasTiles ? ({ show: true } as Cesium3DTileset) : null;
  const globe = { show: !hasTiles, tileLoadProgressEvent: new Event() };
  const viewer = { scene: { globe, requestRender() {} }, imageryLayers: { add() {}, remove() {} } };
  const source = (id: string, details: Partial<MapSource>): MapSource => ({
    descriptor: { id, label: id, shortLabel: id, kind: id, requiresIon: false },
    ...details,
  });
  const controller = new MapStackController(viewer as unknown as GlobeViewer, {
    registry: {
      defaultId: 'esri-imagery',
      unknownId: 'photoreal',
      recoveryId: hasTiles ? 'photoreal' : null,
      state: {},
      builtInImagery: async () => createImagery(),
      sources: [
        source('photoreal', { available: hasTiles, tileset }),
        source('esri-imagery', {
          imagery: async () => esri,
          tileFailureFallback: { id: 'osm', threshold: 2, message: 'using OSM' },
        }),
        source('osm', { imagery: () => Promise.reject(new Error('no answer')) }),
      ],
    },
    initialStack: 'photoreal',
    wantedStack: 'photoreal',
  });
  return { controller, esri, globe, maps: () => [controller.getActiveId(), controller.getWantedId()] };
}

test('the wanted map outlives whatever stands in for it or borrows its place', async () => {
  const keyRefused = openMaps({ hasTiles: false });
  await keyRefused.controller.setStack('esri-imagery', { isChoice: false });
  expect(keyRefused.maps()).toEqual(['esri-imagery', 'photoreal']);

  const silentServers = openMaps({ hasTiles: false });
  await silentServers.controller.setStack('osm');
  expect([silentServers.controller.getPhase(), silentServers.controller.getWantedId()]).toEqual(['missing', 'osm']);

  const { controller, maps } = openMaps();
  const hold = controller.acquireImageryComparison({ switchPolicy: 'esri' });
  await hold.ready;
  expect(maps()).toEqual(['esri-imagery', 'photoreal']);
  await hold.release();
  await controller.setStack('esri-imagery');
  await controller.setStack('osm');
  expect(maps()).toEqual(['photoreal', 'esri-imagery']);
});

test('the 3D tiles that take over from two dead maps stay in sight', async () => {
  const { controller, esri, globe, maps } = openMaps();
  await controller.setStack('esri-imagery');
  for (let tile = 0; tile < 6; tile++) await esri.requestImage(tile, 0, 3)?.catch(() => {});
  esri.errorEvent.raiseEvent({});
  await vi.waitFor(() => expect(maps()[0]).toBe('photoreal'));
  await new Promise((resolve) => setTimeout(resolve));
  expect(globe.show).toBe(false);
});
