import Pbf from 'pbf';
import { transitFeedById } from '../../contract/transitFeeds.ts';
import { type BusReport, busReports } from '../earth/buses.ts';
import type { WorldService } from '../service.ts';

/** Where a feed's middle is no town. */
const TOWNS: Record<string, { lat: number; lon: number }> = {
  'ovapi-nl': { lat: 52.37, lon: 4.9 },
  'entur-norway': { lat: 59.93, lon: 10.76 },
};
/** The first lines of a town; the others have numbers. */
const ROUTES: Record<string, readonly string[]> = {
  mbta: ['Red', 'Orange', 'Green-B', 'Mattapan', 'CR-Lowell', 'Shuttle-Generic'],
  'metrotransit-msp': ['901', '902', '888'],
  'hsl-helsinki': ['31M1', '1004', '1009', '3001Z'],
  'entur-norway': ['VYG:Line:L1', 'RUT:Line:31'],
};

/** The vehicle positions of all transit feeds, as GTFS-realtime. */
export const transit: WorldService = {
  name: 'transit',
  settings: {
    ZLM_MBTA_URL: '/mbta',
    ZLM_CAPMETRO_URL: '/capmetro-austin',
    ZLM_METRO_TRANSIT_URL: '/metrotransit-msp',
    ZLM_HSL_URL: '/hsl-helsinki',
    ZLM_OVAPI_URL: '/ovapi-nl',
    ZLM_ENTUR_URL: '/entur-norway',
    ZLM_TRANSLINK_URL: '/translink-seq',
  },

  handle(request, path, { clock }) {
    const feed = transitFeedById(path.slice(1));
    if (!feed) return new Response(null, { status: 404 });
    const isEntur = feed.id === 'entur-norway';
    if (isEntur && !request.headers.has('et-client-name')) return new Response(null, { status: 403 });
    const town = TOWNS[feed.id] ?? feed.center;
    // Entur lists each vehicle again with the trips of hours ago.
    const reports = [0, ...(isEntur ? [3 * 3_600_000] : [])].flatMap((ageMs) => busReports(town, clock.now() - ageMs));

    const pbf = new Pbf();
    writeMessage(pbf, 1, () => {
      pbf.writeStringField(1, '2.0');
      pbf.writeVarintField(3, Math.floor(clock.now() / 1000));
    });
    for (const report of reports) {
      writeMessage(pbf, 2, () => {
        pbf.writeStringField(1, `${report.timeMs}_${report.number}`);
        writeMessage(pbf, 4, () => writeVehicle(pbf, feed.id, report));
      });
    }
    return new Response(new Uint8Array(pbf.finish()), { headers: { 'content-type': 'application/x-protobuf' } });
  },
};

const writeMessage = (pbf: Pbf, tag: number, write: () => void) => pbf.writeMessage(tag, write, undefined);

function writeVehicle(pbf: Pbf, feedId: string, report: BusReport): void {
  const { number, line, trip, isAtStop } = report;
  const isHelsinki = feedId === 'hsl-helsinki';
  writeMessage(pbf, 1, () => {
    if (!isHelsinki) pbf.writeStringField(1, `${number}-${trip}`);
    pbf.writeStringField(5, ROUTES[feedId]?.[line] ?? String(line + 1));
  });
  writeMessage(pbf, 2, () => {
    pbf.writeFloatField(1, report.lat);
    pbf.writeFloatField(2, report.lon);
    if (number % 7 !== 0) pbf.writeFloatField(3, report.course);
    else if (feedId === 'entur-norway') pbf.writeFloatField(3, -1);
    if (number % 3 === 0) pbf.writeFloatField(5, isAtStop ? 0 : 8.2);
  });
  pbf.writeVarintField(4, isAtStop ? 1 : 2);
  pbf.writeVarintField(5, report.timeMs / 1000);
  pbf.writeStringField(7, String(report.stop));
  writeMessage(pbf, 8, () => {
    pbf.writeStringField(1, isHelsinki ? `18/${100 + number}` : `y${1000 + number}`);
    if (!isHelsinki) pbf.writeStringField(2, String(1000 + number));
  });
  if (number % 2 === 0) pbf.writeVarintField(9, 1 + (trip % 3));
}
