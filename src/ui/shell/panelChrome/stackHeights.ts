import { clamp } from '../../../lib/clamp.ts';
import { sum } from '../../../lib/sum.ts';

/** Below this a panel shows little more than its title. */
const MINIMUM_HEIGHT = 96;

export interface SplitStackHeightsOptions {
  /** What each panel would need to show everything. */
  naturalHeights: readonly number[];
  availableHeight: number;
}

/** Shares a height among panels: none gets more than it needs, and none shrinks to its title while there is room. */
export function splitStackHeights({ naturalHeights, availableHeight }: SplitStackHeightsOptions): number[] {
  const total = sum(naturalHeights);
  if (total <= availableHeight) return [...naturalHeights];
  const floors = naturalHeights.map((natural) => Math.min(natural, MINIMUM_HEIGHT));
  const floor = sum(floors);
  const rest = availableHeight - floor;
  if (rest <= 0) return floors.map((height) => (height * Math.max(0, availableHeight)) / floor);
  return naturalHeights.map((natural, index) => {
    const height = floors[index]!;
    return height + (rest * (natural - height)) / (total - floor);
  });
}

export interface AutoCollapseOptions {
  naturalHeights: readonly number[];
  allocatedHeights: readonly number[];
  /** Leaves one panel open, whatever the others would get. */
  collapseLaterPanels?: boolean;
}

/** Which panels to close because too little of them would be seen. The first one always stays. */
export function choosePanelsToAutoCollapse({
  naturalHeights,
  allocatedHeights,
  collapseLaterPanels = false,
}: AutoCollapseOptions): number[] {
  return naturalHeights.flatMap((natural, index) =>
    index > 0 && (collapseLaterPanels || allocatedHeights[index]! < natural / 2) ? [index] : [],
  );
}

/** A stretch of the page's height, in pixels from its top. */
export interface Band {
  readonly top: number;
  readonly bottom: number;
}

export interface CenterSafeBandOptions {
  viewportHeight: number;
  band: Band;
  /** The most that the things around the column leave free. */
  freeBand: Band;
  minimumHeight: number;
}

/** Moves a column's band to the middle of the page, as far as that leaves it tall enough. */
export function centerSafeBand({ viewportHeight, band, freeBand, minimumHeight }: CenterSafeBandOptions): Band {
  const low = Math.max(0, freeBand.top);
  const high = Math.max(low, Math.min(viewportHeight, freeBand.bottom));
  let top = clamp(band.top, low, high);
  let bottom = clamp(band.bottom, top, high);
  const middle = viewportHeight / 2;
  const reach = Math.min(middle - top, bottom - middle);
  if (reach > 0 && 2 * reach >= minimumHeight) {
    top = middle - reach;
    bottom = middle + reach;
  }
  if (bottom - top < minimumHeight) {
    top = Math.max(low, bottom - minimumHeight);
    bottom = Math.min(high, Math.max(bottom, top + minimumHeight));
  }
  return { top, bottom };
}
