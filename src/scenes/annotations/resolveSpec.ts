import type { LonLat } from '../../../contract/geo.ts';
import { isValidPoint, type LowHighBox } from '../../../contract/places.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { ResolvedTarget, TargetRequest } from '../../places/resolver/annotationTarget.ts';
import type { PlaceSearch } from '../../places/search/placeSearch.ts';
import { sampleGroundHeight } from '../../places/view/screenPicks.ts';
import {
  ANNOTATION_ENTITY_KINDS,
  type AnnotationPlace,
  type AnnotationSpec,
  type AnnotationType,
  type CoordinateList,
  type MarkOutline,
  type MarkPoint,
  type MarkRoute,
  type RouteMode,
} from './annotation.ts';
import { meanPoint, pathLengthM, pointOf } from './markGeometry.ts';

const TYPE_WORDS: Record<Exclude<AnnotationType, 'highlight'>, string[]> = {
  area: ['area', 'polygon', 'outline', 'compound'],
  route: ['route', 'path', 'line'],
  arrow: ['arrow', 'vector', 'connector'],
  label: ['label', 'callout', 'text'],
  pin: ['pin', 'marker', 'point'],
};
const MODE_WORDS = { car: ['car', 'drive', 'driving'], bike: ['bike', 'cycle', 'cycling', 'bicycle'] };

/** Where a spec lies on the globe. */
export interface Resolution extends Partial<MarkOutline> {
  readonly anchor: MarkPoint;
  readonly source: string;
  readonly label?: string | null;
  readonly to?: MarkPoint;
  readonly path?: readonly MarkPoint[];
  readonly route?: MarkRoute;
  readonly outlineUnavailable?: boolean;
  readonly viewport?: LowHighBox | null;
  readonly resolveOutline?: ResolvedTarget['resolveOutline'];
}

export interface ResolveContext {
  readonly viewer: GlobeViewer;
  readonly placeSearch: PlaceSearch;
  readonly resolveTarget: (request: TargetRequest) => Promise<ResolvedTarget | null>;
  readonly allowDistant: boolean;
  readonly signal: AbortSignal;
}

export class UnresolvedError extends Error {
  readonly failedTargets: string[];

  constructor(message: string, failedTargets: string[]) {
    super(message);
    this.failedTargets = failedTargets;
  }
}

export function annotationTypeOf({ type }: AnnotationSpec): AnnotationType {
  return keyOfWord(TYPE_WORDS, type) ?? 'highlight';
}

/** The names that a spec asks for. */
export function targetsOf(spec: AnnotationSpec): string[] {
  const type = annotationTypeOf(spec);
  const names =
    type === 'route'
      ? waypointsOf(spec).map(({ target }) => target)
      : [spec.target, type === 'arrow' ? spec.toTarget : null];
  return names.filter((name): name is string => Boolean(name));
}

export async function resolveSpec(spec: AnnotationSpec, context: ResolveContext): Promise<Resolution> {
  const type = annotationTypeOf(spec);
  const manual = spec.manual ? resolveManual(spec, type, context.viewer) : null;
  if (manual) return manual;
  if (type === 'route') return resolveRoute(spec, context);
  if (type === 'arrow') return resolveArrow(spec, context);

  const footprint = spec.footprint ?? type === 'area';
  const found = await locate(spec, context, {
    footprint,
    deferFootprint: footprint,
    intent: spec.intent === 'around_the_thing' ? spec.intent : 'the_thing',
    entityKind: ANNOTATION_ENTITY_KINDS.includes(spec.entityKind) ? spec.entityKind : null,
    labelHint: spec.label,
  });
  if (!found) throw new Error('could not resolve location');
  return { ...found, anchor: pointOf(found) };
}

function locate(
  place: AnnotationPlace,
  { resolveTarget, ...context }: ResolveContext,
  more: Partial<TargetRequest> = {},
) {
  const { target, latitude, longitude, screenX, screenY } = place;
  return resolveTarget({ ...context, target, latitude, longitude, screenX, screenY, footprint: false, ...more });
}

