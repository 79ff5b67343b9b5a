/** Turns "pointer", a number of the last list, and points in a cropped image into arguments that a tool can use. */

import { isRecord, safeNumber } from '../../../../contract/values.ts';
import { clampedOf, pointOf, wordOf } from '../args.ts';
import { TRACKABLE_LAYERS } from '../contacts.ts';
import type { Referent, ReferentStore } from '../referentStore.ts';
import type { ResolvedFrom, ToolArgs } from '../toolCall.ts';
import type { RetainedImageFrame } from './deixisContext.ts';
import { DEFAULT_POINTER_RADIUS_KM, type PointerSnapshot } from './pointerSnapshot.ts';

const NOTHING_UNDER_POINTER = 'Nothing is under the pointer. Ask the user to point at it or name it.';

export interface DeixisState {
  readonly pointer?: PointerSnapshot | null;
  readonly referents?: Pick<ReferentStore, 'get'> | null;
  readonly imageFrame?: RetainedImageFrame | null;
  readonly cameraKey?: string | null;
}

export interface DeixisResolution {
  readonly args: ToolArgs;
  readonly used: ResolvedFrom | null;
  readonly error: string | null;
}

/** A thing or a point that the user means. Bare ground has no layer, id or label. */
type Designated = Partial<Omit<Referent, 'label'>> & { readonly label: string | null };

/** New arguments, a refusal, or nothing when the call refers to nothing. */
type Outcome = { args: ToolArgs; used?: ResolvedFrom } | string | undefined;

const RESOLVERS = new Map<string, (args: ToolArgs, state: DeixisState) => Outcome>([
  ['track_entity', resolveTrack],
  ['fly_to_location', resolveFlight],
  ['get_entity_context', resolveEntityContext],
  ['analyst_query', resolveAnalystScope],
  ['annotate_map', resolveAnnotations],
]);

export function resolveDeixis(tool: string, given: unknown, state: DeixisState): DeixisResolution {
  const args = isRecord(given) ? given : {};
  const outcome = RESOLVERS.get(tool)?.(args, state);
  if (typeof outcome === 'string') return { args, used: null, error: outcome };
  return { args: outcome?.args ?? args, used: outcome?.used ?? null, error: null };
}

function pointerReferent(snapshot: PointerSnapshot | null | undefined): Designated | undefined {
  if (!snapshot?.fresh) return undefined;
  const point = pointOf(snapshot.lat, snapshot.lon);
  if (snapshot.entity) return { ...snapshot.entity, ...point };
  return point && { ...point, label: null };
}

/** The numbered item if the call names one, else what lies under the pointer if `word` asks for that. */
function designate({ referent }: ToolArgs, word: unknown, { pointer, referents }: DeixisState) {
  if (referent == null && !isPointer(word)) return undefined;
  if (referent != null && !Number.isInteger(safeNumber(referent))) return 'referent must be a whole number.';
  const item: Designated | undefined = referent == null ? pointerReferent(pointer) : referents?.get(referent);
  if (!item) return referent == null ? NOTHING_UNDER_POINTER : `There is no item ${referent} in the last list.`;
  const used: ResolvedFrom = { source: referent == null ? 'pointer' : 'referent', label: item.label };
  return { item, used };
}

function resolveTrack(args: ToolArgs, state: DeixisState): Outcome {
  const found = designate(args, args.query, state);
  if (typeof found !== 'object') return found;
  const { id, label, layerId } = found.item;
  if (!layerId && found.used.source === 'pointer') {
    return 'The pointer is on the ground, not on an aircraft, ship or satellite.';
  }
  if (!TRACKABLE_LAYERS.some((row) => row.layerId === layerId)) {
    return `${label || 'That'} cannot be followed; only aircraft, ships and satellites can.`;
  }
  return { args: { ...without(args, 'referent'), query: id || label, layerId }, used: { ...found.used, layerId } };
}

function resolveFlight(args: ToolArgs, state: DeixisState): Outcome {
  const found = designate(args, args.query, state);
  if (typeof found !== 'object') return found;
  const { item, used } = found;
  const { id, label, layerId } = item;
  const rest = without(args, 'referent', 'query', 'locationId');
  const point = pointOf(item.lat, item.lon);
  // An item of the list may have moved since: the handler looks it up again.
  if (used.source === 'referent' && layerId && id) {
    return { args: { ...rest, entity: { layerId, id, label, ...point } }, used };
  }
  if (point) return { args: { ...rest, latitude: point.lat, longitude: point.lon }, used };
  return label ? { args: { ...rest, query: label }, used } : 'That item has no position to fly to.';
}

