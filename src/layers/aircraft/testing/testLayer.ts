import { createTestServices } from '../../../catalog/testing/testServices.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import { createTestGlobe, drawnFrames } from '../../../engine/testing/testGlobe.ts';
import type { AircraftContact, AircraftSnapshotSource } from '../contacts.ts';
import { createFlightsLayer } from '../flights/flightsLayer.ts';
import { createMilitaryRegistry } from '../militaryRegistry.ts';
import { snapshot } from './testFleet.ts';

export interface TestLayerOptions extends Partial<Pick<LayerServices, 'resolveAsset'>> {
  now?: () => number;
  source?: Partial<AircraftSnapshotSource>;
}

/** Live flights on a globe of their own, over ground that is 0 m high everywhere, with a feed that says what it is told. */
export function createTestLayer({ now = Date.now, source, resolveAsset = (path) => path }: TestLayerOptions = {}) {
  const viewer = createTestGlobe({ width: 600, height: 400 });
  const lifetime = new AbortController();
  const militaryRegistry = createMilitaryRegistry();
  let records: readonly AircraftContact[] = [];
  const layer = createFlightsLayer({
    ...createTestServices({ resolveAsset, signal: lifetime.signal }),
    now,
    militaryRegistry,
    source: { getSnapshot: async () => snapshot(now(), [...records]), ...source },
  });

  return {
    viewer,
    layer,
    militaryRegistry,
    /** The feed's next snapshot, applied. */
    async tell(next: readonly AircraftContact[]): Promise<void> {
      records = next;
      await layer.update(viewer);
    },
    /** Waits for so many frames. */
    frames: (count = 1) => drawnFrames(viewer, count),
    end(): void {
      layer.destroy(viewer);
      lifetime.abort();
      viewer.destroy();
    },
  };
}
