import type { SurfaceServices } from '../app/ground/surfaceServices.ts';
import { type AvailabilityLookup, createSourceCatalog } from '../app/sources/sourceCatalog.ts';
import type { DataLayer } from '../data/dataLayer.ts';
import { LAYER_STATE_REGISTRY } from '../data/layerState/registry.ts';
import type { TrackingLayers } from '../data/links/navigationCoordinator.ts';
import type { SerializationEntry } from '../data/manager/dataManager.ts';
import { createMilitaryRegistry } from '../layers/aircraft/militaryRegistry.ts';
import { createWeatherClock, type WeatherClock } from '../layers/weather/weatherClock.ts';
import { createLayerServices } from './createLayerServices.ts';
import { type AppSources, createDefaultSources, type SourceOverrides } from './defaultSources.ts';
import { type BuiltLayers, LAYER_BINDINGS, type LayerInput } from './layerBindings.ts';

/** Every data layer of the page, and how its state is saved. */
export interface LayerCatalog {
  /** In registration order. */
  readonly layers: readonly DataLayer[];
  /** One entry a layer; the data manager refuses to start with more or fewer. */
  readonly metadata: readonly SerializationEntry[];
  get(layerId: string): DataLayer | undefined;
  readonly getSourceAvailability: AvailabilityLookup;
  /** The time that radar, clouds and lightning all show. */
  readonly weatherClock: WeatherClock;
}

/** How each layer's state is saved. The user's own receiver is private, so its state is never shared or stored. */
const LAYER_SERIALIZATION_REGISTRY: readonly SerializationEntry[] = Object.freeze([
  ...LAYER_STATE_REGISTRY,
  Object.freeze({ id: 'local-adsb', disposition: 'local-only' as const }),
]);

export interface CatalogOptions {
  /** Aborts when the application is destroyed. */
  signal: AbortSignal;
  surface: SurfaceServices;
  sources?: SourceOverrides;
  nepalBoundaryResolver?: LayerInput['nepalBoundaryResolver'];
}

/** Builds every layer over its source. */
export function createDefaultCatalog({
  signal,
  surface,
  sources: overrides,
  nepalBoundaryResolver,
}: CatalogOptions): LayerCatalog {
  signal.throwIfAborted();
  const sourceCatalog = createSourceCatalog<AppSources>(createDefaultSources(overrides));
  const { sources } = sourceCatalog;
  const militaryRegistry = createMilitaryRegistry();
  if (sources.military) militaryRegistry.configureSource(sources.military, { signal });

  const weatherClock = createWeatherClock();
  signal.addEventListener('abort', weatherClock.destroy, { once: true });

  const layers = {} as BuiltLayers; // filled in the order of the list
  const input = {
    ...createLayerServices({ surface, signal }),
    sources,
    militaryRegistry,
    weatherClock,
    nepalBoundaryResolver,
    layers,
  };
  for (const [id, create] of Object.entries(LAYER_BINDINGS)) Object.assign(layers, { [id]: create(input) });
  const built = Object.values(layers);
  return Object.freeze({
    layers: Object.freeze(built),
    metadata: LAYER_SERIALIZATION_REGISTRY,
    get: (layerId: string) => (Object.hasOwn(layers, layerId) ? layers[layerId] : undefined),
    getSourceAvailability: sourceCatalog.createAvailabilityLookup(built),
    weatherClock,
  });
}

/** The layers that the page's controls speak to directly. */
const CONTROL_LAYER_IDS = [
  'traffic',
  'flights',
  'military',
  'satellites',
  'cctv',
  'street-level',
  'radio',
  'bikeshare',
  'transit',
  'ais-live-vessels',
  'military-awareness',
  'military-installations',
  'rocket-launches',
  'local-adsb',
] as const;

export type ControlLayers = TrackingLayers & { readonly [Id in (typeof CONTROL_LAYER_IDS)[number]]?: DataLayer };

/** Answers them by their ids. */
export function resolveControlLayers(catalog: Pick<LayerCatalog, 'get'>): ControlLayers {
  const layers = CONTROL_LAYER_IDS.map((id) => {
    const layer = catalog.get(id);
    if (!layer) throw new Error(`Control layer missing from catalog: ${id}`);
    return [id, layer];
  });
  return Object.fromEntries(layers);
}
