import type { LonLat } from '../../../contract/geo.ts';
import { isValidPoint } from '../../../contract/places.ts';
import type { AnnotationSpec, MarkPoint } from '../annotations/annotation.ts';
import { annotationHaversineM, areaM2, formatArea, formatDistance, pathLengthM } from '../annotations/markGeometry.ts';

export const DRAW_SHAPES = Object.freeze(['area', 'line', 'pin'] as const);
export const DRAW_MAX_VERTICES = 512;
const DRAW_MIN_SEPARATION_M = 0.5;
const MIN_VERTICES = { area: 3, line: 2, pin: 1 } as const;

export type DrawShape = (typeof DRAW_SHAPES)[number];

/** The shape in progress. */
export interface DrawSession {
  readonly shape: DrawShape;
  vertices: MarkPoint[];
}

export function drawShapeOf(word = ''): DrawShape {
  if (/^(line|path|route)$/i.test(word)) return 'line';
  return /^(pin|point|marker)$/i.test(word) ? 'pin' : 'area';
}

export function addDrawVertex(
  session: DrawSession,
  point: MarkPoint,
): { added: boolean; reason?: 'invalid' | 'full' | 'duplicate' } {
  if (!isValidPoint(point.lat, point.lon)) return { added: false, reason: 'invalid' };
  if (session.shape === 'pin') session.vertices = [];
  const last = session.vertices.at(-1);
  if (session.vertices.length >= DRAW_MAX_VERTICES) return { added: false, reason: 'full' };
  if (last && annotationHaversineM(last, point) < DRAW_MIN_SEPARATION_M) return { added: false, reason: 'duplicate' };
  session.vertices.push(point);
  return { added: true };
}

function drawSessionValidity({ shape, vertices }: DrawSession): 'too-few' | 'degenerate' | 'ok' {
  if (vertices.length < MIN_VERTICES[shape]) return 'too-few';
  return shape !== 'pin' && (shape === 'line' ? pathLengthM(vertices) : areaM2(toLonLats(vertices))) < 1
    ? 'degenerate'
    : 'ok';
}

export function drawSessionToSpec(
  session: DrawSession,
  { label, color }: { label: string; color: string },
): AnnotationSpec | null {
  if (drawSessionValidity(session) !== 'ok') return null;
  const common = { manual: true, label: label.trim() || null, color };
  const points = toLonLats(session.vertices);
  const first = points[0]!;
  if (session.shape === 'pin') return { type: 'pin', longitude: first[0], latitude: first[1], ...common };
  if (session.shape === 'line') return { type: 'route', path: points, ...common };
  return { type: 'area', ring: String(first) === String(points.at(-1)) ? points : [...points, first], ...common };
}

/** On a touch screen it names no keys. */
export function drawHint(session: DrawSession | null, { isTouch = false } = {}): string {
  if (!session) return 'Pick a shape, then click the map.';
  const { shape, vertices } = session;
  const missing = MIN_VERTICES[shape] - vertices.length;
  if (shape === 'pin') {
    if (missing > 0) return 'Click where the pin goes.';
    return isTouch
      ? 'Double-tap to place the pin.'
      : 'Double-click, double-tap or Enter to place the pin, Esc to cancel.';
  }
  if (missing > 0) return `Click ${missing} more point${missing === 1 ? '' : 's'}.`;
  if (drawSessionValidity(session) === 'degenerate') {
    return shape === 'area'
      ? 'Those points are in a line — move one off it to enclose an area.'
      : 'That line has no length — click somewhere further away.';
  }
  const measure = shape === 'area' ? formatArea(areaM2(toLonLats(vertices))) : formatDistance(pathLengthM(vertices));
  const limit = vertices.length >= DRAW_MAX_VERTICES ? ` · ${DRAW_MAX_VERTICES}-point limit reached` : '';
  const next = isTouch
    ? 'double-tap to finish, switch Draw off to cancel.'
    : 'double-click or Enter to finish, Backspace undoes, Esc cancels.';
  return `${measure} · ${next}${limit}`;
}

function toLonLats(vertices: readonly MarkPoint[]): LonLat[] {
  return vertices.map(({ lon, lat }) => [lon, lat]);
}
