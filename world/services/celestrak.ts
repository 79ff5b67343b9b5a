import { elementsAt, satellitesOf, type WorldSatellite } from '../earth/space/satellites.ts';
import type { WorldService } from '../service.ts';

const RENEWAL_MS = 2 * 3_600_000;
const HEADER =
  'OBJECT_NAME,OBJECT_ID,EPOCH,MEAN_MOTION,ECCENTRICITY,INCLINATION,RA_OF_ASC_NODE,ARG_OF_PERICENTER,MEAN_ANOMALY,' +
  'EPHEMERIS_TYPE,CLASSIFICATION_TYPE,NORAD_CAT_ID,ELEMENT_SET_NO,REV_AT_EPOCH,BSTAR,MEAN_MOTION_DOT,MEAN_MOTION_DDOT';

/** CelesTrak's groups as CSV, with elements that are at most two hours old. */
export const celestrak: WorldService = {
  name: 'celestrak',
  settings: { ZLM_CELESTRAK_URL: '' },

  handle(request, path, { clock, seed }) {
    const query = new URL(request.url).searchParams;
    if (path !== '/NORAD/elements/gp.php') return new Response('Not Found', { status: 404 });
    if (query.get('FORMAT') !== 'csv') return new Response('Invalid query');
    const epochMs = Math.floor(clock.now() / RENEWAL_MS) * RENEWAL_MS;
    const satellites = satellitesOf(query.get('GROUP') ?? '', epochMs, seed);
    if (!satellites) return new Response('No GP data found');
    return new Response([HEADER, ...satellites.map((satellite) => toRow(satellite, epochMs)), ''].join('\r\n'));
  },
};

function toRow(satellite: WorldSatellite, epochMs: number): string {
  const { turnsPerDay, turns, nodeDeg, pericentreDeg, anomalyDeg } = elementsAt(satellite, epochMs);
  return [
    satellite.name,
    satellite.designator,
    new Date(epochMs).toISOString().replace('Z', '000'),
    turnsPerDay.toFixed(8),
    '.00012345',
    ...[satellite.inclinationDeg, nodeDeg, pericentreDeg, anomalyDeg].map((degrees) => degrees.toFixed(4)),
    `0,U,${satellite.noradId},999,${turns},.21345678E-4,.2412E-5,0`,
  ].join();
}
