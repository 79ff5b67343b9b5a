import { expect, test } from 'vitest';
import { createSurfaceServices } from '../app/ground/surfaceServices.ts';
import { DataManager } from '../data/manager/dataManager.ts';
import type { GlobeViewer } from '../engine/globeViewer.ts';
import { createDefaultSources } from './defaultSources.ts';
import { createDefaultCatalog, resolveControlLayers } from './layerCatalog.ts';

const surface = createSurfaceServices({
  terrainSource: { getHeights: async () => undefined },
  eventTarget: new EventTarget(),
});
const { signal } = new AbortController();
/**
 * Clearing goes through this order backwards, so that a layer is off before those that it builds upon. A layer that
 * isn't listed may stand anywhere.
 */
const ORDERED_LAYERS =
  `bhote-koshi-2026 bhote-koshi-locator flights military local-adsb earthquakes fire-perimeters alpr-cameras
  street-level satellites rocket-launches traffic cctv radio transit bikeshare directions recent-imagery
  ais-live-vessels military-installations military-awareness wind weather-radar weather-satellite weather-lightning
  weather-cyclones local-datacenters local-dams telegeography-submarine-cables local-firms`.split(/\s+/);

test('the layers register in their order, and one without a source says so', async () => {
  const catalog = createDefaultCatalog({ signal, surface, sources: { satellites: undefined } });
  const manager = new DataManager({} as GlobeViewer, catalog);
  for (const layer of catalog.layers) manager.register(layer);
  expect(manager.finalizeRegistrations(catalog.metadata)).toBe(true);
  expect([...manager.layers.keys()].filter((id) => ORDERED_LAYERS.includes(id))).toEqual(ORDERED_LAYERS);
  expect(resolveControlLayers(catalog).military).toBe(manager.layers.get('military')!.module);

  expect(await manager.setEnabled('satellites', true)).toBe(false);
  const satellites = manager.getAll().find(({ id }) => id === 'satellites');
  expect(satellites!.stats.error).toBe('Satellites: data source not configured');
});

test('a missing layer, an ended page and a misspelt source stop the start', () => {
  expect(() => resolveControlLayers({ get: () => undefined })).toThrow('Control layer missing from catalog: traffic');
  expect(() => createDefaultCatalog({ signal: AbortSignal.abort(new Error('over')), surface })).toThrow('over');
  expect(() => createDefaultSources({ weathr: undefined } as object)).toThrow('Unknown source: weathr');
});
