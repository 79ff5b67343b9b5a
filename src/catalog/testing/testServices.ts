import { createSurfaceServices } from '../../app/ground/surfaceServices.ts';
import type { LayerServices } from '../../data/layerServices.ts';
import type { WorldOverlayEntry } from '../../overlay/worldOverlayEntry.ts';
import { createLayerServices } from '../createLayerServices.ts';

/** The page's own services, over ground and a sea that are 0 m high everywhere. */
export function createTestServices(overrides: Partial<LayerServices> = {}): LayerServices {
  const { signal = new AbortController().signal } = overrides;
  const surface = createSurfaceServices({
    terrainSource: { getHeights: async (points) => points.map(() => ({ ellipsoid: 0, elevation: 0, geoid: 0 })) },
    eventTarget: globalThis.window ?? new EventTarget(),
    signal,
  });
  return {
    ...createLayerServices({ surface, signal }),
    geoid: {
      ensureGeoidReady: async () => {},
      geoidHeight: () => 0,
      orthometricToEllipsoidal: (heightM) => heightM,
      ellipsoidalToMslDisplayM: (heightM) => heightM,
    },
    ...overrides,
  };
}

/** An overlay that paints nothing, and tells what each source has published. */
export function createTestOverlay() {
  const entries = new Map<string, readonly WorldOverlayEntry[]>();
  const overlay: LayerServices['overlay'] = {
    ...createTestServices().overlay,
    setEntries: (sourceId, next) => void entries.set(sourceId, [...next]),
    setVisible: () => {},
    clearSource: (sourceId) => entries.delete(sourceId),
  };
  return { overlay, entriesOf: (sourceId: string) => entries.get(sourceId) ?? [] };
}
