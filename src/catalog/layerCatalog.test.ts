import { expect, test, vi } from 'vitest';
import { createSurfaceServices } from '../app/ground/surfaceServices.ts';
import type { DataLayer } from '../data/dataLayer.ts';
import { DataManager } from '../data/manager/dataManager.ts';
import type { GlobeViewer } from '../engine/globeViewer.ts';
import { createDefaultSources } from './defaultSources.ts';
import type { LayerInput } from './layerBindings.ts';
import { createDefaultCatalog, resolveControlLayers } from './layerCatalog.ts';

const surface = createSurfaceServices({
  terrainSource: { getHeights: async () => undefined },
  eventTarget: new EventTarget(),
});
const { signal } = new AbortController();

test('the layers that are built register with what they keep, each over those above it', async () => {
  const launches = vi.fn((_: LayerInput): DataLayer => ({ id: 'rocket-launches', name: 'Launches' }));
  const satellites: DataLayer = { id: 'satellites', name: 'Satellites' };
  const bindings = { satellites: () => satellites, 'rocket-launches': launches, 'local-adsb': () => receiver };
  const receiver: DataLayer = { id: 'local-adsb' };
  const catalog = createDefaultCatalog({ signal, surface, bindings, sources: { satellites: undefined } });

  expect(catalog.metadata.map(({ id, disposition }) => [id, disposition])).toEqual([
    ['rocket-launches', 'enabled-only'],
    ['satellites', 'enabled+options'],
    ['local-adsb', 'local-only'],
  ]);
  expect(launches.mock.calls[0]![0]).toMatchObject({ surface, layers: { satellites } });
  expect(() => resolveControlLayers(catalog)).toThrow('Control layer missing from catalog: traffic');

  const manager = new DataManager({} as GlobeViewer, catalog);
  for (const layer of catalog.layers) manager.register(layer);
  expect(manager.finalizeRegistrations(catalog.metadata)).toBe(true);
  expect(await manager.setEnabled('satellites', true)).toBe(false);
  expect(manager.getAll()[0]!.stats.error).toBe('Satellites: data source not configured');
});

test('the page knows what each of its own layers keeps, and builds nothing once it has ended', () => {
  const { layers, metadata } = createDefaultCatalog({ signal, surface });
  expect(metadata.map(({ id }) => id).sort()).toEqual(layers.map(({ id }) => id).sort());
  expect(() => createDefaultCatalog({ signal: AbortSignal.abort(new Error('over')), surface })).toThrow('over');
  expect(() => createDefaultSources({ weathr: undefined } as object)).toThrow('Unknown source: weathr');
});
