/** A rectangle on the page that must not be covered. */
export interface Obstacle {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

export interface LaneOptions {
  viewportHeight: number;
  panelHeight: number;
  laneLeft: number;
  laneRight: number;
  obstacles?: readonly Obstacle[];
  /** Where a panel may stand when nothing is in the way. */
  baseTop: number;
  baseBottom: number;
  gap?: number;
  align?: 'center' | 'start';
}

export interface LanePlacement {
  readonly top: number;
  readonly maxHeight: number;
  readonly safeTop: number;
  readonly safeBottom: number;
  /** The panel is taller than its place. */
  readonly constrained: boolean;
}

/**
 * Finds the place of a panel in an upright lane of the page: below what stands in the upper half, above what stands in
 * the lower one. Null when the page has no such lane.
 */
export function placePanelInLane({
  viewportHeight,
  panelHeight,
  laneLeft,
  laneRight,
  obstacles = [],
  baseTop,
  baseBottom,
  gap = 12,
  align = 'center',
}: LaneOptions): LanePlacement | null {
  if (!Number.isFinite(viewportHeight + panelHeight + laneLeft + laneRight + baseTop + baseBottom)) return null;
  if (viewportHeight <= 0 || laneRight <= laneLeft) return null;
  const middle = viewportHeight / 2;
  let safeTop = Math.max(0, baseTop);
  let safeBottom = Math.min(viewportHeight, baseBottom);
  for (const { left, right, top, bottom } of obstacles) {
    if (right <= laneLeft || left >= laneRight || bottom <= top) continue;
    if (bottom <= middle) safeTop = Math.max(safeTop, bottom + gap);
    else if (top >= middle) safeBottom = Math.min(safeBottom, top - gap);
  }
  safeBottom = Math.max(safeTop, safeBottom);
  const maxHeight = safeBottom - safeTop;
  const leftOver = maxHeight - Math.min(panelHeight, maxHeight);
  return {
    top: align === 'start' ? safeTop : safeTop + leftOver / 2,
    maxHeight,
    safeTop,
    safeBottom,
    constrained: panelHeight > maxHeight,
  };
}

/** The tactical HUD shows an open panel alone. */
export function useExclusivePanelLayout({
  hudVariant,
  hasExpandedPanel,
}: {
  hudVariant: string;
  hasExpandedPanel: boolean;
}): boolean {
  return hudVariant === 'tactical' && hasExpandedPanel;
}
