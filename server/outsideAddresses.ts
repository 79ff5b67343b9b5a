import { CAMERA_ADDRESSES } from './feeds/cameras/addresses.ts';
import { GBFS_ADDRESSES, TRANSIT_ADDRESSES } from './feeds/mobility/addresses.ts';

/** An outside service that this server calls. */
export interface OutsideService {
  /** Environment variable that replaces the address; set but empty, it switches the service off. */
  readonly setting: string;
  /** Without a slash at the end. */
  readonly url: string;
  /** Its name in messages to the user. */
  readonly title: string;
  /** Maximum number of concurrent calls. */
  readonly atOnce?: number;
  /** Shortest time from the start of one call to the start of the next. */
  readonly spacingMs?: number;
  /** Calls beyond this many in any minute are refused at once, so callers get the last copy. */
  readonly perMinute?: number;
  /** Further hosts that it may redirect to, over HTTPS: `cdn.example.org` or `*.example.org`. */
  readonly redirectHosts?: readonly string[];
}

/** Every service has one queue and one pause, whichever feeds use it. */
export const OUTSIDE_ADDRESSES = {
  overpass: { setting: 'ZLM_OVERPASS_URL', url: 'https://overpass-api.de/api', title: 'Overpass', atOnce: 2 },
  terrainHeights: {
    setting: 'ZLM_TERRAIN_HEIGHTS_URL',
    url: 'https://terrain.reearth.land',
    title: 'Re:Earth Terrain',
    atOnce: 2,
  },
  naturalEarth: {
    setting: 'ZLM_NATURAL_EARTH_URL',
    url: 'https://raw.githubusercontent.com/nvkelso/natural-earth-vector/master/geojson',
    title: 'Natural Earth',
  },
  submarineCables: {
    setting: 'ZLM_SUBMARINE_CABLES_URL',
    url: 'https://www.submarinecablemap.com/api/v3',
    title: 'TeleGeography',
  },
  radioBrowser: { setting: 'ZLM_RADIO_BROWSER_URL', url: 'https://de1.api.radio-browser.info', title: 'Radio Browser' },
  /** The name of whichever of its servers are running. */
  anyRadioBrowser: {
    setting: 'ZLM_ANY_RADIO_BROWSER_URL',
    url: 'https://all.api.radio-browser.info',
    title: 'Every server of Radio Browser',
  },
  dataSf: { setting: 'ZLM_DATA_SF_URL', url: 'https://data.sfgov.org/resource', title: 'DataSF' },
  nominatim: {
    setting: 'ZLM_NOMINATIM_URL',
    url: 'https://nominatim.openstreetmap.org',
    title: 'Nominatim',
    atOnce: 1,
    spacingMs: 1000,
  },
  osrm: { setting: 'ZLM_OSRM_URL', url: 'https://routing.openstreetmap.de', title: 'The router', spacingMs: 1000 },
  googleGeocoding: {
    setting: 'ZLM_GOOGLE_GEOCODING_URL',
    url: 'https://maps.googleapis.com/maps/api/geocode',
    title: "Google's geocoder",
  },
  googlePlaces: { setting: 'ZLM_GOOGLE_PLACES_URL', url: 'https://places.googleapis.com/v1', title: 'Google Places' },
  ...CAMERA_ADDRESSES,
  openMeteo: { setting: 'ZLM_OPEN_METEO_URL', url: 'https://api.open-meteo.com', title: 'Open-Meteo' },
  googleNews: { setting: 'ZLM_GOOGLE_NEWS_URL', url: 'https://news.google.com/rss', title: 'Google News' },
  gdelt: {
    setting: 'ZLM_GDELT_URL',
    url: 'https://api.gdeltproject.org/api/v2',
    title: 'GDELT',
    atOnce: 1,
    spacingMs: 5000,
  },
  openAi: { setting: 'ZLM_OPENAI_URL', url: 'https://api.openai.com/v1', title: 'OpenAI' },
  googleOauth: { setting: 'ZLM_GOOGLE_OAUTH_URL', url: 'https://oauth2.googleapis.com', title: 'Google sign-in' },
  openSky: { setting: 'ZLM_OPENSKY_URL', url: 'https://opensky-network.org/api', title: 'OpenSky' },
  openSkyAuth: {
    setting: 'ZLM_OPENSKY_AUTH_URL',
    url: 'https://auth.opensky-network.org/auth/realms/opensky-network/protocol/openid-connect',
    title: 'OpenSky sign-in',
  },
  adsbLol: { setting: 'ZLM_ADSB_LOL_URL', url: 'https://api.adsb.lol', title: 'adsb.lol', atOnce: 2, perMinute: 6 },
  adsbLolTraces: { setting: 'ZLM_ADSB_LOL_TRACES_URL', url: 'https://adsb.lol/data/traces', title: 'adsb.lol traces' },
  aisStream: { setting: 'ZLM_AISSTREAM_URL', url: 'wss://stream.aisstream.io/v0/stream', title: 'AISStream' },
  adsbdb: { setting: 'ZLM_ADSBDB_URL', url: 'https://api.adsbdb.com/v0', title: 'adsbdb', atOnce: 4, spacingMs: 125 },
  celestrak: { setting: 'ZLM_CELESTRAK_URL', url: 'https://celestrak.org', title: 'CelesTrak', atOnce: 2 },
  launchLibrary: {
    setting: 'ZLM_LAUNCH_LIBRARY_URL',
    url: 'https://ll.thespacedevs.com/2.3.0',
    title: 'Launch Library 2',
  },
  nowCoast: {
    setting: 'ZLM_NOWCOAST_URL',
    url: 'https://nowcoast.noaa.gov/geoserver/observations',
    title: 'NOAA nowCOAST',
    atOnce: 6,
  },
  ncepRadar: {
    setting: 'ZLM_NCEP_RADAR_URL',
    url: 'https://opengeo.ncep.noaa.gov/geoserver/conus',
    title: 'NOAA NCEP',
    atOnce: 4,
  },
  gfs: { setting: 'ZLM_GFS_URL', url: 'https://noaa-gfs-bdp-pds.s3.amazonaws.com', title: 'NOAA GFS' },
  ifs: { setting: 'ZLM_IFS_URL', url: 'https://data.ecmwf.int/forecasts', title: 'ECMWF' },
  hurricaneCentre: { setting: 'ZLM_NHC_URL', url: 'https://www.nhc.noaa.gov', title: 'NOAA NHC' },
  hurricaneMaps: {
    setting: 'ZLM_NHC_MAPS_URL',
    url: 'https://mapservices.weather.noaa.gov/tropical/rest/services/tropical/NHC_tropical_weather_summary/MapServer',
    title: 'NOAA NHC maps',
  },
  firms: { setting: 'ZLM_FIRMS_URL', url: 'https://firms.modaps.eosdis.nasa.gov', title: 'NASA FIRMS' },
  wfigs: {
    setting: 'ZLM_WFIGS_URL',
    url: 'https://services3.arcgis.com/T4QMspbfLg3qTGWY/arcgis/rest/services/WFIGS_Interagency_Perimeters_Current/FeatureServer/0',
    title: 'NIFC WFIGS',
  },
  inciweb: { setting: 'ZLM_INCIWEB_URL', url: 'https://inciweb.wildfire.gov', title: 'InciWeb' },
  mapillaryTiles: {
    setting: 'ZLM_MAPILLARY_TILES_URL',
    url: 'https://tiles.mapillary.com/maps/vtp/mly1_public/2',
    title: 'Mapillary',
    atOnce: 6,
  },
  tomTom: { setting: 'ZLM_TOMTOM_URL', url: 'https://api.tomtom.com', title: 'TomTom', atOnce: 4 },
  ...GBFS_ADDRESSES,
  ...TRANSIT_ADDRESSES,
} as const satisfies Record<string, OutsideService>;

export type OutsideServiceName = keyof typeof OUTSIDE_ADDRESSES;
