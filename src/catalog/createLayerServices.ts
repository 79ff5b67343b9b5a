import { credits } from '../app/credits/dataCredits.ts';
import { geoid } from '../app/ground/geoid.ts';
import { navigation } from '../app/navigation.ts';
import { renderGovernor } from '../app/renderGovernor.ts';
import type { LayerServices } from '../data/layerServices.ts';
import { globeClicks } from '../overlay/picking/globeClicks.ts';
import { pickOwners } from '../overlay/picking/pickOwners.ts';
import { pointerOwnership } from '../overlay/picking/pointerOwnership.ts';
import { entityContext } from '../overlay/selection/entityContext.ts';
import { tr3bRegistry } from '../overlay/selection/tr3bRegistry.ts';
import { trackedCamera } from '../overlay/selection/trackedCamera.ts';
import { trackedReadout } from '../overlay/selection/trackedReadout.ts';
import { markSourcesChanged } from '../overlay/sourceChanges.ts';
import { focusDeemphasis } from '../overlay/sprites/focusDeemphasis.ts';
import { spriteOrder } from '../overlay/sprites/spriteOrder.ts';
import { trails } from '../overlay/sprites/trails.ts';
import { worldOverlayHost } from '../overlay/world/worldOverlay.ts';

/** The page's own services for its layers. */
export function createLayerServices({
  surface,
  signal,
  resolveAsset = fromPageOrigin,
}: Pick<LayerServices, 'surface' | 'signal'> & Partial<Pick<LayerServices, 'resolveAsset'>>): LayerServices {
  return Object.freeze({
    surface,
    geoid,
    render: renderGovernor,
    overlay: worldOverlayHost,
    clicks: globeClicks,
    picking: pickOwners,
    pointer: pointerOwnership,
    context: entityContext,
    navigation,
    camera: trackedCamera,
    readout: trackedReadout,
    sprites: spriteOrder,
    trails,
    focus: focusDeemphasis,
    aircraftPresentation: tr3bRegistry,
    credits,
    markSourcesChanged,
    resolveAsset,
    signal,
  });
}

function fromPageOrigin(path: string): string {
  return `/${path.replace(/^\/+/, '')}`;
}
