/** Below this a panel shows little more than its title. */
const LEAST_PANEL_HEIGHT = 96;

/** Shares a height among panels: none gets more than it needs, and none shrinks to its title while there is room. */
export function splitStackHeights(naturalHeights: readonly number[], availableHeight: number): number[] {
  if (sum(naturalHeights) <= availableHeight) return [...naturalHeights];
  const floors = naturalHeights.map((natural) => Math.min(natural, LEAST_PANEL_HEIGHT));
  const rest = availableHeight - sum(floors);
  if (rest <= 0) return floors.map((floor) => (floor * Math.max(0, availableHeight)) / sum(floors));
  const excess = sum(naturalHeights) - sum(floors);
  return naturalHeights.map((natural, index) => floors[index]! + (rest * (natural - floors[index]!)) / excess);
}

/** The panels of which too little would be seen. The first one always stays. */
export function choosePanelsToAutoCollapse(
  naturalHeights: readonly number[],
  allocatedHeights: readonly number[],
  { collapseLaterPanels = false } = {},
): number[] {
  return naturalHeights.flatMap((natural, index) =>
    index > 0 && (collapseLaterPanels || allocatedHeights[index]! < natural / 2) ? [index] : [],
  );
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}
