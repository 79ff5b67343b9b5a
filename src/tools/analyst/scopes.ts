import { haversineKm, type LatLon } from '../../../contract/geo.ts';
import { pointInLonLatRing } from '../../../contract/rings.ts';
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
  if (region?.error === 'region-timeout') {
    const error = `Looking up the boundary for "${name}" is taking too long — ask again in a moment.`;
    return { tag: `region:${name}:timeout`, refusal: refuse(region.error, error) };
  }
  if (!region?.ring) {
    const error = `I couldn't resolve a boundary for "${name}" — try a state, country, or a named natural region.`;
    return { tag: `region:${name}:unresolved`, refusal: refuse('REGION_UNRESOLVED', error) };
  }
  const { ring } = region;
  // A boundary has thousands of corners, and most records lie far from it: its box answers for those.
  let [west, south, east, north] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [lon, lat] of ring)
    [west, south, east, north] = [Math.min(west, lon), Math.min(south, lat), Math.max(east, lon), Math.max(north, lat)];
  const contains = (row: AnalystRow) =>
    hasPosition(row) &&
    row.lat >= south &&
    row.lat <= north &&
    row.lon >= west &&
    row.lon <= east &&
    pointInLonLatRing(row.lon, row.lat, ring);
  const outline = ring.map(([lon, lat]) => ({ lat, lon }));
  const isCoveredBy = (area: LoadedArea) => holdsOutline(area, outline);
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
