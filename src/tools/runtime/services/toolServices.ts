import { GBFS_CITIES } from '../../../../contract/gbfsSystems.ts';
import { createBackendClient } from '../../../app/serverClient/backendClient.ts';
import { createMapTileClient } from '../../../app/vectorTiles/mapTileClient.ts';
import { createFlightsSource } from '../../../layers/aircraft/sources/flightsSource.ts';
import { createMilitarySource } from '../../../layers/aircraft/sources/militarySource.ts';
import { createAlprSource } from '../../../layers/cameras/alpr/alprSource.ts';
import { createCctvSource } from '../../../layers/cameras/cctv/cctvSource.ts';
import { createEarthquakeSource } from '../../../layers/earthquakes/earthquakeSource.ts';
import { createFirmsSource } from '../../../layers/fires/active/firmsSource.ts';
import { createFirePerimeterSource } from '../../../layers/fires/perimeters/perimeterSources.ts';
import { createCablesSource } from '../../../layers/infrastructure/cables/cablesSource.ts';
import { createInstallationsSource } from '../../../layers/infrastructure/installations/installationsSource.ts';
import { createInfrastructureSource } from '../../../layers/infrastructure/sites/infrastructureSource.ts';
import { createGbfsSource } from '../../../layers/mobility/bikeshare/gbfsSource.ts';
import { createTrafficSource } from '../../../layers/mobility/traffic/trafficSource.ts';
import { createTransitSource } from '../../../layers/mobility/transit/transitSource.ts';
import { createRadioDirectoryClient } from '../../../layers/radio/radioDirectory.ts';
import { createLaunchSource } from '../../../layers/space/missions/launchSource.ts';
import { createSatelliteSource } from '../../../layers/space/satellites/satelliteSource.ts';
import { createVesselsSource } from '../../../layers/vessels/vesselsSource.ts';
import { createCyclonesSource } from '../../../layers/weather/cyclones/cyclonesSource.ts';
import { createWeatherSource } from '../../../layers/weather/imagery/weatherSource.ts';
import { createWindSource } from '../../../layers/weather/wind/windSource.ts';
import { createEventPackLoader } from './eventPackLoader.ts';
import { createGeocodePlaceService } from './geocodeService.ts';
import { createImageryService } from './imageryService.ts';
import { createPlaceSearchService, createRouteService } from './placeServices.ts';

export interface ToolServicesOptions {
  /** Gets paths such as `/api/flights`: outside the page, it must send them to the app's server. */
  fetchImpl: typeof fetch;
  /** The app's absolute address, for links. */
  appUrl: string;
  /** What an embedded panel must show to `panel_request`. Without one, that tool refuses everybody. */
  panelKey?: string;
}

export type ToolServices = ReturnType<typeof createToolServices> & { clock?: { now(): number } };

/** All that the query tools know of the outside world: the layers' own clients, in instances of their own. */
export function createToolServices({ fetchImpl, appUrl, panelKey }: ToolServicesOptions) {
  const http = { fetchImpl };
  const { weather, regional, terrain, summary, features } = createBackendClient(http);
  const mapTiles = createMapTileClient(http);
  return {
    app: { baseUrl: appUrl, fetch: fetchImpl, ...(panelKey !== undefined && { panelKey }) },
    earthquakes: createEarthquakeSource(http),
    fires: createFirmsSource(http),
    launches: createLaunchSource(http),
    aircraft: createFlightsSource(http),
    military: createMilitarySource(http),
    vessels: createVesselsSource({ fetchImpl, origin: () => new URL(appUrl).origin }),
    satellites: createSatelliteSource(http),
    cctv: createCctvSource(http),
    radio: createRadioDirectoryClient(http),
    placeSearch: createPlaceSearchService(http),
    routing: createRouteService(http),
    bikeshare: { systems: GBFS_CITIES, ...createGbfsSource(http) },
    transit: createTransitSource(http),
    traffic: createTrafficSource({ mapTiles, fetchImpl }),
    weather,
    weatherMaps: createWeatherSource(http),
    wind: createWindSource(http),
    imagery: createImageryService(http),
    cables: createCablesSource(http),
    alpr: createAlprSource({ tileFetchImpl: fetchImpl }),
    infrastructure: createInfrastructureSource(http),
    events: createEventPackLoader(http),
    regional,
    terrain,
    summary,
    features,
    cyclones: createCyclonesSource(http),
    perimeters: createFirePerimeterSource(http),
    installations: createInstallationsSource({ mapTiles, fetchImpl }),
    places: createGeocodePlaceService(http),
  };
}
