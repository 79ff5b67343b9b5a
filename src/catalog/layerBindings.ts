import type { DataLayer } from '../data/dataLayer.ts';
import type { LayerServices } from '../data/layerServices.ts';
import { createFlightsLayer } from '../layers/aircraft/flights/flightsLayer.ts';
import { createLocalAdsbLayer } from '../layers/aircraft/local/localAdsbLayer.ts';
import { createMilitaryFlightsLayer } from '../layers/aircraft/military/militaryLayer.ts';
import type { MilitaryRegistry } from '../layers/aircraft/militaryRegistry.ts';
import { createAlprLayer } from '../layers/cameras/alpr/alprLayer.ts';
import { createCctvLayer } from '../layers/cameras/cctv/cctvLayer.ts';
import { createEarthquakesLayer } from '../layers/earthquakes/earthquakesLayer.ts';
import { createFirmsLayer } from '../layers/fires/active/firmsLayer.ts';
import { createFirePerimetersLayer } from '../layers/fires/perimeters/firePerimetersLayer.ts';
import { createBhoteKoshiEventLayer } from '../layers/flood/event/floodEventLayer.ts';
import { type BoundaryResolver, createBhoteKoshiLocatorLayer } from '../layers/flood/locator/locatorLayer.ts';
import { createGlobalContextLayer } from '../layers/globalContext/globalContextLayer.ts';
import { createRecentImageryLayer } from '../layers/imagery/recent/recentImageryLayer.ts';
import { createStreetLevelLayer } from '../layers/imagery/street/streetLevelLayer.ts';
import { createCablesLayer } from '../layers/infrastructure/cables/cablesLayer.ts';
import { createInstallationsLayer } from '../layers/infrastructure/installations/installationsLayer.ts';
import { createLocalGeoJsonLinesLayer } from '../layers/infrastructure/sites/siteLayers.ts';
import { createBikeshareLayer } from '../layers/mobility/bikeshare/bikeshareLayer.ts';
import { createDirectionsLayer } from '../layers/mobility/directions/directionsLayer.ts';
import { createTrafficLayer } from '../layers/mobility/traffic/trafficLayer.ts';
import { createTransitLayer } from '../layers/mobility/transit/transitLayer.ts';
import { createRadioLayer } from '../layers/radio/radioLayer.ts';
import { createRocketMissionLayer } from '../layers/space/missions/missionsLayer.ts';
import { createSatellitesLayer, type SatellitesLayer } from '../layers/space/satellites/satellitesLayer.ts';
import { createAisVesselsLayer } from '../layers/vessels/vesselsLayer.ts';
import { createCycloneLayer } from '../layers/weather/cyclones/cycloneLayer.ts';
import { createWeatherImageryLayer } from '../layers/weather/imagery/weatherImageryLayer.ts';
import type { WeatherClock } from '../layers/weather/weatherClock.ts';
import { createWindLayer } from '../layers/weather/wind/windLayer.ts';
import { contactSonar } from '../overlay/sonar/sonarActivity.ts';
import type { AppSources } from './defaultSources.ts';

export interface LayerInput extends LayerServices {
  readonly sources: AppSources;
  readonly layers: BuiltLayers;
  readonly weatherClock: WeatherClock;
  /** Which aircraft are military, so that only one layer shows each. */
  readonly militaryRegistry: MilitaryRegistry;
  readonly nepalBoundaryResolver?: BoundaryResolver;
}

/** The layers built so far. Add a layer here, with its type, when a later one needs it. */
export interface BuiltLayers {
  readonly [layerId: string]: DataLayer;
  readonly satellites: SatellitesLayer;
}

export type LayerBindings = Readonly<Record<string, (input: LayerInput) => DataLayer>>;

/**
 * Every layer, in the order in which they are registered. A new one is one line here:
 *
 *     tides: (input) => createTidesLayer({ ...input, source: input.sources.tides }),
 */
export const LAYER_BINDINGS: LayerBindings = {
  'bhote-koshi-2026': (input) => createBhoteKoshiEventLayer(input),
  'bhote-koshi-locator': (input) =>
    createBhoteKoshiLocatorLayer({ ...input, boundaryResolver: input.nepalBoundaryResolver }),
  flights: (input) => createFlightsLayer({ ...input, source: input.sources.flights }),
  military: (input) => createMilitaryFlightsLayer({ ...input, source: input.sources.military }),
  'local-adsb': (input) =>
    createLocalAdsbLayer({
      ...input,
      enrichment: input.sources.flights,
      displayParams: input.layers.flights?.getParams,
    }),
  earthquakes: (input) => createEarthquakesLayer({ ...input, source: input.sources.earthquakes }),
  'fire-perimeters': (input) => createFirePerimetersLayer({ ...input, source: input.sources['fire-perimeters'] }),
  'alpr-cameras': (input) => createAlprLayer({ ...input, source: input.sources.alpr }),
  'street-level': createStreetLevelLayer,
  satellites: (input) => createSatellitesLayer({ ...input, source: input.sources.satellites }),
  'rocket-launches': (input) =>
    createRocketMissionLayer({
      ...input,
      sonar: contactSonar,
      source: input.sources.launches,
      satellites: input.layers.satellites,
    }),
  traffic: (input) => createTrafficLayer({ ...input, source: input.sources.traffic }),
  cctv: (input) => createCctvLayer({ ...input, source: input.sources.cctv }),
  radio: (input) => createRadioLayer({ ...input, source: input.sources.radio }),
  transit: (input) => createTransitLayer({ ...input, source: input.sources.transit }),
  bikeshare: (input) => createBikeshareLayer({ ...input, source: input.sources.bikeshare }),
  directions: (input) => createDirectionsLayer({ ...input, source: input.sources.directions }),
  'recent-imagery': (input) => createRecentImageryLayer({ ...input, source: input.sources['recent-imagery'] }),
  'ais-live-vessels': (input) => createAisVesselsLayer({ ...input, source: input.sources.vessels }),
  'military-installations': (input) => createInstallationsLayer({ ...input, source: input.sources.installations }),
  'military-awareness': (input) => createGlobalContextLayer(input),
  wind: ({ sources, weatherClock }) => createWindLayer({ source: sources.wind, clock: weatherClock }),
  'weather-radar': ({ sources, weatherClock, navigation }) =>
    createWeatherImageryLayer({ navigation, id: 'weather-radar', source: sources.weather, clock: weatherClock }),
  'weather-satellite': ({ sources, weatherClock, navigation }) =>
    createWeatherImageryLayer({ navigation, id: 'weather-satellite', source: sources.weather, clock: weatherClock }),
  'weather-lightning': ({ sources, weatherClock, navigation }) =>
    createWeatherImageryLayer({ navigation, id: 'weather-lightning', source: sources.weather, clock: weatherClock }),
  'weather-cyclones': (input) => createCycloneLayer({ ...input, source: input.sources.cyclones }),
  'local-datacenters': (input) =>
    createLocalGeoJsonLinesLayer('local-datacenters', { ...input, source: input.sources.infrastructure }),
  'local-dams': (input) =>
    createLocalGeoJsonLinesLayer('local-dams', { ...input, source: input.sources.infrastructure }),
  'telegeography-submarine-cables': (input) => createCablesLayer({ ...input, source: input.sources.cables }),
  'local-firms': (input) => createFirmsLayer({ ...input, source: input.sources.firms }),
};
