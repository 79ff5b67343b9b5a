import type { LatLon } from '../../../contract/geo.ts';
import { isValidPoint, type LowHighBox } from '../../../contract/places.ts';
import { isFeatureSourceUnavailable } from '../../app/serverClient/featureOutcome.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { AdminBoundary } from '../boundaries/adminLookup.ts';
import type { BoundaryPacks } from '../boundaries/boundaryPacks.ts';
import { placeBox, toLowHigh } from '../search/place.ts';
import { type PlaceFinder, UNAVAILABLE_PLACE_SEARCH } from '../search/placeSearch.ts';
import { pickWorldFromScreen, sampleGroundHeight, viewCentre } from '../view/screenPicks.ts';
import { cellKey } from './lookups.ts';
import type { MapOutlines } from './mapOutlines.ts';
import type { NearView } from './nearView.ts';
import { boundaryOutline, type Outline, type OutlineAsk, type OutlineOutcome, resolveOutline } from './outlineStep.ts';
import { cameraViewPoint, driftBeyondGate } from './proximity.ts';
import { explicitAdminScope, isGroundsLikeAsk, isPointFeatureAsk, refineScope, scopeFromPlaceTypes } from './scopes.ts';
import { findTextPoint, type ResolverTrace, type TargetPoint } from './targetPoint.ts';

/** Names a target by coordinates, else by a text, else by a point of the screen. */
export interface TargetRequest {
  viewer: GlobeViewer;
  placeSearch?: PlaceFinder;
  target?: string | null;
  latitude?: number | string | null;
  longitude?: number | string | null;
  /** Fractions of the canvas. */
  screenX?: number | null;
  screenY?: number | null;
  /** Whether an outline is wanted. */
  footprint?: boolean;
  /** Answers at once, with `resolveOutline` for later. */
  deferFootprint?: boolean;
  intent?: 'the_thing' | 'around_the_thing';
  /** building, compound, district, street or point_feature */
  entityKind?: string | null;
  labelHint?: string | null;
  /** Takes the geocoder's answer however far from the view it lies. */
  allowDistant?: boolean;
  signal?: AbortSignal | null;
}

export interface ResolvedTarget extends Omit<Outline, 'ring' | 'footprintKind'> {
  readonly ring: Outline['ring'] | null;
  readonly footprintKind: Outline['footprintKind'] | null;
  readonly label: string | null;
  readonly source: TargetPoint['source'] | 'bundled' | 'footprint';
  /** An outline was wanted, but the map service can't serve any. */
  readonly outlineUnavailable: boolean;
  readonly viewport: LowHighBox | null;
  readonly resolveOutline?: () => Promise<OutlineOutcome>;
}

export interface ResolverLookups {
  readonly packs: BoundaryPacks;
  readonly map: MapOutlines;
  readonly nearView: NearView;
}

const NON_REGION_ENTITY_KINDS = new Set<unknown>(['building', 'compound', 'street', 'point_feature']);
const NO_OUTLINE = { ring: null, footprintKind: null, buildingHeight: null, synthesized: false };

