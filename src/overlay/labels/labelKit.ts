import { FEET_PER_METRE } from '../../../contract/units.ts';
import { clamp } from '../../lib/clamp.ts';
import type { LabelRect } from './labelGrid.ts';

const TRANSIT_UNDERLAY = '#05080C';

/** Empty for what isn't in the air. */
export function formatFlightLevel(metres: number | null | undefined): string {
  if (!(Number(metres) > 0)) return '';
  return `FL${String(Math.round((metres! * FEET_PER_METRE) / 100)).padStart(3, '0')}`;
}

/** Empty for what isn't under way. */
export function formatKnots(knots: number | null | undefined): string {
  return Number(knots) > 0 ? `${Math.round(knots!)} kn` : '';
}

function monoTextWidth(text: string | null | undefined, charWidthPx: number): number {
  return (text?.length ?? 0) * charWidthPx;
}

/** The two lines of a contact's label. */
export function composeLabel({ id, klass, metric }: { id?: unknown; klass?: unknown; metric?: unknown }): {
  primary: string;
  secondary: string;
} {
  const parts = [klass, metric].map((part) => String(part ?? '').trim()).filter(Boolean);
  return { primary: String(id ?? '').slice(0, 18), secondary: parts.join(' · ').slice(0, 26) };
}

/** A box with up to two lines. */
export function measureLabelCard(primary: string, secondary: string | null | undefined, charWidthPx: number) {
  const hasSec = Boolean(secondary);
  const textWidth = Math.max(monoTextWidth(primary, charWidthPx), monoTextWidth(secondary, charWidthPx));
  return {
    w: Math.ceil(7 + textWidth + 6),
    h: hasSec ? 30 : 19,
    idBase: 12,
    subBase: hasSec ? 23 : 0,
    textX: 7,
    hasSec,
  };
}

/** A box with one line, which ends in a smaller text. */
export function measureTrackLabel(primary: string, micro: string | null | undefined, charWidthPx: number) {
  const hasMicro = Boolean(micro);
  const primaryWidth = monoTextWidth(primary, charWidthPx);
  const microWidth = hasMicro ? 6 + monoTextWidth(micro, 0.9 * charWidthPx) : 0;
  return {
    w: Math.ceil(7 + primaryWidth + microWidth + 6),
    h: 19,
    baseline: 12,
    primaryX: 7,
    microX: 7 + primaryWidth + 6,
    hasMicro,
  };
}

export function rectIntersectsAny(
  rect: LabelRect | null | undefined,
  rects: readonly (LabelRect | null | undefined)[] | null | undefined,
  paddingPx = 0,
): boolean {
  if (!rect || !rects) return false;
  return rects.some(
    (other) =>
      other &&
      rect.x < other.x + other.w + paddingPx &&
      rect.x + rect.w + paddingPx > other.x &&
      rect.y < other.y + other.h + paddingPx &&
      rect.y + rect.h + paddingPx > other.y,
  );
}

/** Linear between two distances, and held beyond them. */
export function nearFarScale(distance: number, near: number, nearValue: number, far: number, farValue: number): number {
  if (!(far > near) || distance <= near) return nearValue;
  if (distance >= far) return farValue;
  return nearValue + ((distance - near) / (far - near)) * (farValue - nearValue);
}

/** Rises from 0 to 1 in the given time. */
export function acquireAlpha(startMs: number, nowMs: number, durationMs: number): number {
  if (!Number.isFinite(startMs) || !(durationMs > 0)) return 1;
  return clamp((nowMs - startMs) / durationMs, 0, 1);
}

const TIER_BY_TYPE: Readonly<Record<string, string>> = { SEA: 'sea', SAT: 'space', VEH: 'vehicle' };

/** Names the colour of a detectable object. */
export function resolveTier({ tier, type }: { tier?: string | null; type?: string | null }): string {
  return tier || TIER_BY_TYPE[type ?? ''] || 'civil';
}

/** Adds the four corners of a target box to the path. */
export function appendCornerBracket(
  path: Path2D | CanvasPath,
  centerX: number,
  centerY: number,
  halfWidth: number,
  halfHeight: number,
): void {
  const arm = Math.max(4, Math.floor(0.55 * Math.min(halfWidth, halfHeight)));
  const left = centerX - halfWidth;
  const right = centerX + halfWidth;
  const top = centerY - halfHeight;
  const bottom = centerY + halfHeight;
  path.moveTo(left, top + arm);
  path.lineTo(left, top);
  path.lineTo(left + arm, top);
  path.moveTo(right - arm, top);
  path.lineTo(right, top);
  path.lineTo(right, top + arm);
  path.moveTo(right, bottom - arm);
  path.lineTo(right, bottom);
  path.lineTo(right - arm, bottom);
  path.moveTo(left + arm, bottom);
  path.lineTo(left, bottom);
  path.lineTo(left, bottom - arm);
}

/** The same on pixel centres, so that thin lines stay sharp. */
export function appendTransitBracket(
  path: Path2D | CanvasPath,
  centerX: number,
  centerY: number,
  halfWidth: number,
  halfHeight: number,
): void {
  appendCornerBracket(
    path,
    Math.floor(centerX) + 0.5,
    Math.floor(centerY) + 0.5,
    Math.round(halfWidth),
    Math.round(halfHeight),
  );
}

/** Strokes the current path with a dark line under the coloured one, so that it reads on any ground. */
export function paintTransitBracket(context: CanvasRenderingContext2D, colour: string, alpha = 1): void {
  context.save();
  context.globalCompositeOperation = 'source-over';
  context.globalAlpha = alpha;
  context.strokeStyle = TRANSIT_UNDERLAY;
  context.lineWidth = 3.25;
  context.stroke();
  context.strokeStyle = colour;
  context.lineWidth = 1.25;
  context.stroke();
  context.restore();
}
