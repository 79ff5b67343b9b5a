import type { LonLat } from '../../../contract/geo.ts';
import type { LowHighBox } from '../../../contract/places.ts';
import type { ANNOTATION_COLORS } from '../../overlay/annotations/annotationStyle.ts';

export const ANNOTATION_LIMIT = 120;
export const ANNOTATION_DEFAULT_TTL_MS = 22_000;
export const ANNOTATION_ENTITY_KINDS: readonly unknown[] = [
  'building',
  'compound',
  'district',
  'street',
  'point_feature',
];
export const OUTLINE_UNAVAILABLE = 'Detailed outline unavailable';

export type AnnotationType = 'area' | 'route' | 'arrow' | 'label' | 'pin' | 'highlight';
export type AnnotationColor = keyof typeof ANNOTATION_COLORS;
export type RouteMode = 'foot' | 'bike' | 'car' | 'manual';

/** Coordinates win over a name, and a name over a point of the screen, which is given in fractions of the canvas. */
export interface AnnotationPlace {
  target?: string | null;
  latitude?: number | null;
  longitude?: number | null;
  screenX?: number | null;
  screenY?: number | null;
}

export type CoordinateList = readonly (
  | LonLat
  | { lon?: number; lat?: number; longitude?: number; latitude?: number }
)[];

/** A request for one mark, from the agent, a link or the draw tool. */
export interface AnnotationSpec extends AnnotationPlace {
  /** An `AnnotationType`, or another word for one. */
  type?: string;
  /** An arrow's end. */
  toTarget?: string | null;
  toLatitude?: number | null;
  toLongitude?: number | null;
  toScreenX?: number | null;
  toScreenY?: number | null;
  /** A route's waypoints. */
  points?: readonly (AnnotationPlace & { name?: string })[];
  mode?: string;
  label?: string | null;
  color?: string;
  /** Whether the place's outline is wanted; by default only for areas. */
  footprint?: boolean;
  /** "around_the_thing" outlines the grounds around it. */
  intent?: string;
  entityKind?: string;
  /** The geometry is given, and nothing is looked up. */
  manual?: boolean;
  ring?: CoordinateList;
  path?: CoordinateList;
  /** For a mark that doesn't persist. */
  ttlMs?: number;
}

export interface MarkPoint {
  readonly lon: number;
  readonly lat: number;
  readonly height: number;
}

export interface MarkOutline {
  ring: readonly LonLat[] | null;
  /** All parts, each with its outer ring first. */
  polygons: readonly (readonly (readonly LonLat[])[])[] | null;
  footprintKind: string | null;
  buildingHeight: number | null;
  /** A drawn circle, not a mapped shape. */
  synthesized: boolean;
}

export interface MarkRoute {
  mode: RouteMode;
  distanceM: number;
  durationS: number | null;
  /** Straight lines, since no route was found. */
  fallback: boolean;
}

/** A mark on the board. The renderer reads it in every frame. Times are those of `performance.now`. */
export interface AnnotationRecord extends MarkOutline, Partial<MarkRoute> {
  readonly id: string;
  readonly type: AnnotationType;
  readonly color: AnnotationColor;
  readonly label: string | null;
  /** The fade-in counts from here, */
  readonly bornAt: number;
  /** and the lifetime from here. */
  createdAt: number;
  /** Null for a mark that persists. */
  ttlMs: number | null;
  alpha: number;
  expiring: boolean;
  fadeStart: number | null;
  anchor: MarkPoint;
  readonly to: MarkPoint | null;
  readonly path: readonly MarkPoint[] | null;
  pendingOutline: boolean;
  outlineUnavailable: boolean;
  /** What was asked for, to recognise a repeated request before its outline is known. */
  readonly targetKey: string | null;
  readonly intentKey: 'around' | 'thing';
  readonly viewport: LowHighBox | null;
}

export interface AnnotateOptions {
  clearPrevious?: boolean;
  /** False gives the marks a lifetime. */
  persist?: boolean;
  /** Flies to the first mark, and accepts places far from the view. */
  flyTo?: boolean;
  /** The camera stays, even when no mark is in view. */
  keepCamera?: boolean;
}

export interface AnnotateResult {
  ok: boolean;
  drawn: number;
  failed: number;
  ids: string[];
  results: AnnotationItemResult[];
  /** The board was full. */
  capped?: boolean;
  /** The board was cleared meanwhile. */
  aborted?: true;
  error?: 'destroyed';
}

export type AnnotationItemResult = AnnotationSuccess | AnnotationFailure;

export interface AnnotationSuccess extends Partial<MarkRoute> {
  ok: true;
  id: string;
  type: AnnotationType;
  label: string | null;
  latitude: number;
  longitude: number;
  resolvedVia: string;
  outline: boolean;
  outlinePending?: true;
  outlineUnavailable?: true;
  message?: string;
  approximate?: true;
  /** A mark on the board was refreshed or restyled. */
  duplicate?: true;
}

export interface AnnotationFailure {
  ok: false;
  label: string | null;
  target: string | null;
  failedTargets: string[] | null;
  error: string;
}

/** What became of an outline that was looked up after its mark was drawn. */
export interface OutlineEvent {
  readonly id: string;
  readonly label: string | null;
  readonly target: string | null;
  readonly status: 'resolved' | 'unavailable' | 'failed';
  readonly message?: string;
  readonly approximate?: true;
}

export interface AnnotationRenderer {
  add(record: AnnotationRecord): void;
  /** The record's outline has arrived, or is known to be unavailable. */
  update(record: AnnotationRecord): void;
  remove(record: AnnotationRecord): void;
  sync(): void;
  destroy(): void;
}
