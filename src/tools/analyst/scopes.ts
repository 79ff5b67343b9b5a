import { haversineKm, type LatLon } from '../../../contract/geo.ts';
import { ringAreaKm2 } from '../../../contract/rings.ts';
import { boundsOf, isInPolygon } from '../../app/vectorTiles/polygons.ts';
import { holdsCircle, holdsOutline, type LoadedArea } from '../../data/loadedArea.ts';
import {
  type AnalystRecordSource,
  type AnalystRefusal,
  type AnalystRow,
  type AnalystScope,
  refuse,
} from './analystTypes.ts';
import { hasPosition } from './scanRecords.ts';

const DEFAULT_RADIUS_KM = 100;
/** A little short of a degree of latitude, so that the quick test never drops a record that the exact one keeps. */
const KM_PER_DEGREE_FLOOR = 111;
/** Of the largest piece. A country's far islets don't make its count doubtful. */
const MAIN_PIECE_SHARE = 0.1;

/** How an answer names where it counted: for its coverage, for speech, and for the card. */
interface ScopeWords {
  readonly tag: string;
  readonly label: string;
  readonly detail: string;
  readonly note?: string;
}

export interface ResolvedScope extends ScopeWords {
  readonly contains?: (row: AnalystRow) => boolean;
  /** Whether the area holds all of the scope. */
  readonly isCoveredBy?: (area: LoadedArea) => boolean;
  readonly center?: LatLon;
  readonly centeredOn?: string;
}

/** A region without a boundary. */
interface UnresolvedScope {
  readonly tag: string;
  readonly refusal: AnalystRefusal;
}

/** For a scope that was validated. */
export async function resolveScope(
  scope: AnalystScope,
  source: AnalystRecordSource,
  signal?: AbortSignal,
): Promise<ResolvedScope | UnresolvedScope> {
  switch (scope.kind) {
    case 'region':
      return resolveRegion(scope.name!, source, signal);
    case 'radius': {
      const km = scope.km ?? DEFAULT_RADIUS_KM;
      const subject = scope.center ? null : source.getContextSubject();
      const around = circle(scope.center ?? subject ?? source.getViewContext(), km);
      const name = subject?.label;
      return name
        ? { ...words(`radius:${km}km@${name}`, `within ${km} km of ${name}`), ...around, centeredOn: name }
        : { ...words(`radius:${km}km`, `within ${km} km`), ...around };
    }
    case 'view': {
      const view = source.getViewContext();
      const km = Math.round(view.viewRadiusKm);
      return {
        ...words(`view:${km}km`, 'in view', `within ${km} km of the view centre`),
        ...circle(view, view.viewRadiusKm),
        // The circle reaches beyond the screen, and layers load what the screen shows.
        isCoveredBy: (area) => (view.corners ? holdsOutline(area, view.corners) : area.parts === 'world'),
      };
    }
    default:
      return { ...words('anywhere', 'anywhere in the loaded data'), isCoveredBy: ({ parts }) => parts === 'world' };
  }
}

async function resolveRegion(
  name: string,
  source: AnalystRecordSource,
  signal?: AbortSignal,
): Promise<ResolvedScope | UnresolvedScope> {
  const region = await source.resolveRegionRing(name, signal);
  if (region && 'error' in region) {
    const error = `Looking up the boundary for "${name}" is taking too long — ask again in a moment.`;
    return { tag: `region:${name}:timeout`, refusal: refuse(region.error, error) };
  }
  if (!region) {
    const error = `I couldn't resolve a boundary for "${name}" — try a state, country, or a named natural region.`;
    return { tag: `region:${name}:unresolved`, refusal: refuse('REGION_UNRESOLVED', error) };
  }
  const pieces = region.polygons.map((polygon) => {
    const [outline = []] = polygon;
    return { polygon, outline, areaKm2: ringAreaKm2(outline), ...boundsOf(outline) };
  });
  // A boundary has thousands of corners, and most records lie far from each of its pieces: their boxes answer for those.
  const contains = (row: AnalystRow) =>
    hasPosition(row) &&
    pieces.some(
      ({ polygon, west, south, east, north }) =>
        row.lat >= south &&
        row.lat <= north &&
        row.lon >= west &&
        row.lon <= east &&
        isInPolygon([row.lon, row.lat], polygon),
    );
  const mainKm2 = Math.max(...pieces.map(({ areaKm2 }) => areaKm2)) * MAIN_PIECE_SHARE;
  const corners = pieces
    .filter(({ areaKm2 }) => areaKm2 >= mainKm2)
    .flatMap(({ outline }) => outline.map(([lon, lat]) => ({ lat, lon })));
  // They lie so close together that the parts which hold them join: no single box holds just the United States.
  const isCoveredBy = (area: LoadedArea) => corners.every((corner) => holdsOutline(area, [corner]));
  return { ...words(`region:${region.name}`, `over ${region.name}`), contains, isCoveredBy };
}

function words(tag: string, label: string, detail = label): ResolvedScope {
  return { tag, label, detail };
}

function circle({ lat, lon }: LatLon, km: number) {
  const reachDeg = km / KM_PER_DEGREE_FLOOR;
  const contains = (row: AnalystRow) =>
    hasPosition(row) && Math.abs(row.lat - lat) <= reachDeg && haversineKm(lat, lon, row.lat, row.lon) <= km;
  const isCoveredBy = (area: LoadedArea) => holdsCircle(area, { lat, lon, radiusKm: km });
  return { center: { lat, lon }, contains, isCoveredBy };
}
