import {
  type CycloneBudget,
  cycloneAdvisoryUrl,
  forecastAdvisoriesOf,
  MAX_STORMS,
  parseStorm,
  type StormRecord,
} from '../../../contract/cyclones.ts';
import { wrapLongitude } from '../../../contract/geo.ts';
import { HOUR_MS } from '../../upstream/upstream.ts';
import { type Feature, numberWithin } from './arcGis.ts';

/** The three map layers, each with the features of all storms. */
export interface StormLayers {
  readonly points: readonly Feature[];
  readonly tracks: readonly Feature[];
  readonly cones: readonly Feature[];
}

type Fields = Readonly<Record<string, unknown>>;

const KNOTS_PER_MPH = 0.869;
const OUTLOOK_BASINS: Readonly<Record<string, string>> = { al: 'atlc', ep: 'epac', cp: 'cpac' };
const NO_GEOMETRY = { geometryAdvisoryNumber: null, forecastPoints: [], track: null, cone: null };

/** The map layers follow an advisory by some minutes. The last one of a storm has no forecast, however long we wait. */
const GEOMETRY_DUE_MS = HOUR_MS;

/** Joins the list of storms with their geometry. What the page would refuse costs the geometry, else the storm. */
export function readStorms(
  entries: readonly unknown[],
  layers: StormLayers | null,
  { site, nowMs }: { site: string; nowMs: number },
): StormRecord[] {
  const storms = new Map<string, StormRecord>();
  let budget: CycloneBudget = { positions: 0, forecastPoints: 0 };
  for (const entry of entries) {
    for (const usedLayers of [layers, null]) {
      try {
        const spent = { ...budget };
        const advisory = readAdvisory(entry as Fields, site);
        const storm = parseStorm({ ...advisory, ...readGeometry(advisory, usedLayers, nowMs) }, spent, site);
        storms.set(storm.id, storm);
        budget = spent;
        break;
      } catch {
        // Once more without geometry, then on to the next storm.
      }
    }
  }
  return [...storms.values()].slice(0, MAX_STORMS);
}

function readAdvisory(entry: Fields, site: string) {
  const id = String(entry.id).toLowerCase();
  const advisory = (entry.publicAdvisory ?? entry.forecastAdvisory ?? {}) as Fields;
  const speedMph = numberWithin(entry.movementSpeed, 0, 200);
  // A storm that has moved into the central Pacific keeps its id, but is then in that basin's outlook.
  const basin = String(entry.binNumber).startsWith('CP') ? 'cp' : id.slice(0, 2);
  return {
    id,
    name: typeof entry.name === 'string' ? entry.name.trim() : null,
    classification: entry.classification,
    basin: id.slice(0, 2).toUpperCase(),
    position: toPosition([entry.longitudeNumeric, entry.latitudeNumeric]),
    positionAt: toIso(entry.lastUpdate ?? advisory.issuance),
    advisoryNumber: toAdvisoryNumber(advisory.advNum),
    issuedAt: toIso(advisory.issuance ?? entry.lastUpdate),
    windKt: numberWithin(entry.intensity, 0, 300),
    pressureHpa: numberWithin(entry.pressure, 800, 1100),
    movement: {
      directionDegrees: numberWithin(entry.movementDir, 0, 360),
      speedKt: speedMph === null ? null : Math.round(speedMph * KNOTS_PER_MPH),
    },
    advisoryUrl: officialLink(advisory.url, false, site),
    outlookUrl: officialLink(`${site}/gtwo.php?basin=${OUTLOOK_BASINS[basin]}&fdays=7`, true, site),
  };
}

function readGeometry(
  { id, advisoryNumber, issuedAt }: ReturnType<typeof readAdvisory>,
  layers: StormLayers | null,
  nowMs: number,
) {
  const isDue = nowMs - Date.parse(issuedAt ?? '') < GEOMETRY_DUE_MS;
  const found = layers && forecastAdvisoriesOf(advisoryNumber).map((number) => findGeometry(id, number, layers));
  return found?.find(Boolean) ?? { ...NO_GEOMETRY, geometryStatus: layers && isDue ? 'pending' : 'unavailable' };
}

function findGeometry(id: string, advisoryNumber: string, layers: StormLayers) {
  const ofAdvisory = (features: readonly Feature[]) =>
    features.filter(({ properties }) => isOfAdvisory(properties, id, advisoryNumber));
  const [points, tracks, cones] = [ofAdvisory(layers.points), ofAdvisory(layers.tracks), ofAdvisory(layers.cones)];
  if (!points.length || !tracks.length || !cones.length) return null;

  const byLeadTime = new Map(points.map((point) => [numberWithin(point.properties.tau, 0, 168), point]));
  byLeadTime.delete(null);
  const forecastPoints = [...byLeadTime].map(([tauHours, { geometry, properties }]) => ({
    position: toPosition(geometry.coordinates),
    tauHours: tauHours!,
    windKt: numberWithin(properties.maxwind, 0, 300),
    gustKt: numberWithin(properties.gust, 0, 350),
  }));
  return {
    geometryStatus: 'current',
    geometryAdvisoryNumber: advisoryNumber,
    forecastPoints: forecastPoints.sort((a, b) => a.tauHours - b.tauHours),
    track: joinParts(tracks, 'LineString'),
    cone: joinParts(cones, 'Polygon'),
  };
}

/** `idp_source` reads like al092026-016_5day_pts; without it, basin and number name the storm. */
function isOfAdvisory({ idp_source, basin, stormnum, advisnum }: Fields, id: string, advisoryNumber: string): boolean {
  const [, sourceId, sourceNumber] = /^([a-z]{2}\d{6})-(\d+[a-z]?)_/.exec(String(idp_source).toLowerCase()) ?? [];
  const storm = sourceId ?? `${basin}${String(stormnum).padStart(2, '0')}`.toLowerCase();
  return id.startsWith(storm) && toAdvisoryNumber(sourceNumber ?? advisnum) === advisoryNumber;
}

function joinParts(features: readonly Feature[], type: string) {
  const parts = features.flatMap(({ geometry }) =>
    geometry.type === type ? [geometry.coordinates] : geometry.coordinates,
  );
  const coordinates = wrapped(parts) as unknown[];
  return parts.length === 1 ? { type, coordinates: coordinates[0] } : { type: `Multi${type}`, coordinates };
}

/** A storm over the date line comes with longitudes past ±180. The globe joins neighbours the short way round. */
function wrapped(coordinates: unknown): unknown {
  if (!Array.isArray(coordinates)) return coordinates;
  return typeof coordinates[0] === 'number'
    ? [wrapLongitude(coordinates[0]), coordinates[1]]
    : coordinates.map(wrapped);
}

function toPosition([lon, lat]: readonly unknown[]) {
  const longitude = numberWithin(lon, -360, 360);
  return { longitude: longitude === null ? null : wrapLongitude(longitude), latitude: numberWithin(lat, -90, 90) };
}

function officialLink(url: unknown, isOutlook: boolean, site: string): string | null {
  try {
    return cycloneAdvisoryUrl(url, isOutlook, site);
  } catch {
    return null;
  }
}

const toIso = (time: unknown) => new Date(String(time)).toJSON();
const toAdvisoryNumber = (text: unknown) =>
  String(text)
    .trim()
    .toUpperCase()
    .replace(/^0+(?=\d)/, '');
