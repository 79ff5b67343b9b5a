/** Names one source of data; `html` is a short fragment: subject, provider with links, licence or terms. */
export interface DataCredit {
  readonly key: string;
  readonly html: string;
}

const OSM_COPYRIGHT = 'https://www.openstreetmap.org/copyright';
const OPENMAPTILES = 'https://openmaptiles.org/';
const ODBL = link('ODbL', 'https://opendatacommons.org/licenses/odbl/1-0/');
const CC_BY = link('CC BY 4.0', 'https://creativecommons.org/licenses/by/4.0/');
const GIBS = link('NASA GIBS', 'https://www.earthdata.nasa.gov/gibs');
const HLS = link('HLS product page', 'https://www.earthdata.nasa.gov/data/projects/hls');
const NOWCOAST = link('NOAA nowCOAST', 'https://nowcoast.noaa.gov/');
const FLOOD_RECONSTRUCTION = '/events/bhote-koshi-2026/event.json';

const OSM_CREDIT: DataCredit = {
  key: 'openstreetmap',
  html: `Map and place data ${link('© OpenStreetMap contributors', OSM_COPYRIGHT)} (${ODBL})`,
};
const OPENMAPTILES_CREDIT: DataCredit = {
  key: 'openfreemap',
  html: `Vector tiles: ${link('OpenFreeMap', 'https://openfreemap.org/')} © ${link('OpenMapTiles', OPENMAPTILES)}`,
};

/** What the globe bar shows while something drawn from OpenStreetMap is in view. */
export const OSM_SCREEN_CREDIT = link('© OpenStreetMap', OSM_COPYRIGHT);
export const OPENMAPTILES_SCREEN_CREDIT = link('© OpenMapTiles', OPENMAPTILES);

