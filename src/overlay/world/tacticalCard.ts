import type { WorldOverlayEntry } from '../worldOverlayEntry.ts';

/** How a card stands above or below a marker of this size. A selected card always shows. */
export function tacticalCard(markerPx: number, selected: boolean) {
  const gapPx = Math.max(12, markerPx + 8);
  return {
    variant: selected ? 'selected' : 'card',
    selected,
    protected: selected,
    cardStyle: 'tactical',
    collisionGroup: 'ambient-card',
    edgeFade: 'keyhole',
    horizonCull: true,
    terrainOcclusion: false,
    gapPx,
    leaderOffsetPx: gapPx - 6,
    verticalOnly: true,
    viewportMargin: 4,
  } satisfies Partial<WorldOverlayEntry>;
}
