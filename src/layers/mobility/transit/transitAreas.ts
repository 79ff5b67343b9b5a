import type { Box } from '../../../../contract/geo.ts';
import { TRANSIT_FEEDS } from '../../../../contract/transitFeeds.ts';
import type { Circle, LoadedArea } from '../../../data/loadedArea.ts';

/**
 * Where a feed knows all of the public transport. That is less than where it is loaded: Norway's is loaded over
 * Stockholm too. Boxes lie wholly inside their country.
 */
const AREAS: Readonly<Record<string, readonly (Circle | Box)[]>> = {
  mbta: [{ lat: 42.36, lon: -71.06, radiusKm: 30 }],
  'capmetro-austin': [{ lat: 30.27, lon: -97.74, radiusKm: 30 }],
  'metrotransit-msp': [{ lat: 44.98, lon: -93.27, radiusKm: 35 }],
  'hsl-helsinki': [{ lat: 60.17, lon: 24.94, radiusKm: 30 }],
  'ovapi-nl': [
    { south: 51.5, west: 3.4, north: 53.5, east: 5.9 },
    { south: 52.4, west: 3.4, north: 53.5, east: 6.7 },
  ],
  'entur-norway': [
    { south: 58, west: 4.5, north: 62, east: 11 },
    { south: 62, west: 4.5, north: 64.5, east: 11.8 },
    { south: 64.5, west: 10, north: 68, east: 13.7 },
    { south: 68, west: 12, north: 71.5, east: 17.8 },
  ],
  'translink-seq': [{ lat: -27.47, lon: 153.03, radiusKm: 90 }],
};

const REGIONS = TRANSIT_FEEDS.map(({ region }) => region.split(',')[0]).join(', ');

export function transitArea(loadedFeedIds: readonly string[]): LoadedArea {
  return {
    parts: loadedFeedIds.flatMap((id) => AREAS[id] ?? []),
    hint: `Buses and trains are known in ${REGIONS}, and load when the view is there`,
  };
}