/** Every open feed and map that the page can show, in the order of the list of data attributions. */
export const DATA_CREDITS: readonly DataCredit[] = Object.freeze([
  credit(
    'opensky',
    'Flights: OpenSky Network — Matthias Schäfer, Martin Strohmeier, Vincent Lenders, Ivan Martinovic and Matthias ' +
      'Wilhelm. “Bringing Up OpenSky: A Large-scale ADS-B Sensor Network for Research”. Proceedings of the 13th ' +
      'IEEE/ACM International Symposium on Information Processing in Sensor Networks (IPSN), pages 83–94, April 2014 · ' +
      `${link('opensky-network.org', 'https://opensky-network.org/')} (non-commercial)`,
  ),
  credit(
    'adsblol',
    `Military flights, and civil flights near the view: ${link('adsb.lol', 'https://www.adsb.lol/')} (${ODBL})`,
  ),
  credit(
    'adsbdb',
    `Aircraft type, registration &amp; flight routes: ${link('adsbdb', 'https://www.adsbdb.com/')}. Aircraft data: ` +
      `${link('PlaneBase', 'https://planebase.biz/')}. ICAO to N-number conversion: ` +
      `${link('icao-nnumber_converter', 'https://github.com/guillaumemichel/icao-nnumber_converter')}. Route data: ` +
      'David Taylor, Edinburgh, and Jim Mason, Glasgow; it may not be copied, published or incorporated into other ' +
      'databases without their explicit permission',
  ),
  credit('aisstream', `AIS vessels: ${link('AISStream', 'https://aisstream.io/')}`),
  credit('celestrak', `Satellites (TLEs): CelesTrak (${link('celestrak.org', 'https://celestrak.org/')}), T.S. Kelso`),
  credit(
    'launch-library-2',
    `Space launches: ${link('Launch Library 2', 'https://thespacedevs.com/llapi')} by The Space Devs`,
  ),
  credit('usgs', 'Earthquakes: Data courtesy of the U.S. Geological Survey'),
  credit(
    'nasa-gibs',
    "Recent imagery: We acknowledge the use of imagery provided by services from NASA's Global Imagery Browse " +
      "Services (GIBS), part of NASA's Earth Science Data and Information System (ESDIS). " +
      `${GIBS} · ${HLS}`,
  ),
  credit(
    'wfigs',
    `Wildfire perimeters: ${link('National Interagency Fire Center (WFIGS)', 'https://data-nifc.opendata.arcgis.com/')}` +
      ` · Incident information: ${link('InciWeb', 'https://inciweb.wildfire.gov/')}`,
  ),
  OSM_CREDIT,
  OPENMAPTILES_CREDIT,
  credit(
    'photon-geocoder',
    `Place search: ${link('Photon', 'https://photon.komoot.io/')} by komoot, over OpenStreetMap data (${ODBL})`,
  ),
  credit('open-meteo', `Cockpit weather: ${link('Open-Meteo', 'https://open-meteo.com/')} (${CC_BY})`),
  credit('google-news-rss', `Regional headlines: ${link('Google News', 'https://news.google.com/')}`),
  credit('gdelt', `Regional headlines: ${link('The GDELT Project', 'https://www.gdeltproject.org/')}`),
  cctv('austin-cctv', 'Austin', link('City of Austin Open Data', 'https://data.austintexas.gov/')),
  cctv('txdot-cctv', 'Texas', link('Texas Department of Transportation', 'https://its.txdot.gov/')),
  cctv('deldot-cctv', 'Delaware', link('Delaware Department of Transportation', 'https://deldot.gov/')),
  cctv(
    'caltrans-cctv',
    'California',
    `${link('Caltrans', 'https://cwwp2.dot.ca.gov/')} (${link('conditions of use', 'https://dot.ca.gov/conditions-of-use')})`,
  ),
  cctv(
    'tfl-cctv',
    'London',
    `${link('Powered by TfL Open Data', 'https://tfl.gov.uk/info-for/open-data-users/')}. ` +
      'Contains OS data © Crown copyright and database rights.',
  ),
  cctv('ontario-511-cctv', 'Ontario', link('Ontario 511', 'https://511on.ca/')),
  cctv(
    'fintraffic-cctv',
    'Finland',
    `${link('Fintraffic / digitraffic.fi', 'https://www.digitraffic.fi/en/')} (${CC_BY})`,
  ),
  cctv(
    'calgary-cctv',
    'Calgary',
    `${link('City of Calgary', 'https://data.calgary.ca/')} (Open Government Licence – City of Calgary)`,
  ),
  cctv(
    'vegvesen-cctv',
    'Norway',
    `${link('Statens vegvesen', 'https://www.vegvesen.no/')} (${link('NLOD', 'https://data.norge.no/nlod/en/2.0')})`,
  ),
  credit('gbfs', 'Bikeshare availability: GBFS operator feeds (e.g. Austin BCycle)'),
  credit(
    'osrm-routing',
    `Routing: ${link('OSRM', 'https://project-osrm.org/')} on ` +
      `${link('FOSSGIS servers', 'https://routing.openstreetmap.de/')}, over OpenStreetMap data (${ODBL})`,
  ),
  credit(
    'gtfs-rt',
    'Transit vehicles: operator GTFS-Realtime feeds (each operator is credited below when its vehicles are shown)',
  ),
  credit(
    'radio-browser',
    `Radio directory: ${link('Radio Browser', 'https://www.radio-browser.info/')} (public domain)`,
  ),
  credit(
    'reearth-terrain',
    `Terrain: ${link('Re:Earth Terrain', 'https://terrain.reearth.land/')} · ` +
      `${link('Mapterhorn', 'https://mapterhorn.com/')} (${CC_BY})`,
  ),
  credit('weather-noaa', `Weather radar and clouds: ${NOWCOAST}`),
  credit(
    'weather-cyclones',
    `Tropical cyclones: ${link('National Hurricane Center', 'https://www.nhc.noaa.gov/')} and Central Pacific ` +
      'Hurricane Center, NOAA',
  ),
  credit('weather-lightning', `Lightning density: ${NOWCOAST}`),
  credit(
    'wind-gfs',
    'Wind (GFS): NOAA National Centers for Environmental Prediction, ' +
      `${link('Global Forecast System', 'https://registry.opendata.aws/noaa-gfs-bdp-pds/')} (public domain)`,
  ),
  credit(
    'ecmwf-ifs',
    'This service is based on data and products of the European Centre for Medium-Range Weather Forecasts (ECMWF). ' +
      `${link('ECMWF Open Data', 'https://www.ecmwf.int/en/forecasts/datasets/open-data')} · ${CC_BY}. ` +
      'Modified: resampled 10 m IFS forecast vectors and animated display. ECMWF does not accept any liability ' +
      'whatsoever for any error or omission in the data, their availability, or for any loss or damage arising from ' +
      'their use.',
  ),
  credit('dams', `Dams, datacenters and military sites: OpenStreetMap contributors (${ODBL})`),
  credit(
    'firms',
    'Active fires: NASA FIRMS — we acknowledge the use of data and/or imagery from NASA’s Fire Information for ' +
      `Resource Management System (${link('earthdata.nasa.gov/firms', 'https://earthdata.nasa.gov/firms')}), part of ` +
      'NASA’s Earth Observing System Data and Information System (EOSDIS)',
  ),
  cctv(
    'drivebc-cctv',
    'British Columbia',
    `${link('DriveBC', 'https://www.drivebc.ca/')} (Open Government Licence – British Columbia)`,
  ),
  cctv('tallinn-cctv', 'Tallinn', link('City of Tallinn', 'https://ristmikud.tallinn.ee/')),
  cctv('tarktee-cctv', 'Estonia', link('Estonian Transport Administration', 'https://tarktee.transpordiamet.ee/')),
  cctv('warendorf-cctv', 'Warendorf', link('Stadt Warendorf', 'https://www.warendorf.de/')),
  cctv(
    'nsw-cctv',
    'New South Wales',
    `${link('Transport for NSW', 'https://opendata.transport.nsw.gov.au/')} (${CC_BY})`,
  ),
]);

