/** The bike-share systems that the page shows. The server fetches these addresses and no others. */

export interface GbfsSystem {
  readonly id: string;
  readonly city: string;
  readonly centerLat: number;
  readonly centerLon: number;
  readonly loadRadiusKm: number;
  readonly stationInformationUrl: string;
  readonly stationStatusUrl: string;
  readonly provider: string;
}

const BCYCLE_FEED_BASE = 'https://gbfs.bcycle.com';

const lyft = (code: string) => `https://gbfs.lyft.com/gbfs/2.3/${code}/en`;
const pbsc = (town: string) => `https://${town}.publicbikesystem.net/customer/gbfs/v2/en`;
const bcycle = (systemId: string) => `${BCYCLE_FEED_BASE}/bcycle_${systemId}`;

type Row = [id: string, city: string, lat: number, lon: number, radiusKm: number, provider: string, base: string];

// biome-ignore format: one line each
const ROWS: readonly Row[] = [
  ['nyc-citibike', 'New York, NY', 40.7484, -73.9967, 140, 'Citi Bike', lyft('bkn')],
  ['chicago-divvy', 'Chicago, IL', 41.8781, -87.6298, 120, 'Divvy', lyft('chi')],
  ['dc-capital-bikeshare', 'Washington, DC', 38.9072, -77.0369, 120, 'Capital Bikeshare', lyft('dca-cabi')],
  ['sf-bay-wheels', 'San Francisco, CA', 37.7749, -122.4194, 110, 'Bay Wheels', lyft('bay')],
  ['boston-bluebikes', 'Boston, MA', 42.3601, -71.0589, 100, 'Blue Bikes', lyft('bos')],
  ['philadelphia-indego', 'Philadelphia, PA', 39.9526, -75.1652, 100, 'Indego', bcycle('indego')],
  ['portland-biketown', 'Portland, OR', 45.5152, -122.6784, 95, 'BIKETOWN', lyft('pdx')],
  ['la-metro-bike', 'Los Angeles, CA', 34.0522, -118.2437, 120, 'Metro Bike', bcycle('lametro')],
  ['austin-capmetro', 'Austin, TX', 30.2672, -97.7431, 90, 'CapMetro', pbsc('austin')],
  ['honolulu-biki', 'Honolulu, HI', 21.3069, -157.8583, 90, 'Biki', pbsc('honolulu')],
  ['columbus-cogo', 'Columbus, OH', 39.9612, -82.9988, 90, 'CoGo', lyft('cmh')],
  ['chattanooga-bikechatt', 'Chattanooga, TN', 35.0456, -85.3097, 90, 'Bike Chattanooga', pbsc('chattanooga')],
  ['boulder-bcycle', 'Boulder, CO', 40.015, -105.2705, 100, 'BCycle', bcycle('boulder')],
  ['milwaukee-bublr', 'Milwaukee, WI', 43.0389, -87.9065, 100, 'Bublr', bcycle('bublr')],
  ['madison-bcycle', 'Madison, WI', 43.0731, -89.4012, 100, 'BCycle', bcycle('madison')],
  ['nashville-bcycle', 'Nashville, TN', 36.1627, -86.7816, 100, 'BCycle', bcycle('nashville')],
  ['salt-lake-greenbike', 'Salt Lake City, UT', 40.7608, -111.891, 100, 'GREENbike', bcycle('greenbikeslc')],
  ['san-antonio-bcycle', 'San Antonio, TX', 29.4241, -98.4936, 100, 'BCycle', bcycle('sanantonio')],
  ['cincinnati-red-bike', 'Cincinnati, OH', 39.1031, -84.512, 100, 'Red Bike', bcycle('cincyredbike')],
  ['el-paso-bcycle', 'El Paso, TX', 31.7619, -106.485, 100, 'BCycle', bcycle('elpaso')],
  ['indianapolis-pacers', 'Indianapolis, IN', 39.7684, -86.1581, 100, 'Pacers Bikeshare', bcycle('pacersbikeshare')],
  ['memphis-bcycle', 'Memphis, TN', 35.1495, -90.049, 100, 'BCycle', bcycle('memphis')],
  ['des-moines-bcycle', 'Des Moines, IA', 41.5868, -93.625, 100, 'BCycle', bcycle('desmoines')],
  ['tucson-tugo', 'Tucson, AZ', 32.2226, -110.9747, 100, 'Tugo', pbsc('tucson')],
  ['fort-worth-trinity', 'Fort Worth, TX', 32.7555, -97.3308, 100, 'Trinity Metro', pbsc('fortworth')],
  ['omaha-heartland', 'Omaha, NE', 41.2565, -95.9345, 100, 'Heartland B-cycle', bcycle('heartland')],
  ['lincoln-bikelnk', 'Lincoln, NE', 40.8136, -96.7026, 100, 'BikeLNK', bcycle('bikelnk')],
  ['greenville-sc-bcycle', 'Greenville, SC', 34.8526, -82.394, 100, 'BCycle', bcycle('greenville')],
  ['buffalo-reddy', 'Buffalo, NY', 42.8864, -78.8784, 100, 'Reddy Bikeshare', 'https://reddybikeshare.socialbicycles.com/opendata'],
  ['las-vegas-rtc-bike-share', 'Las Vegas, NV', 36.1699, -115.1398, 100, 'RTC Bike Share', bcycle('rtcbikeshare')],
  ['santa-barbara-bcycle', 'Santa Barbara, CA', 34.4208, -119.6982, 100, 'BCycle', bcycle('santabarbara')],
];

export const GBFS_SYSTEMS: readonly GbfsSystem[] = ROWS.map(
  ([id, city, centerLat, centerLon, loadRadiusKm, provider, base]) => ({
    id,
    city,
    centerLat,
    centerLon,
    loadRadiusKm,
    provider,
    stationInformationUrl: `${base}/station_information.json`,
    stationStatusUrl: `${base}/station_status.json`,
  }),
);

export const GBFS_CITIES = validGbfsSystems(GBFS_SYSTEMS);

/** A bad row is left out: one mistyped address must not stop the page. */
export function validGbfsSystems(
  rows: readonly GbfsSystem[],
  report: (error: unknown) => void = () => {},
): readonly GbfsSystem[] {
  const systems = new Map<string, GbfsSystem>();
  for (const row of rows) {
    try {
      const system = validateGbfsSystem(row);
      if (systems.has(system.id)) throw new Error(`Duplicate GBFS city id: ${system.id}`);
      systems.set(system.id, system);
    } catch (error) {
      report(error);
    }
  }
  return [...systems.values()];
}

function validateGbfsSystem(row: GbfsSystem): GbfsSystem {
  const [id, city] = [row.id.trim().toLowerCase(), row.city.trim()];
  const [information, status] = [row.stationInformationUrl.trim(), row.stationStatusUrl.trim()];
  const demand = (holds: boolean, fault: string) => {
    if (!holds) throw new Error(`GBFS entry "${id}" ${fault}`);
  };
  if (!id) throw new Error('GBFS entry id is required');
  demand(city !== '', 'city is required');
  demand(Number.isFinite(row.centerLat + row.centerLon), 'has invalid center coordinates');
  demand(
    [information, status].every((url) => /^https:\/\/[\w.-]+\/\S+$/.test(url)),
    'must use https URLs',
  );
  demand(/\/station_information\.json$/i.test(information), 'station_information URL is invalid');
  demand(/\/station_status\.json$/i.test(status), 'station_status URL is invalid');
  return {
    ...row,
    id,
    city,
    stationInformationUrl: information,
    stationStatusUrl: status,
    provider: row.provider.trim() || 'GBFS',
  };
}