export async function resolveAnnotationTarget(
  request: TargetRequest,
  { packs, map, nearView }: ResolverLookups,
): Promise<ResolvedTarget | null> {
  const { viewer, placeSearch = UNAVAILABLE_PLACE_SEARCH, entityKind = null, footprint, signal } = request;
  signal?.throwIfAborted();
  const text = request.target?.trim() ?? '';
  const log = (line: string) => text && console.info(`[Resolver] "${text}": ${line}`);
  let point = givenPoint(request);

  if (!point && text && footprint && !NON_REGION_ENTITY_KINDS.has(entityKind)) {
    const boundary = await packs.lookupBoundaryByName(text, { near: viewCentre(viewer) }).catch(() => null);
    signal?.throwIfAborted();
    if (boundary) {
      log(`bundled ${describeBoundary(boundary)} → FINAL source=bundled`);
      return fromBoundary(viewer, boundary);
    }
  }

  const trace: ResolverTrace = { places: 'skipped', geocode: 'none', osmSnap: 'skipped' };
  const logFinal = (end: string) =>
    log(`places=${trace.places} geocode=${trace.geocode} osmSnap=${trace.osmSnap} → FINAL source=${end}`);
  const mayBeDistant = Boolean(request.allowDistant || explicitAdminScope(text, entityKind));
  if (!point && text)
    point = await findTextPoint({ viewer, placeSearch, text, entityKind, mayBeDistant, signal }, nearView, trace);
  signal?.throwIfAborted();
  point ??= screenPoint(request);
  if (!point) return null;

  const gate = point.source === 'geocode' && !mayBeDistant ? cameraViewPoint(viewer) : null;
  const drift = gate && driftBeyondGate(gate, point);
  if (drift) {
    logFinal(`rejected (proximity gate, ${drift.driftKm.toFixed(0)}km > ${drift.limitKm.toFixed(0)}km)`);
    return null;
  }

  const ask = { ...outlineAskOf(request, text, point), gate };
  const findOutline = () => resolveOutline(ask, packs, map);
  const isDeferred = footprint && request.deferFootprint;
  const outcome = footprint && !isDeferred ? await findOutline() : null;
  signal?.throwIfAborted();
  const { lat, lon, source, label = null, viewport = null } = point;
  const resolved: ResolvedTarget = {
    ...(outcome && 'ring' in outcome
      ? { ...outcome, source: 'footprint' }
      : { ...NO_OUTLINE, lat, lon, height: sampleGroundHeight(viewer, lon, lat), source }),
    label,
    viewport,
    outlineUnavailable: isFeatureSourceUnavailable(outcome),
    ...(isDeferred && { resolveOutline: findOutline }),
  };
  logFinal(`${resolved.source} ${cellKey(resolved, 5)}${isDeferred ? ' (outline pending)' : ''}`);
  return resolved;
}

/** Null and an empty text are absent, not 0. */
function givenPoint({ latitude, longitude }: TargetRequest): TargetPoint | null {
  const [lat, lon] = [latitude, longitude].map((value) => (String(value ?? '').trim() ? Number(value) : null));
  return isValidPoint(lat, lon) ? { lat: lat!, lon: lon!, source: 'coordinate' } : null;
}

function screenPoint({ viewer, screenX, screenY }: TargetRequest): TargetPoint | null {
  const picked =
    Number.isFinite(screenX) && Number.isFinite(screenY) && pickWorldFromScreen(viewer, screenX!, screenY!);
  return picked ? { lat: picked.lat, lon: picked.lon, source: 'pixel' } : null;
}

function outlineAskOf(request: TargetRequest, target: string, found: TargetPoint): Omit<OutlineAsk, 'gate'> {
  const { viewer, signal, intent, entityKind = null, labelHint = null } = request;
  const point: LatLon = { lat: found.lat, lon: found.lon };
  // Names are compared by their Latin words, so a name in another script matches nothing.
  const latinName = /[a-z]/i.test(found.name ?? '') ? found.name : null;
  const isPoint = isPointFeatureAsk(target, labelHint, entityKind, found.placesTypes ?? []);
  return {
    viewer,
    signal,
    target,
    point,
    name: latinName ?? target,
    scope: refineScope(scopeFromPlaceTypes(found.geocodeTypes ?? []), entityKind),
    isAround: intent === 'around_the_thing',
    isGrounds: isGroundsLikeAsk(target, labelHint, entityKind),
    footprintMode: isPoint ? 'point' : found.source === 'geocode' && !latinName ? 'anchored' : 'loose',
    viewport: found.viewport ?? null,
  };
}

function fromBoundary(viewer: GlobeViewer, boundary: AdminBoundary): ResolvedTarget {
  const [west, south, east, north] = boundary.bbox;
  const viewport = toLowHigh(placeBox(south, west, north, east));
  return {
    ...boundaryOutline(viewer, boundary),
    label: boundary.name,
    source: 'bundled',
    outlineUnavailable: false,
    viewport,
  };
}

function describeBoundary({ kind, name, region, source, polygons, candidates }: AdminBoundary): string {
  return `${kind} "${name}"${region ? `, ${region}` : ''} (${source}, ${polygons.length} part(s), ${candidates} candidate(s))`;
}