export const TELEGEOGRAPHY_CREDIT = credit(
  'telegeography',
  `Submarine cables: ${link('TeleGeography Submarine Cable Map', 'https://www.submarinecablemap.com/')} ` +
    `(screenshots ${link('CC BY-SA 4.0', 'https://creativecommons.org/licenses/by-sa/4.0/')}; data by licence from the owner)`,
);
export const CABLE_SAMPLE_CREDIT = credit(
  'cable-sample',
  'Submarine cables: a sample, with routes computed by Zelmora',
);
export const NAMES_SAMPLE_CREDIT = credit(
  'names-sample',
  `Military airfields: a sample from ${link('OurAirports', 'https://ourairports.com/')} (public domain)`,
);
export const TOMTOM_CREDIT = credit(
  'tomtom',
  `Traffic flow data © ${link('TomTom', 'https://www.tomtom.com/products/traffic-apis/')}`,
);
export const NATURAL_EARTH_CREDIT = credit(
  'natural-earth',
  'Country, state/province and physical region boundaries from ' +
    `${link('Natural Earth', 'https://www.naturalearthdata.com/')} (public domain)`,
);
export const US_CENSUS_CREDIT = credit(
  'us-census-counties',
  'US county boundaries from the ' +
    `${link('U.S. Census Bureau', 'https://www.census.gov/geographies/mapping-files/time-series/geo/cartographic-boundary.html')}` +
    ' (public domain)',
);
/** Real pictures bring their own credit with the pack. */
export const BHOTE_KOSHI_CREDIT = credit(
  'bhote-koshi-2026',
  `Bhote Koshi 2026 flood: a schematic reconstruction from its ${link('event pack', FLOOD_RECONSTRUCTION)}`,
);
export const BHOTE_KOSHI_LOCATOR_CREDIT = credit(
  'bhote-koshi-locator',
  'Bhote Koshi flood path: a computed river line, schematic between the known sites',
);

/** For a source of plate readers that isn't OpenStreetMap. */
export function plateReaderCredit(text: string, href: string): string {
  if (!/^https:/i.test(href)) throw new TypeError('Camera attribution requires a public HTTPS link');
  return `ALPR: ${link(escapeText(text), escapeText(href))}`;
}

export interface TransitFeed {
  readonly id: string;
  readonly attribution: string;
  readonly licenseUrl: string;
  readonly license: string;
}

/** These texts come from the feeds, so they are shown as text, and only web addresses become links. */
export function transitFeedCredit({ id, attribution, licenseUrl, license }: TransitFeed): DataCredit {
  const licence = escapeText(license);
  return credit(
    `transit-${id}`,
    `Transit (${escapeText(attribution)}): ${isWebAddress(licenseUrl) ? link(licence, escapeText(licenseUrl)) : licence}`,
  );
}

export function isWebAddress(address: unknown): boolean {
  return /^https?:\/\//i.test(String(address ?? '').trim());
}

function escapeText(text: unknown): string {
  return String(text ?? '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;');
}

function credit(key: string, html: string): DataCredit {
  return { key, html };
}

function cctv(key: string, place: string, provider: string): DataCredit {
  return credit(key, `CCTV cameras &amp; frames (${place}): ${provider}`);
}

function link(text: string, address: string): string {
  return `<a href="${address}" target="_blank" rel="noopener">${text}</a>`;
}