/** One after the other, to spare the geocoders. Throws with the names of those that were not found. */
async function locateAll(
  places: readonly AnnotationPlace[],
  context: ResolveContext,
  message: string,
  unnamed: (index: number) => string,
): Promise<ResolvedTarget[]> {
  const found: ResolvedTarget[] = [];
  const missing: string[] = [];
  for (const [index, place] of places.entries()) {
    context.signal.throwIfAborted();
    const result = await locate(place, context).catch(() => null);
    if (result) found.push(result);
    else missing.push(place.target || unnamed(index));
  }
  if (missing.length > 0) throw new UnresolvedError(message, missing);
  return found;
}

async function resolveRoute(spec: AnnotationSpec, context: ResolveContext): Promise<Resolution> {
  const waypoints = waypointsOf(spec);
  if (waypoints.length < 2) throw new Error('a route needs at least 2 waypoints');
  const stops = await locateAll(waypoints, context, 'could not locate one or more route waypoints', () => 'a waypoint');
  const { source } = stops[0]!;
  const mode = keyOfWord(MODE_WORDS, spec.mode) ?? 'foot';
  const coordinates = stops.map(({ lon, lat }): LonLat => [lon, lat]);
  const found = await context.placeSearch.route(coordinates, mode, { signal: context.signal }).catch(() => null);
  if (!found || found.geometry.length < 2) return straightRoute(stops.map(pointOf), mode, source);
  const path = found.geometry.map(atSeaLevel);
  return {
    anchor: path[0]!,
    path,
    source,
    route: { mode, distanceM: found.distanceM, durationS: found.durationS, fallback: false },
  };
}

async function resolveArrow(spec: AnnotationSpec, context: ResolveContext): Promise<Resolution> {
  const end = {
    target: spec.toTarget,
    latitude: spec.toLatitude,
    longitude: spec.toLongitude,
    screenX: spec.toScreenX,
    screenY: spec.toScreenY,
  };
  const [from, to] = await locateAll([spec, end], context, 'could not locate one or both arrow endpoints', (index) =>
    index === 0 ? 'the origin' : 'the destination',
  );
  return { anchor: pointOf(from!), to: pointOf(to!), label: from!.label, source: from!.source };
}

/** Null when the spec doesn't bring its geometry after all. */
function resolveManual(spec: AnnotationSpec, type: AnnotationType, viewer: GlobeViewer): Resolution | null {
  const onGround = (lon: number, lat: number) => pointOf({ lon, lat, height: sampleGroundHeight(viewer, lon, lat) });
  if (type === 'route') {
    if (!spec.path || spec.path.length < 2) return null;
    const path = usablePoints(spec.path).map(atSeaLevel);
    if (path.length < 2) throw new Error('a drawn line needs at least 2 points');
    return straightRoute(path, 'manual', 'manual');
  }
  if (type === 'area') {
    if (!spec.ring || spec.ring.length < 3) return null;
    const ring = usablePoints(spec.ring);
    if (ring.length < 3) throw new Error('a drawn area needs at least 3 points');
    const { lon, lat } = meanPoint(String(ring[0]) === String(ring.at(-1)) ? ring.slice(0, -1) : ring);
    return { anchor: onGround(lon, lat), ring, footprintKind: 'area', source: 'manual' };
  }
  if (type === 'arrow' || !isValidPoint(spec.latitude, spec.longitude)) return null;
  return { anchor: onGround(spec.longitude!, spec.latitude!), source: 'manual' };
}

function straightRoute(path: MarkPoint[], mode: RouteMode, source: string): Resolution {
  return {
    anchor: path[0]!,
    path,
    source,
    route: { mode, distanceM: pathLengthM(path), durationS: null, fallback: mode !== 'manual' },
  };
}

function waypointsOf({ points }: AnnotationSpec): AnnotationPlace[] {
  return Array.isArray(points) ? points.map((point) => ({ ...point, target: point?.target ?? point?.name })) : [];
}

function usablePoints(list: CoordinateList): LonLat[] {
  return list
    .map(Object)
    .map((entry): LonLat => [entry[0] ?? entry.lon ?? entry.longitude, entry[1] ?? entry.lat ?? entry.latitude])
    .filter(([lon, lat]) => isValidPoint(lat, lon));
}

function atSeaLevel([lon, lat]: LonLat): MarkPoint {
  return { lon, lat, height: 0 };
}

function keyOfWord<Key extends string>(table: Record<Key, string[]>, word: unknown): Key | undefined {
  const wanted = String(word).trim().toLowerCase();
  return (Object.keys(table) as Key[]).find((key) => table[key].includes(wanted));
}
