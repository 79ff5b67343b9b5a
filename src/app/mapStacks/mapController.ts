import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { governorRequestRender } from '../renderGovernor.ts';
import { MapSourceController, type MapSourceControllerOptions } from './mapSourceController.ts';
import { createMapStackRegistry, type MapStackRegistryOptions } from './mapStackRegistry.ts';

declare global {
  interface Window {
    /** The browser key of the map stacks and of the place search. */
    __GOOGLE_MAPS_API_KEY__?: string;
  }
}

export type MapControllerOptions = Omit<MapStackRegistryOptions, 'googleApiKey'> &
  Partial<Omit<MapSourceControllerOptions, 'registry'>>;

/** The map-source controller over this application's five stacks. */
export class MapController extends MapSourceController {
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
