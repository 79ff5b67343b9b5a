import { KEY_NAMES, KeyStore } from '../app/keys/keyStore.ts';
import { createMapTileClient } from '../app/vectorTiles/mapTileClient.ts';
import { createFlightsSource } from '../layers/aircraft/sources/flightsSource.ts';
import { createMilitarySource } from '../layers/aircraft/sources/militarySource.ts';
import { createAlprSource } from '../layers/cameras/alpr/alprSource.ts';
import { createCctvSource } from '../layers/cameras/cctv/cctvSource.ts';
import { createEarthquakeSource } from '../layers/earthquakes/earthquakeSource.ts';
import { createFirmsSource } from '../layers/fires/active/firmsSource.ts';
import { createFirePerimeterSource } from '../layers/fires/perimeters/perimeterSources.ts';
import { createRecentImagerySource } from '../layers/imagery/recent/recentImagerySource.ts';
import { createMapillarySource } from '../layers/imagery/street/mapillary/mapillarySource.ts';
import { createCablesSource } from '../layers/infrastructure/cables/cablesSource.ts';
import { createInstallationsSource } from '../layers/infrastructure/installations/installationsSource.ts';
import { createInfrastructureSource } from '../layers/infrastructure/sites/infrastructureSource.ts';
import { createGbfsSource } from '../layers/mobility/bikeshare/gbfsSource.ts';
import { createRouteSource } from '../layers/mobility/directions/routeSource.ts';
import { createTrafficSource } from '../layers/mobility/traffic/trafficSource.ts';
import { createTransitSource } from '../layers/mobility/transit/transitSource.ts';
import { createRadioDirectoryClient } from '../layers/radio/radioDirectory.ts';
import { createLaunchSource } from '../layers/space/missions/launchSource.ts';
import { createSatelliteSource } from '../layers/space/satellites/satelliteSource.ts';
import { createVesselsSource } from '../layers/vessels/vesselsSource.ts';
import { createCyclonesSource } from '../layers/weather/cyclones/cyclonesSource.ts';
import { createWeatherSource } from '../layers/weather/imagery/weatherSource.ts';
import { createWindSource } from '../layers/weather/wind/windSource.ts';

/** The page's own client for every feed, by source key. A new feed is one line here. */
function createOwnSources() {
  /** Roads and military land come in the same tiles. */
  const mapTiles = createMapTileClient();
  return {
    flights: createFlightsSource(),
    military: createMilitarySource(),
    vessels: createVesselsSource(),
    satellites: createSatelliteSource(),
    launches: createLaunchSource(),
    cctv: createCctvSource(),
    alpr: createAlprSource(),
    mapillary: createMapillarySource({ token: new KeyStore().getKey(KEY_NAMES.MAPILLARY) }),
    'recent-imagery': createRecentImagerySource(),
    earthquakes: createEarthquakeSource(),
    traffic: createTrafficSource({ mapTiles }),
    transit: createTransitSource(),
    bikeshare: createGbfsSource(),
    directions: createRouteSource(),
    installations: createInstallationsSource({ mapTiles }),
    infrastructure: createInfrastructureSource(),
    radio: createRadioDirectoryClient(),
    cables: createCablesSource(),
    weather: createWeatherSource(),
    wind: createWindSource(),
    cyclones: createCyclonesSource(),
    firms: createFirmsSource(),
    'fire-perimeters': createFirePerimeterSource(),
  };
}

export type AppSources = ReturnType<typeof createOwnSources>;

/** A source given as undefined counts as not configured, and its layers say so. */
export type SourceOverrides = Partial<AppSources>;

export function createDefaultSources(overrides: SourceOverrides = {}): Partial<AppSources> {
  if (overrides === null || typeof overrides !== 'object' || Array.isArray(overrides)) {
    throw new TypeError('Source overrides must be an object');
  }
  const own = createOwnSources();
  const unknown = Object.keys(overrides).find((key) => !Object.hasOwn(own, key));
  if (unknown !== undefined) throw new TypeError(`Unknown source: ${unknown}`);
  return { ...own, ...overrides };
}
