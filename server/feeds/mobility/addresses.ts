const pbsc = (town: string, title: string) => ({
  setting: `ZLM_GBFS_${town.toUpperCase()}_URL`,
  url: `https://${town}.publicbikesystem.net`,
  title,
});

/** The hosts that the table of bike-share systems names. */
export const GBFS_ADDRESSES = {
  gbfsLyft: { setting: 'ZLM_GBFS_LYFT_URL', url: 'https://gbfs.lyft.com', title: 'Lyft bike share' },
  gbfsBcycle: { setting: 'ZLM_GBFS_BCYCLE_URL', url: 'https://gbfs.bcycle.com', title: 'BCycle' },
  gbfsAustin: pbsc('austin', 'CapMetro Bikeshare'),
  gbfsHonolulu: pbsc('honolulu', 'Biki'),
  gbfsChattanooga: pbsc('chattanooga', 'Bike Chattanooga'),
  gbfsTucson: pbsc('tucson', 'Tugo'),
  gbfsFortWorth: pbsc('fortworth', 'Trinity Metro Bikes'),
  gbfsBuffalo: { setting: 'ZLM_GBFS_BUFFALO_URL', url: 'https://reddybikeshare.socialbicycles.com', title: 'Reddy' },
} as const;

/** The vehicle positions of each transit feed, by the feed's id. */
// biome-ignore format: one line each
export const TRANSIT_ADDRESSES = {
  mbta: { setting: 'ZLM_MBTA_URL', url: 'https://cdn.mbta.com/realtime/VehiclePositions.pb', title: 'MBTA' },
  'capmetro-austin': { setting: 'ZLM_CAPMETRO_URL', url: 'https://data.texas.gov/download/eiei-9rpf/application%2Foctet-stream', title: 'CapMetro' },
  'metrotransit-msp': { setting: 'ZLM_METRO_TRANSIT_URL', url: 'https://svc.metrotransit.org/mtgtfs/vehiclepositions.pb', title: 'Metro Transit' },
  'hsl-helsinki': { setting: 'ZLM_HSL_URL', url: 'https://realtime.hsl.fi/realtime/vehicle-positions/v2/hsl', title: 'HSL' },
  'ovapi-nl': { setting: 'ZLM_OVAPI_URL', url: 'https://gtfs.ovapi.nl/nl/vehiclePositions.pb', title: 'OVapi' },
  'entur-norway': { setting: 'ZLM_ENTUR_URL', url: 'https://api.entur.io/realtime/v1/gtfs-rt/vehicle-positions', title: 'Entur' },
  'translink-seq': { setting: 'ZLM_TRANSLINK_URL', url: 'https://gtfsrt.api.translink.com.au/api/realtime/SEQ/VehiclePositions', title: 'TransLink' },
} as const;
