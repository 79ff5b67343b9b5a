import { type Spot, spotAt } from '../earth/sphere.ts';
import type { WorldService } from '../service.ts';

const ADVISORY_MS = 6 * 3_600_000;
const LEAD_HOURS = [0, 12, 24, 36, 48, 72, 96, 120];

/** Each storm begins anew every three days. Ione crosses the date line; Loma stands still and isn't mapped yet. */
const STORMS = [
  { basin: 'al', number: 9, name: 'Zelma', kind: 'HU', windKt: 105, lat: 19, lon: -62, course: 305, mph: 12 },
  { basin: 'cp', number: 1, name: 'Ione', kind: 'TS', windKt: 50, lat: 14, lon: -169, course: 290, mph: 10 },
  { basin: 'ep', number: 12, name: 'Loma', kind: 'PTC', windKt: 30, lat: 15, lon: -110, course: null, mph: null },
];

function advisories(nowMs: number) {
  const count = Math.floor(nowMs / ADVISORY_MS);
  const issued = new Date(count * ADVISORY_MS);
  return STORMS.map((storm) => {
    const hoursOld = 6 * (count % 12);
    const at = (tau: number) => spotAt(storm, storm.course ?? 0, (storm.mph ?? 0) * 1609 * (hoursOld + tau));
    const id = `${storm.basin}${String(storm.number).padStart(2, '0')}${issued.getUTCFullYear()}`;
    return { ...storm, id, at, issuance: issued.toJSON(), advNum: String((count % 12) + 1).padStart(3, '0') };
  });
}

/** The hurricane centres' list of storms, and their map service with points (5), tracks (6) and cones (7). */
export const hurricaneCentre: WorldService = {
  name: 'hurricaneCentre',
  settings: { ZLM_NHC_URL: '', ZLM_NHC_MAPS_URL: '/maps' },
  handle(_, path, { clock }) {
    const storms = advisories(clock.now());
    if (path === '/CurrentStorms.json') return Response.json({ activeStorms: storms.map(toListEntry) });
    const layer = /^\/maps\/([567])\/query$/.exec(path)?.[1];
    if (!layer) return Response.json({ error: { code: 400, message: 'Invalid URL' } });
    const features = storms.filter(({ mph }) => mph).flatMap((storm) => toFeatures(storm, layer));
    return Response.json({ type: 'FeatureCollection', features });
  },
};

type Advisory = ReturnType<typeof advisories>[number];

function toListEntry({ id, basin, name, kind, windKt, course, mph, at, advNum, issuance }: Advisory) {
  const binNumber = `${basin === 'al' ? 'AT' : basin.toUpperCase()}1`;
  return {
    id,
    binNumber,
    name,
    classification: kind,
    intensity: String(windKt),
    pressure: String(Math.round(1022 - 0.65 * windKt)),
    latitudeNumeric: Number(at(0).lat.toFixed(1)),
    longitudeNumeric: Number(at(0).lon.toFixed(1)),
    movementDir: course,
    movementSpeed: mph,
    lastUpdate: issuance,
    publicAdvisory: { advNum, issuance, url: `https://www.nhc.noaa.gov/text/MIATCP${binNumber}.shtml` },
  };
}

function toFeatures({ id, advNum, at, course, windKt }: Advisory, layer: string) {
  const feature = (type: string, coordinates: unknown, kind: string, more = {}) => ({
    type: 'Feature',
    geometry: { type, coordinates },
    properties: { advisnum: String(Number(advNum)), idp_source: `${id}-${advNum}_5day_${kind}`, ...more },
  });
  // Like the real ones, longitudes run on past -180.
  const place = ({ lon, lat }: Spot) => [lon > 0 ? lon - 360 : lon, lat];
  if (layer === '5') {
    const wind = { maxwind: windKt, gust: windKt + 15, mslp: 9999 };
    return LEAD_HOURS.map((tau) => feature('Point', place(at(tau)), 'pts', { tau, ...wind }));
  }
  if (layer === '6') return [feature('LineString', LEAD_HOURS.map(at).map(place), 'lin')];
  const edge = (tau: number, turn: number) => place(spotAt(at(tau), course! + turn, 30_000 + 2_700 * tau));
  const ring = [
    ...LEAD_HOURS.map((tau) => edge(tau, -90)),
    ...[-75, -60, -45, -30, -15, 0, 15, 30, 45, 60, 75].map((turn) => edge(120, turn)),
    ...LEAD_HOURS.toReversed().map((tau) => edge(tau, 90)),
    ...[135, 180, 225, -90].map((turn) => edge(0, turn)),
  ];
  return [feature('Polygon', [ring], 'pgn')];
}
