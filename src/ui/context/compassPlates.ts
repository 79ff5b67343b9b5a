import type { LabelRect } from '../../overlay/labels/labelGrid.ts';
import { rectIntersectsAny } from '../../overlay/labels/labelKit.ts';

const GAP_PX = 4;
/** Farther from its arrow, nobody would know whose plate it is. */
const MAX_STEPS = 2;

/**
 * Moves plates up or down until none touches another, or what is taken already. The first ones choose first; null stands
 * for a plate without room.
 */
export function arrangePlates(
  plates: readonly LabelRect[],
  taken: readonly LabelRect[],
  heightPx: number,
): (LabelRect | null)[] {
  const placed = [...taken];
  return plates.map((plate) => {
    for (let step = 0; step <= MAX_STEPS; step += 1) {
      for (const way of step === 0 ? [0] : [1, -1]) {
        const moved = { ...plate, y: plate.y + way * step * (plate.h + GAP_PX) };
        const isInside = moved.y >= GAP_PX && moved.y + moved.h <= heightPx - GAP_PX;
        if (!isInside || rectIntersectsAny(moved, placed, GAP_PX - 1)) continue;
        placed.push(moved);
        return moved;
      }
    }
    return null;
  });
}
