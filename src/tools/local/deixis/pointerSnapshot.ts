/** What lay under the pointer when a turn began, and the forms in which the model and the voice card get it. */

import type { LatLon } from '../../../../contract/geo.ts';
import { pointOf, rounded } from '../args.ts';

const POINTER_LABEL_MAX = 48;
const CHIP_LABEL_MAX = 32;
export const DEFAULT_POINTER_RADIUS_KM = 50;

interface PointedEntity {
  readonly layerId: string;
  readonly id: string;
  readonly label: string;
  readonly kind: string;
}

export interface EntityReference extends Omit<PointedEntity, 'layerId'> {
  readonly layerId: string | null;
  readonly lat: number | null;
  readonly lon: number | null;
  readonly altitudeM?: number | null;
}

export interface PointerPick {
  readonly entity: EntityReference | null;
  readonly ground: (LatLon & { readonly heightM: number | null }) | null;
  /** How far "around here" reaches at the camera's height. */
  readonly radiusKm: number;
  readonly cameraKey: string | null;
}

/** A stale pointer, or one outside the globe's canvas, gives only `fresh` and `at`. */
export interface PointerSnapshot {
  /** Something other than the sky lies under a recent pointer. */
  readonly fresh: boolean;
  /** The kind of turn: `keydown`, `speech_start` or `text`. */
  readonly at: string;
  readonly capturedAt?: number;
  readonly cameraKey?: string | null;
  readonly target?: 'entity' | 'ground' | 'sky';
  readonly entity?: PointedEntity | null;
  readonly lat?: number | null;
  readonly lon?: number | null;
  readonly heightM?: number | null;
  readonly radiusKm?: number | null;
  /** Fractions of the canvas. */
  readonly screen?: { readonly x: number | null; readonly y: number | null };
  readonly screenPx?: { readonly x: number; readonly y: number };
}

export interface SnapshotInput {
  readonly at: string;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly pick: PointerPick | null;
  readonly capturedAt?: number;
}

export function buildPointerSnapshot(input: SnapshotInput): PointerSnapshot {
  const { at, x, y, width, height, pick, capturedAt = Date.now() } = input;
  const picked = pick?.entity;
  const entity = picked?.layerId
    ? {
        layerId: picked.layerId,
        id: picked.id,
        label: shortLabel(picked.label || picked.id, POINTER_LABEL_MAX),
        kind: picked.kind,
      }
    : null;
  const point = pointOf(picked?.lat, picked?.lon) ?? pick?.ground;
  const target = entity ? 'entity' : pick?.ground ? 'ground' : 'sky';
  return {
    fresh: target !== 'sky',
    at,
    capturedAt,
    cameraKey: pick?.cameraKey ?? null,
    target,
    entity,
    lat: point ? rounded(point.lat, 5) : null,
    lon: point ? rounded(point.lon, 5) : null,
    heightM: pick?.ground?.heightM ?? null,
    radiusKm: pick?.radiusKm ?? null,
    screen: { x: width ? rounded(x / width, 3) : null, y: height ? rounded(y / height, 3) : null },
    screenPx: { x: Math.round(x), y: Math.round(y) },
  };
}

/** Tells the model what "this" and "here" mean in this turn. */
export function pointerContextMessage(snapshot: PointerSnapshot | null | undefined) {
  if (!snapshot?.fresh) return null;
  const { at, entity, screen } = snapshot;
  const point = pointOf(snapshot.lat, snapshot.lon);
  return {
    type: 'pointer_context',
    at,
    ...(entity && { target: { kind: entity.kind, layer: entity.layerId, label: entity.label } }),
    ...(point && { ground: { lat: rounded(point.lat, 4), lon: rounded(point.lon, 4) } }),
    ...(screen?.x != null && { screen }),
  };
}

export interface PointerChip {
  readonly kind: 'this' | 'here';
  readonly label: string;
}

export function pointerReferentChip(snapshot: PointerSnapshot | null | undefined): PointerChip | null {
  if (!snapshot?.fresh) return null;
  if (snapshot.entity) return { kind: 'this', label: shortLabel(snapshot.entity.label, CHIP_LABEL_MAX) };
  const point = pointOf(snapshot.lat, snapshot.lon);
  return point ? { kind: 'here', label: `${point.lat.toFixed(2)}, ${point.lon.toFixed(2)}` } : null;
}

function shortLabel(text: string, max: number): string {
  const clean = text.replace(/[\p{Cc}\p{Cf}\s]+/gu, ' ').trim();
  return clean.length > max ? `${clean.slice(0, max - 1)}…` : clean;
}
