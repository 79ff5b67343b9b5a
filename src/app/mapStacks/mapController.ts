import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { governorRequestRender } from '../renderGovernor.ts';
import { MapStackController, type MapStackControllerOptions } from './mapStackController.ts';
import { createMapStackRegistry, type MapStackRegistryOptions } from './mapStackRegistry.ts';

declare global {
  interface Window {
    /** The browser key of the map stacks and of the place search. */
    __GOOGLE_MAPS_API_KEY__?: string;
  }
}

export type MapControllerOptions = Omit<MapStackRegistryOptions, 'googleApiKey'> &
  Partial<Omit<MapStackControllerOptions, 'registry'>>;

/** The map-stack controller over this application's five stacks. */
export class MapController extends MapStackController {
  constructor(viewer: GlobeViewer, options: MapControllerOptions = {}) {
    const registry = createMapStackRegistry({ ...options, googleApiKey: window.__GOOGLE_MAPS_API_KEY__ });
    super(viewer, {
      initialStack: options.googleTileset ? 'photoreal' : registry.defaultId,
      ...options,
      registry,
      requestRender: governorRequestRender,
    });
  }
}
