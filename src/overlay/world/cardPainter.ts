import { clamp } from '../../lib/clamp.ts';
import { smoothstep } from '../../lib/smoothstep.ts';
import { OVERLAY_CARD_STYLE as STYLE } from '../labels/cardStyles.ts';
import type { LabelRect } from '../labels/labelGrid.ts';
import { isSelected } from './cardLayout.ts';
import type { OverlayLabel } from './overlayLabel.ts';
import type { SettledEntry } from './settledEntry.ts';

/** Under a thin bright line, so that it reads on snow as well as on sea. */
const LEADER_UNDERLAY = 'rgba(4, 12, 16, 0.55)';

export interface CardPaintOptions {
  now: number;
  dpr: number;
  /** The card that the keyboard points at. */
  focusedKey: string | null;
}

/** Paints a label with its leader. Expects left-aligned text on the alphabetic baseline. */
export function paintCard(
  ctx: CanvasRenderingContext2D,
  label: OverlayLabel,
  alpha: number,
  { now, dpr, focusedKey }: CardPaintOptions,
): void {
  const { entry, scale } = label;
  const { text, heading, lines, picture, w, h, accent } = label.layout!;
  const { box: rect } = label.placement!;
  const drawIn = leaderAnimation(entry, now);

  paintLeader(ctx, label, alpha, label.leaderProgress * drawIn.leader);
  if (entry.anchorDot) paintAnchorDot(ctx, label, alpha);

  ctx.globalAlpha = alpha * label.contentAlpha * drawIn.content;
  if (ctx.globalAlpha === 0) return;
  let { x, y } = rect;
  if (scale !== 1) {
    ctx.translate(x, y);
    ctx.scale(scale, scale);
    x = 0;
    y = 0;
  }

  const selected = isSelected(entry) || entry.variant === 'tracked';
  const radius = entry.thumbnailRadius ?? STYLE.radius;
  ctx.beginPath();
  ctx.roundRect(x, y, w, h, radius);
  ctx.fillStyle = entry.thumbnailBackground ?? (selected ? STYLE.selectedBackground : STYLE.background);
  ctx.fill();
  ctx.beginPath();
  ctx.roundRect(x + 0.5, y + 0.5, w - 1, h - 1, Math.max(0, radius - 0.5));
  ctx.lineWidth = 1;
  ctx.strokeStyle = selected ? accent : STYLE.border;
  ctx.stroke();

  if (picture) paintPicture(ctx, entry, x + picture.x, y + picture.y, picture.w, picture.h);
  if (entry.thumbnailRuleHeight) {
    ctx.fillStyle = entry.thumbnailRuleColor ?? accent;
    ctx.fillRect(x + 1, y + 1, w - 2, entry.thumbnailRuleHeight);
  }

  const textX = x + text.padX;
  let baseline = y + text.padY + text.headingH - 2;
  if (heading) {
    ctx.font = entry.thumbnailTitleFont ?? text.headingFont;
    ctx.fillStyle = entry.thumbnailTitleColor ?? STYLE.title;
    ctx.fillText(heading, textX, baseline);
  }
  if (lines.length > 0) {
    ctx.font = text.lineFont;
    ctx.fillStyle = STYLE.detail;
    for (const line of lines) {
      baseline += text.lineH;
      ctx.fillText(line, textX, baseline);
    }
  }
  if (scale !== 1) ctx.setTransform(dpr, 0, 0, dpr, 0, 0);
  if (focusedKey === entry.key) paintFocusRing(ctx, rect);
}

function paintPicture(
  ctx: CanvasRenderingContext2D,
  { image }: SettledEntry,
  x: number,
  y: number,
  w: number,
  h: number,
) {
  const frame = image && 'stamp' in image ? image.frame : image;
  if (!frame) return;
  try {
    ctx.drawImage(frame, x, y, w, h);
  } catch {
    // A broken picture leaves its card empty.
  }
}

/** White inside a dark halo, like the focus ring of the page. */
function paintFocusRing(ctx: CanvasRenderingContext2D, { x, y, w, h }: LabelRect): void {
  ctx.globalAlpha = 1;
  ctx.beginPath();
  ctx.roundRect(x - 2, y - 2, w + 4, h + 4, STYLE.radius + 2);
  ctx.strokeStyle = 'rgba(2, 8, 12, 0.9)';
  ctx.lineWidth = 4;
  ctx.stroke();
  ctx.strokeStyle = '#fff';
  ctx.lineWidth = 2;
  ctx.stroke();
}

function paintAnchorDot(
  ctx: CanvasRenderingContext2D,
  { screenX, screenY, layout }: OverlayLabel,
  alpha: number,
): void {
  ctx.globalAlpha = alpha;
  ctx.beginPath();
  ctx.arc(screenX, screenY, STYLE.anchorDotRadius, 0, 2 * Math.PI);
  ctx.fillStyle = layout!.accent;
  ctx.fill();
  ctx.strokeStyle = STYLE.anchorDotStroke;
  ctx.lineWidth = STYLE.anchorDotStrokeWidth;
  ctx.stroke();
}

