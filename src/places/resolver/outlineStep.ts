import type { LatLon } from '../../../contract/geo.ts';
import type { LowHighBox } from '../../../contract/places.ts';
import type { LonLatRing } from '../../../contract/rings.ts';
import { NATURAL_EARTH_CREDIT, registerDynamicCredit, US_CENSUS_CREDIT } from '../../app/credits/dataCredits.ts';
import { closeRing, ringCentroid } from '../../app/serverClient/areaGeometry.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { AdminBoundary } from '../boundaries/adminLookup.ts';
import type { BoundaryPacks } from '../boundaries/boundaryPacks.ts';
import { sampleGroundHeight } from '../view/screenPicks.ts';
import {
  area,
  exceedsFootprintCap,
  type Footprint,
  type FootprintMode,
  groundsCircleRadius,
  synthesizedCircle,
} from './footprints.ts';
import { type LookupSetback, nullIfFailed, SetbackError } from './lookups.ts';
import type { MapOutlines, OutlineQuestion } from './mapOutlines.ts';
import { type CameraViewPoint, driftBeyondGate } from './proximity.ts';
import { isPackScope, type ResolverScope } from './scopes.ts';

const AROUND_CIRCLE_RADIUS_M = 400;
const NEIGHBOURHOOD_CIRCLE_RADIUS_M = 750;

/** A closed ring, with its centre and the ground's height there. */
export interface Outline extends LatLon {
  readonly height: number;
  readonly ring: LonLatRing;
  readonly footprintKind: Footprint['kind'];
  readonly buildingHeight: number | null;
  readonly synthesized: boolean;
  /** Of a pack's boundary: all its parts, each an outline and its holes. */
  readonly polygons?: AdminBoundary['polygons'];
  readonly adminArea?: string;
  readonly naturalRegion?: string;
}

/** Null: there is no acceptable outline. */
export type OutlineOutcome = Outline | LookupSetback | null;

export interface OutlineAsk extends OutlineQuestion {
  readonly viewer: GlobeViewer;
  /** The text as it was given; `name` is what a service calls the place. */
  readonly target: string;
  readonly scope: ResolverScope;
  readonly isAround: boolean;
  readonly isGrounds: boolean;
  readonly footprintMode: FootprintMode;
  readonly viewport: LowHighBox | null;
  /** When given, an outline that lies too far from it is refused. */
  readonly gate: CameraViewPoint | null;
}

export async function resolveOutline(ask: OutlineAsk, packs: BoundaryPacks, map: MapOutlines): Promise<OutlineOutcome> {
  const packed = await outlineFromPacks(ask, packs).catch(() => null);
  if (packed) return packed;
  try {
    const footprint = await findFootprint(ask, packs, map);
    const centre = footprint && ringCentroid(footprint.ring);
    if (!centre || (ask.gate && driftBeyondGate(ask.gate, centre))) return null;
    return toOutline(ask.viewer, footprint, centre);
  } catch (error) {
    if (error instanceof SetbackError) return error.setback;
    throw error;
  }
}

export function boundaryOutline(viewer: GlobeViewer, { kind, name, ring, polygons, label }: AdminBoundary): Outline {
  registerDynamicCredit(viewer, kind === 'county' ? US_CENSUS_CREDIT : NATURAL_EARTH_CREDIT);
  return { ...toOutline(viewer, area(ring), label), polygons, adminArea: name };
}

async function outlineFromPacks({ viewer, target, name, point, scope, isAround }: OutlineAsk, packs: BoundaryPacks) {
  if (isPackScope(scope)) {
    const boundary = await packs.boundaryContainingPoint([target, name], point.lat, point.lon, scope);
    return boundary && boundaryOutline(viewer, boundary);
  }
  if (scope === 'city' || scope === 'street' || isAround) return null;
  const region = await packs.naturalRegionRingAt(target, point.lat, point.lon);
  if (!region) return null;
  registerDynamicCredit(viewer, NATURAL_EARTH_CREDIT);
  return { ...toOutline(viewer, area(region.ring), ringCentroid(region.ring) ?? point), naturalRegion: region.name };
}

async function findFootprint(ask: OutlineAsk, packs: BoundaryPacks, map: MapOutlines): Promise<Footprint | null> {
  const { scope, point } = ask;
  if (isPackScope(scope) || scope === 'city') return map.findAdministrativeOutline(ask, scope);
  if (scope === 'neighborhood') return withinCap(await findNeighbourhood(ask, packs, map), scope);
  if (scope === 'street') return map.findStreetOutline(ask);
  if (ask.isAround && !ask.isGrounds) {
    await map.findEnclosingArea(ask); // only its setbacks count
    return synthesizedCircle(point.lat, point.lon, AROUND_CIRCLE_RADIUS_M);
  }
  const footprint = await map.findFootprintOutline(ask, ask.footprintMode);
  if (!ask.isGrounds || footprint?.kind === 'area') return withinCap(footprint, scope);
  const grounds = map
    .findEnclosingArea(ask)
    .then((found) => found ?? synthesizedCircle(point.lat, point.lon, groundsCircleRadius(ask.viewport)));
  return footprint ? grounds : grounds.catch(nullIfFailed);
}

async function findNeighbourhood(ask: OutlineAsk, packs: BoundaryPacks, map: MapOutlines): Promise<Footprint | null> {
  const { lat, lon } = ask.point;
  const packed = await packs.neighbourhoodRingAt(lat, lon, ask.name);
  if (packed) return area(packed.ring);
  const found =
    (await map.findAdministrativeOutline(ask, 'neighborhood')) ??
    (await map.findFootprintOutline(ask, 'strict')) ??
    (await map.findFootprintOutline(ask, 'loose')) ??
    synthesizedCircle(lat, lon, NEIGHBOURHOOD_CIRCLE_RADIUS_M);
  return found.kind === 'area' ? found : null;
}

function withinCap(footprint: Footprint | null, scope: ResolverScope): Footprint | null {
  return footprint && !exceedsFootprintCap(footprint, scope) ? footprint : null;
}

function toOutline(
  viewer: GlobeViewer,
  { ring, kind, heightM, synthesized }: Footprint,
  { lat, lon }: LatLon,
): Outline {
  return {
    lat,
    lon,
    height: sampleGroundHeight(viewer, lon, lat),
    ring: closeRing([...ring]),
    footprintKind: kind,
    buildingHeight: heightM,
    synthesized: synthesized ?? false,
  };
}
