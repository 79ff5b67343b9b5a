import { createSurfaceServices } from '../../../app/ground/surfaceServices.ts';
import { renderGovernor } from '../../../app/renderGovernor.ts';
import { createGlobeViewer } from '../../../app/viewer/createViewer.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import { globeClicks } from '../../../overlay/picking/globeClicks.ts';
import { pickOwners } from '../../../overlay/picking/pickOwners.ts';
import { pointerOwnership } from '../../../overlay/picking/pointerOwnership.ts';
import { entityContext } from '../../../overlay/selection/entityContext.ts';
import { tr3bRegistry } from '../../../overlay/selection/tr3bRegistry.ts';
import { trackedCamera } from '../../../overlay/selection/trackedCamera.ts';
import { trackedReadout } from '../../../overlay/selection/trackedReadout.ts';
import { aircraftRecession } from '../../../overlay/sprites/aircraftRecession.ts';
import { focusDeemphasis } from '../../../overlay/sprites/focusDeemphasis.ts';
import { spriteOrder } from '../../../overlay/sprites/spriteOrder.ts';
import { trails } from '../../../overlay/sprites/trails.ts';
import { worldOverlayHost } from '../../../overlay/world/worldOverlay.ts';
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
  document.body.innerHTML = `
    <div id="globe" style="position: absolute; inset: 0 auto auto 0; width: 600px; height: 400px"></div>
    <div id="credits"></div>`;
  const viewer = createGlobeViewer({
    container: document.querySelector<HTMLElement>('#globe')!,
    creditContainer: document.querySelector<HTMLElement>('#credits')!,
  });
  const lifetime = new AbortController();
  const surface = createSurfaceServices({
    terrainSource: { getHeights: async (points) => points.map(() => ({ ellipsoid: 0, elevation: 0, geoid: 0 })) },
    signal: lifetime.signal,
  });
  const militaryRegistry = createMilitaryRegistry();
  let records: readonly AircraftContact[] = [];
  const layer = createFlightsLayer({
    surface,
    geoid: {
      ensureGeoidReady: async () => {},
      geoidHeight: () => 0,
      orthometricToEllipsoidal: (heightM) => heightM,
      ellipsoidalToMslDisplayM: (heightM) => heightM,
    },
    render: renderGovernor,
    overlay: worldOverlayHost,
    clicks: globeClicks,
    picking: pickOwners,
    pointer: pointerOwnership,
    context: entityContext,
    camera: trackedCamera,
    readout: trackedReadout,
    sprites: spriteOrder,
    trails,
    focus: focusDeemphasis,
    recession: aircraftRecession,
    aircraftPresentation: tr3bRegistry,
    resolveAsset,
    signal: lifetime.signal,
    now,
    militaryRegistry,
    source: { getSnapshot: async () => snapshot(now(), [...records]), ...source },
  });

  return {
    viewer,
    layer,
    militaryRegistry,
    /** The feed's next picture, applied. */
    async tell(next: readonly AircraftContact[]): Promise<void> {
      records = next;
      await layer.update(viewer);
    },
    /** Waits for so many frames. */
    async frames(count = 1): Promise<void> {
      for (let i = 0; i < count; i++) {
        await new Promise<void>((resolve) => {
          const remove = viewer.scene.postRender.addEventListener(() => {
            remove();
            resolve();
          });
          viewer.scene.requestRender();
        });
      }
    },
    end(): void {
      layer.destroy(viewer);
      lifetime.abort();
      viewer.destroy();
    },
  };
}
