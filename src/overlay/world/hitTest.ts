import { OVERLAY_CARD_STYLE } from '../labels/cardStyles.ts';
import type { LabelRect } from '../labels/labelGrid.ts';
import type { Arrangement } from './arrangement.ts';
import type { OverlayLabel } from './overlayLabel.ts';
import type { SettledEntry } from './settledEntry.ts';

/** Cards fainter than this can't be seen, let alone be meant by a click. */
const FAINTEST_TARGET = 0.05;

export interface OverlayHitFilter {
  sourceId?: string;
  collisionGroup?: string;
  filter?: (entry: SettledEntry) => boolean;
  /** Takes the nearest card within so many pixels when none lies under the point. */
  reachPx?: number;
}

/** Where a card was painted, and its anchor. */
export interface OverlayPaintRect extends LabelRect {
  anchorX: number;
  anchorY: number;
}

export interface OverlayHit {
  sourceId: string;
  entryId: string;
  entry: SettledEntry;
  rect: OverlayPaintRect;
}

/** Painted in the last frame, and not taken back since. */
export function isOnShow(label: OverlayLabel, arrangement: Arrangement): boolean {
  const { source, sourceId, paintedAlpha } = label;
  const isPublished = source.options.visible && source.isShown && source.labels.get(sourceId) === label;
  return isPublished && arrangement.isShown(label) && paintedAlpha > 0.001;
}

export function findHit(
  arrangement: Arrangement,
  x: number,
  y: number,
  { sourceId, collisionGroup, filter, reachPx = 0 }: OverlayHitFilter,
): OverlayHit | null {
  let hit: OverlayLabel | null = null;
  let least = reachPx;
  for (let index = arrangement.count - 1; index >= 0 && !(hit && least === 0); index -= 1) {
    const label = arrangement.shown[index]!;
    const { entry } = label;
    if (!entry.interactive || label.paintedAlpha < FAINTEST_TARGET || !isOnShow(label, arrangement)) continue;
    const distance = distanceTo(label, x, y);
    if (distance > least || (hit && distance === least)) continue;
    if (sourceId !== undefined && entry.source !== sourceId) continue;
    if (collisionGroup !== undefined && entry.collisionGroup !== collisionGroup) continue;
    if (filter && !filter(entry)) continue;
    hit = label;
    least = distance;
  }
  return hit && { sourceId: hit.layerId, entryId: hit.sourceId, entry: hit.entry, rect: paintRectOf(hit) };
}

export function paintRectOf({ placement, screenX, screenY }: OverlayLabel): OverlayPaintRect {
  return { ...placement!.box, anchorX: screenX, anchorY: screenY };
}

/** 0 on the card, or on the dot that belongs to it. */
function distanceTo({ placement, entry, screenX, screenY }: OverlayLabel, x: number, y: number): number {
  const rect = placement!.box;
  const toCard = Math.hypot(Math.max(rect.x - x, 0, x - rect.x - rect.w), Math.max(rect.y - y, 0, y - rect.y - rect.h));
  if (!entry.anchorDot) return toCard;
  const toDot = Math.hypot(x - screenX, y - screenY) - OVERLAY_CARD_STYLE.anchorDotRadius;
  return Math.min(toCard, Math.max(0, toDot));
}
