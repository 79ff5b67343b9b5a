import { messageOf } from '../../../contract/messageOf.ts';
import { clamp } from '../../lib/clamp.ts';
import { ANNOTATION_COLORS } from '../../overlay/annotations/annotationStyle.ts';
import {
  ANNOTATION_DEFAULT_TTL_MS,
  type AnnotationColor,
  type AnnotationFailure,
  type AnnotationRecord,
  type AnnotationSpec,
  type AnnotationSuccess,
  type MarkOutline,
  type MarkPoint,
  OUTLINE_UNAVAILABLE,
} from './annotation.ts';
import { annotationHaversineM, areaM2, formatArea, formatDistance } from './markGeometry.ts';
import { annotationTypeOf, type Resolution, targetsOf, UnresolvedError } from './resolveSpec.ts';

const ANNOTATION_FADE_IN_MS = 260;
export const ANNOTATION_FADE_OUT_MS = 1_200;
const MAX_LABEL_LENGTH = 80;
const SAME_PLACE_DEG = 0.0005;
const SAME_VERTEX_DEG = 0.00001;
const TRAVEL_WORDS = { car: 'drive', bike: 'ride', foot: 'walk' } as const;

export function buildRecord(
  spec: AnnotationSpec,
  found: Resolution,
  { id, now, persist }: { id: string; now: number; persist: boolean },
): AnnotationRecord {
  const target = spec.target?.trim().toLowerCase();
  return {
    id,
    type: annotationTypeOf(spec),
    color: annotationColorKey(spec.color),
    label: [shortLabel(spec.label) ?? shortLabel(found.label), measureText(found)].filter(Boolean).join(' — ') || null,
    bornAt: now,
    createdAt: now,
    ttlMs: persist ? null : Number(spec.ttlMs) || ANNOTATION_DEFAULT_TTL_MS,
    alpha: 0,
    expiring: false,
    fadeStart: null,
    anchor: found.anchor,
    to: found.to ?? null,
    path: found.path ?? null,
    ...found.route,
    ...outlineOf(found),
    pendingOutline: Boolean(found.resolveOutline),
    outlineUnavailable: Boolean(found.outlineUnavailable),
    targetKey: target?.split(',')[0]?.trim() || target || null,
    intentKey: spec.intent === 'around_the_thing' ? 'around' : 'thing',
    viewport: found.viewport ?? null,
  };
}

export function annotationColorKey(name = ''): AnnotationColor {
  return Object.hasOwn(ANNOTATION_COLORS, name) ? (name as AnnotationColor) : 'primary';
}

export function outlineOf({
  ring = null,
  polygons = null,
  footprintKind = null,
  buildingHeight = null,
  synthesized = false,
}: Partial<MarkOutline>): MarkOutline {
  return { ring, polygons, footprintKind, buildingHeight, synthesized };
}

/**
 * Whether both stand for the same thing, whatever their looks. A place that is asked for twice may be found a few steps
 * away; what is drawn by hand lies where the user wants it, also close beside another mark.
 */
export function isDuplicate(a: AnnotationRecord, b: AnnotationRecord, { isByHand = false } = {}): boolean {
  const isSame = (p: MarkPoint, q: MarkPoint) => isSamePlace(p, q, isByHand ? SAME_VERTEX_DEG : SAME_PLACE_DEG);
  if (a.type !== b.type || !isSame(a.anchor, b.anchor)) return false;
  if (a.type === 'arrow') return isSame(a.to!, b.to!);
  if (a.type === 'route') return a.mode === b.mode && pairsUp(a.path!, b.path!, isSame);
  if (a.type !== 'area') return hasSameLabel(a, b);
  const isSameRequest = a.targetKey !== null && a.targetKey === b.targetKey && a.intentKey === b.intentKey;
  return a.pendingOutline || b.pendingOutline ? isSameRequest : hasSameOutline(a, b);
}

export function hasSameOutline(a: AnnotationRecord, b: AnnotationRecord): boolean {
  if (!isSamePlace(a.anchor, b.anchor) || a.synthesized !== b.synthesized || a.footprintKind !== b.footprintKind)
    return false;
  return pairsUp(
    a.ring ?? [],
    b.ring ?? [],
    (p, q) => Math.abs(p[0] - q[0]) <= SAME_VERTEX_DEG && Math.abs(p[1] - q[1]) <= SAME_VERTEX_DEG,
  );
}

export function hasSameLabel(a: AnnotationRecord, b: AnnotationRecord): boolean {
  return a.label?.toLowerCase() === b.label?.toLowerCase();
}

/** Infinite for a mark that persists. */
export function fadeOutStart({ fadeStart, createdAt, ttlMs }: AnnotationRecord): number {
  return fadeStart ?? createdAt + (ttlMs ?? Number.POSITIVE_INFINITY);
}

export function opacityAt(record: AnnotationRecord, now: number): number {
  const fadingOut = 1 - (now - fadeOutStart(record)) / ANNOTATION_FADE_OUT_MS;
  return clamp(Math.min((now - record.bornAt) / ANNOTATION_FADE_IN_MS, fadingOut), 0, 1);
}

export function successOf(record: AnnotationRecord, { source, route }: Resolution): AnnotationSuccess {
  const { id, type, label, anchor } = record;
  return {
    ok: true,
    id,
    type,
    label,
    latitude: Number(anchor.lat.toFixed(5)),
    longitude: Number(anchor.lon.toFixed(5)),
    resolvedVia: source,
    outline: record.ring !== null,
    ...(record.pendingOutline && { outlinePending: true }),
    ...(record.outlineUnavailable && { outlineUnavailable: true, message: OUTLINE_UNAVAILABLE }),
    ...(record.synthesized && { approximate: true }),
    ...route,
  };
}

export function failureOf(spec: AnnotationSpec, error: unknown): AnnotationFailure {
  const failed = error instanceof UnresolvedError ? error.failedTargets : targetsOf(spec);
  return {
    ok: false,
    label: spec.label || spec.target || failed[0] || null,
    target: spec.target || null,
    failedTargets: failed.length > 0 ? failed : null,
    error: messageOf(error) || 'annotation failed',
  };
}

function shortLabel(label: string | null | undefined): string | null {
  return (
    String(label ?? '')
      .trim()
      .slice(0, MAX_LABEL_LENGTH) || null
  );
}

function measureText({ anchor, to, route, ring, source }: Resolution): string | null {
  // Of what was drawn by hand the user wants to know the size.
  if (ring && source === 'manual') return formatArea(areaM2(ring));
  if (to) return formatDistance(annotationHaversineM(anchor, to), 10);
  if (!route) return null;
  const { distanceM, durationS, mode, fallback } = route;
  const distance = formatDistance(distanceM, 10);
  if (fallback) return `${distance} · direct line (no route)`;
  if (mode === 'manual' || durationS === null) return distance;
  return `${distance} · ${Math.max(1, Math.round(durationS / 60))} min ${TRAVEL_WORDS[mode]}`;
}

function isSamePlace(a: MarkPoint, b: MarkPoint, toleranceDeg = SAME_PLACE_DEG): boolean {
  return Math.abs(a.lon - b.lon) <= toleranceDeg && Math.abs(a.lat - b.lat) <= toleranceDeg;
}

function pairsUp<T>(a: readonly T[], b: readonly T[], isSame: (a: T, b: T) => boolean): boolean {
  return a.length === b.length && a.every((item, index) => isSame(item, b[index]!));
}
