import type { LabelRect } from '../labels/labelGrid.ts';
import type { OccluderRect } from './occluders.ts';
import type { OverlayLabel, OverlayPlacement } from './overlayLabel.ts';

/** Finds the side on which a chosen label covers least of the panels, of the labels chosen before it and of its thing. */
export function leastCovering(
  label: OverlayLabel,
  occluders: readonly OccluderRect[],
  chosen: readonly OverlayLabel[],
  chosenBefore: number,
): OverlayPlacement {
  let best = label.placements[0]!;
  let least = Number.POSITIVE_INFINITY;
  const isSideAsked = label.entry.placement !== 'auto';
  for (const placement of label.placements) {
    const rect = placement.box;
    // Near an edge a card is pushed back into the window, and perhaps over the very thing it names.
    let covered = overlap(rect, label.screenX - 4, label.screenY - 4, 8, 8);
    // A panel above the overlay hides the card, but over any other the card would hide the panel.
    for (const { x, y, w, h, hard } of occluders) covered += overlap(rect, x, y, w, h) * (hard ? 1000 : 1);
    for (let index = 0; index < chosenBefore; index += 1) {
      const other = chosen[index]!.placement!.box;
      covered += overlap(rect, other.x, other.y, other.w, other.h) * 10;
    }
    // Of equally good sides it takes the one that its layer asks for, or else keeps the one it has.
    if (covered > least || (covered === least && (isSideAsked || placement.corner !== label.side))) continue;
    least = covered;
    best = placement;
  }
  return best;
}

function overlap(rect: LabelRect, x: number, y: number, w: number, h: number): number {
  const across = Math.min(rect.x + rect.w, x + w) - Math.max(rect.x, x);
  const down = Math.min(rect.y + rect.h, y + h) - Math.max(rect.y, y);
  return across > 0 && down > 0 ? across * down : 0;
}
