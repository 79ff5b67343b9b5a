import { GBFS_CITIES, type GbfsSystem } from '../../contract/gbfsSystems.ts';
import { chance } from '../earth/noise.ts';
import { streetNetAround } from '../earth/town.ts';
import { isLand } from '../earth/water.ts';
import type { WorldService } from '../service.ts';

const pbsc = ['austin', 'honolulu', 'chattanooga', 'tucson', 'fortworth'].map((town) => [
  `ZLM_GBFS_${town.toUpperCase()}_URL`,
  `/${town}.publicbikesystem.net`,
]);

/** Every bike-share system of the table, under the name of its host. Stations stand at street corners. */
export const gbfs: WorldService = {
  name: 'gbfs',
  settings: {
    ZLM_GBFS_LYFT_URL: '/gbfs.lyft.com',
    ZLM_GBFS_BCYCLE_URL: '/gbfs.bcycle.com',
    ZLM_GBFS_BUFFALO_URL: '/reddybikeshare.socialbicycles.com',
    ...Object.fromEntries(pbsc),
  },

  handle(_, path, { clock }) {
    const address = `https:/${path}`;
    const system = GBFS_CITIES.find((row) => [row.stationInformationUrl, row.stationStatusUrl].includes(address));
    if (!system) return new Response(null, { status: 404 });
    const seconds = Math.floor(clock.now() / 1000);
    const stations = stationsOf(system).map(({ capacity, luck, ...station }) => {
      // BCycle tells no capacity.
      if (address !== system.stationStatusUrl) return path.includes('bcycle') ? station : { ...station, capacity };
      const bikes = Math.round((capacity * (1 + Math.sin(seconds / 900 + luck * 200))) / 2);
      return {
        station_id: station.station_id,
        num_bikes_available: bikes,
        num_docks_available: capacity - bikes,
        is_installed: 1,
        is_renting: luck < 0.04 ? 0 : 1,
        is_returning: 1,
        last_reported: seconds - Math.floor(luck * 240),
      };
    });
    return Response.json({ last_updated: seconds, ttl: 60, data: { stations } });
  },
};

function stationsOf({ centerLat, centerLon }: GbfsSystem) {
  const net = streetNetAround({ lat: centerLat, lon: centerLon });
  return Array.from({ length: 13 * 13 }, (_, index) => {
    const [east, south] = [(index % 13) - 6, Math.floor(index / 13) - 6];
    const luck = chance(index, Math.round(centerLat * 100), 811);
    return {
      station_id: `1${String(index).padStart(18, '0')}`,
      name: `${net.streetAt(east, south, true)} & ${net.streetAt(east, south, false)}`,
      ...net.spotAt(east, south),
      capacity: 8 + Math.floor(luck * 60),
      luck,
    };
  }).filter(({ lat, lon, luck }) => luck < 0.7 && isLand(lat, lon));
}