/** A thin line from the anchor's marker to the card, as far as `progress` says. */
function paintLeader(ctx: CanvasRenderingContext2D, label: OverlayLabel, alpha: number, progress: number): void {
  if (progress <= 0) return;
  const { entry, leaderOffset, layout } = label;
  const { box: rect, corner } = label.placement!;
  const isVertical = corner === 'above' || corner === 'below';
  const towards = corner === 'above' || corner === 'left' ? -leaderOffset : leaderOffset;
  // Along pixel centres, so that it stays thin.
  const fromX = isVertical ? Math.floor(label.screenX) + 0.5 : label.screenX + towards;
  const fromY = isVertical ? label.screenY + towards : Math.floor(label.screenY) + 0.5;
  // A card that was pushed back into the window has its leader at the nearest point of its edge.
  const insetX = isVertical ? 4 : 0;
  const insetY = isVertical ? 0 : 4;
  const toX = clamp(fromX, rect.x + insetX, rect.x + rect.w - insetX);
  const toY = clamp(fromY, rect.y + insetY, rect.y + rect.h - insetY);

  ctx.beginPath();
  ctx.moveTo(fromX, fromY);
  if (entry.leaderStyle === 'elbow') {
    // First along the card, then straight to it.
    const bendX = isVertical ? rect.x + Math.min(rect.w - 18, Math.max(18, 0.22 * rect.w)) : fromX;
    const bendY = isVertical ? fromY : rect.y + clamp(0.12 * rect.h, 12, 26);
    const endX = isVertical ? bendX : toX;
    const endY = isVertical ? toY : bendY;
    const first = Math.abs(bendX - fromX) + Math.abs(bendY - fromY);
    const second = Math.abs(endX - bendX) + Math.abs(endY - bendY);
    const drawn = progress * (first + second);
    const untilBend = first > 0 ? Math.min(1, drawn / first) : 1;
    ctx.lineTo(fromX + (bendX - fromX) * untilBend, fromY + (bendY - fromY) * untilBend);
    if (drawn > first) {
      const afterBend = (drawn - first) / second;
      ctx.lineTo(bendX + (endX - bendX) * afterBend, bendY + (endY - bendY) * afterBend);
    }
  } else {
    ctx.lineTo(fromX + (toX - fromX) * progress, fromY + (toY - fromY) * progress);
  }
  ctx.globalAlpha = alpha;
  ctx.strokeStyle = LEADER_UNDERLAY;
  ctx.lineWidth = 3;
  ctx.stroke();
  ctx.strokeStyle = entry.thumbnailLeaderColor ?? layout!.accent;
  ctx.lineWidth = entry.anchorDot ? STYLE.leaderWidth : 1;
  ctx.stroke();
}

const AT_REST = { leader: 1, content: 1 };
const drawingIn = { leader: 0.5, content: 0.5 };

/** The leader is drawn first, ever more slowly; then the card fades in. */
export function leaderAnimation(
  { leaderAnimationMs, leaderAnimationStartedAt, leaderDrawRatio }: SettledEntry,
  now: number,
): Readonly<typeof AT_REST> {
  if (leaderAnimationMs === 0) return AT_REST;
  const progress = clamp((now - leaderAnimationStartedAt) / leaderAnimationMs, 0, 1);
  const reveal = clamp((progress - leaderDrawRatio) / Math.max(0.1, 1 - leaderDrawRatio), 0, 1);
  drawingIn.leader = 1 - (1 - Math.min(1, progress / leaderDrawRatio)) ** 3;
  drawingIn.content = smoothstep(reveal);
  return drawingIn;
}

/** A one-line label on its plate, for painters with layouts of their own. */
export interface LabelPlate extends LabelRect {
  plate: string;
  accent: string;
  leadFromX: number;
  leadFromY: number;
  leadToX: number;
  leadToY: number;
  label: string;
  font: string;
  primary: string;
  primaryX: number;
  /** A smaller text beside it. */
  micro?: string;
  microX: number;
  microFont: string;
  baseline: number;
}

export function paintLabelPlate(ctx: CanvasRenderingContext2D, plate: LabelPlate, alpha = 1): void {
  ctx.globalAlpha = alpha * 0.6;
  ctx.beginPath();
  ctx.moveTo(plate.leadFromX, plate.leadFromY);
  ctx.lineTo(plate.leadToX, plate.leadToY);
  ctx.strokeStyle = plate.accent;
  ctx.lineWidth = 1;
  ctx.stroke();
  ctx.globalAlpha = alpha;
  ctx.beginPath();
  ctx.roundRect(plate.x, plate.y, plate.w, plate.h, STYLE.radius);
  ctx.fillStyle = plate.plate;
  ctx.fill();
  ctx.fillStyle = plate.label;
  ctx.font = plate.font;
  ctx.fillText(plate.primary, plate.primaryX, plate.baseline);
  if (!plate.micro) return;
  ctx.globalAlpha = alpha * 0.8;
  ctx.font = plate.microFont;
  ctx.fillText(plate.micro, plate.microX, plate.baseline);
}