function resolveEntityContext(args: ToolArgs, state: DeixisState): Outcome {
  const found = designate(args, args.scope, state);
  if (found === NOTHING_UNDER_POINTER) {
    return { args: { ...args, scope: 'auto' }, used: { source: 'pointer', label: null, missing: true } };
  }
  if (typeof found !== 'object') return found;
  return { args: { ...without(args, 'referent'), scope: 'target', target: found.item }, used: found.used };
}

function resolveAnalystScope(args: ToolArgs, { pointer }: DeixisState): Outcome {
  const { scope } = args;
  if (!isRecord(scope) || !isPointer(scope.kind)) return undefined;
  const item = pointerReferent(pointer);
  const center = pointOf(item?.lat, item?.lon);
  if (!item || !center) return NOTHING_UNDER_POINTER;
  const km = [safeNumber(scope.km), pointer?.radiusKm].find((each) => each && each > 0) ?? DEFAULT_POINTER_RADIUS_KM;
  return {
    args: { ...args, scope: { ...without(scope, 'name'), kind: 'radius', center, km } },
    used: { source: 'pointer', label: item.label, km },
  };
}

function resolveAnnotations(given: ToolArgs, state: DeixisState): Outcome {
  const args = mapCropCoordinates(given, state);
  if (typeof args === 'string') return args;
  if (!marksOf(args).some((mark) => isPointer(mark.target) || isPointer(mark.toTarget))) return { args };
  const item = pointerReferent(state.pointer);
  const point = pointOf(item?.lat, item?.lon);
  if (!item || !point) return NOTHING_UNDER_POINTER;

  const placed = mapMarks(args, (mark, isAnnotation) => {
    let next = mark;
    if (isPointer(mark.target)) {
      const label = isAnnotation && !mark.label && item.label ? { label: item.label } : {};
      next = { ...without(next, 'target'), latitude: point.lat, longitude: point.lon, ...label };
    }
    if (isPointer(mark.toTarget))
      next = { ...without(next, 'toTarget'), toLatitude: point.lat, toLongitude: point.lon };
    return next;
  });
  return { args: placed, used: { source: 'pointer', label: item.label } };
}

const SCREEN_AXES = Object.entries({ screenX: 'x', toScreenX: 'x', screenY: 'y', toScreenY: 'y' } as const);

/** The model gives fractions of the image that it saw; the map needs fractions of the whole view. */
function mapCropCoordinates(args: ToolArgs, { imageFrame: frame, cameraKey }: DeixisState): ToolArgs | string {
  if (frame?.kind !== 'crop') return args;
  if (!marksOf(args).some((mark) => SCREEN_AXES.some(([field]) => mark[field] != null))) return args;
  const { rect } = frame;
  if (!rect || (frame.cameraKey && cameraKey && frame.cameraKey !== cameraKey)) {
    return 'The view has moved since that image, so its pixels no longer match. Name the place or point at it.';
  }
  return mapMarks(args, (mark) => {
    const mapped = { ...mark };
    for (const [field, axis] of SCREEN_AXES) {
      const fraction = clampedOf(mark[field], 0, 1);
      if (fraction !== undefined) mapped[field] = rect[axis] + fraction * (axis === 'x' ? rect.w : rect.h);
    }
    return mapped;
  });
}

/** The annotations and their points. */
function marksOf({ annotations }: ToolArgs): ToolArgs[] {
  const records = (list: unknown) => (Array.isArray(list) ? list.filter(isRecord) : []);
  return records(annotations).flatMap((annotation) => [annotation, ...records(annotation.points)]);
}

function mapMarks(args: ToolArgs, change: (mark: ToolArgs, isAnnotation: boolean) => ToolArgs): ToolArgs {
  const annotations = (args.annotations as unknown[]).map((annotation) => {
    if (!isRecord(annotation)) return annotation;
    const { points } = annotation;
    return {
      ...change(annotation, true),
      ...(Array.isArray(points) && { points: points.map((each) => (isRecord(each) ? change(each, false) : each)) }),
    };
  });
  return { ...args, annotations };
}

function isPointer(word: unknown): boolean {
  return typeof word === 'string' && wordOf(word) === 'pointer';
}

function without(record: ToolArgs, ...keys: string[]): ToolArgs {
  return Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key)));
}
