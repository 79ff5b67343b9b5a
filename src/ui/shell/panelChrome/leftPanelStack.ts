import { sum } from '../../../lib/sum.ts';
import {
  AUTO_COLLAPSED,
  giveBack,
  isOpen,
  isSmallPage,
  markCollapsed,
  measureClosedHeight,
  measureNaturalHeight,
  obstacleBoxes,
  type PanelStackOptions,
  preferredFirst,
  rowGapOf,
  setProperty,
  stackPanels,
} from './panelStack.ts';
import { type Band, centerSafeBand, choosePanelsToAutoCollapse, splitStackHeights } from './stackHeights.ts';

/**
 * How the column stands: at its usual height, centred on the page when it is taller, or from edge to edge with only the
 * open panels when it is taller still.
 */
type StackMode = 'normal' | 'tail' | 'focus';

const TOP = '--left-stack-safe-top';
const BOTTOM = '--left-stack-safe-bottom';
const PANEL_HEIGHT = '--left-panel-allocated-height';

/** Fits the left column to the page. Returns where it begins, in pixels; null where the stylesheet places it. */
export function layoutLeftPanelStack(stack: HTMLElement, options: PanelStackOptions): number | null {
  const { obstacles, hud, preferredPanelId, onCollapse, onRetry } = options;
  const panels = stackPanels(stack);
  if (isSmallPage()) {
    releaseStack(stack, panels);
    return null;
  }
  // Under a HUD, panels that gave way wait until something else changes, or they would open and close for ever.
  if (!hud.visible) giveBack(stack, onCollapse);

  const viewportHeight = Math.max(1, innerHeight);
  const { freeBand, safeBand } = findBands(stack, obstacles, viewportHeight);
  const open = preferredFirst(panels.filter(isOpen), preferredPanelId);
  const closed = panels.filter((panel) => !isOpen(panel));
  const gap = rowGapOf(stack);
  const naturalHeights = open.map(measureNaturalHeight);
  const required = sum(naturalHeights) + sum(closed.map(measureClosedHeight)) + gap * Math.max(0, panels.length - 1);
  const { mode, band } = chooseMode(stack, { required, hasOpen: open.length > 0, viewportHeight, freeBand, safeBand });

  const allocatedHeights =
    mode === 'focus'
      ? splitStackHeights({ naturalHeights, availableHeight: band.bottom - band.top - gap * (open.length - 1) })
      : naturalHeights;
  if (hud.visible) {
    const collapseLaterPanels = mode === 'focus' && hud.variant === 'tactical';
    const giveWay = choosePanelsToAutoCollapse({ naturalHeights, allocatedHeights, collapseLaterPanels });
    for (const index of giveWay) markCollapsed(open[index]!, AUTO_COLLAPSED, true, onCollapse);
    if (giveWay.length > 0) {
      onRetry();
      return band.top;
    }
  }

  const share = (pixels: number) => (pixels / viewportHeight) * 100;
  setProperty(stack, TOP, `${share(band.top).toFixed(3)}vh`);
  setProperty(stack, BOTTOM, `${share(viewportHeight - band.bottom).toFixed(3)}vh`);
  for (const panel of closed) setProperty(panel, PANEL_HEIGHT, null);
  for (const [index, panel] of open.entries()) {
    setProperty(panel, PANEL_HEIGHT, `${allocatedHeights[index]!.toFixed(1)}px`);
  }
  stack.classList.toggle('layout-focus', mode === 'focus');
  stack.classList.toggle('layout-tail', mode === 'tail');
  Object.assign(stack.dataset, {
    layoutMode: mode,
    safeTopPct: share(band.top).toFixed(2),
    safeBottomPct: share(band.bottom).toFixed(2),
    availableHeightPct: share(safeBand.bottom - safeBand.top).toFixed(2),
    requiredHeightPct: share(required).toFixed(2),
    tailAvailableHeightPct: share(freeBand.bottom - freeBand.top).toFixed(2),
    expandedCount: open.length,
  });
  return band.top;
}

/** Hands the column to the stylesheet: on a phone an open panel is a sheet. */
function releaseStack(stack: HTMLElement, panels: readonly HTMLElement[]): void {
  setProperty(stack, TOP, null);
  setProperty(stack, BOTTOM, null);
  for (const panel of panels) setProperty(panel, PANEL_HEIGHT, null);
  stack.classList.toggle('layout-focus', false);
  stack.classList.toggle('layout-tail', false);
  stack.dataset.layoutMode = 'mobile';
}

/** What the things above and below leave free, and the part of it where the column usually stands. */
function findBands(
  stack: HTMLElement,
  obstacles: Iterable<Element>,
  viewportHeight: number,
): { freeBand: Band; safeBand: Band } {
  const usualTop = viewportHeight * 0.26;
  const gap = viewportHeight * 0.012;
  const lane = stack.getBoundingClientRect();
  let freeTop = viewportHeight * 0.04;
  let freeBottom = viewportHeight * 0.96;
  for (const { left, right, top, bottom } of obstacleBoxes(stack, obstacles)) {
    if (right <= lane.left || left >= lane.right) continue;
    if (top >= usualTop) freeBottom = Math.min(freeBottom, top - gap);
    else if (bottom <= viewportHeight / 2) freeTop = Math.max(freeTop, bottom + gap);
  }
  const freeBand = { top: freeTop, bottom: freeBottom };
  const band = { top: Math.max(usualTop, freeTop), bottom: freeBottom };
  return {
    freeBand,
    safeBand: centerSafeBand({ viewportHeight, band, freeBand, minimumHeight: viewportHeight * 0.16 }),
  };
}

interface StackNeeds {
  required: number;
  hasOpen: boolean;
  viewportHeight: number;
  freeBand: Band;
  safeBand: Band;
}

/** A column leaves its mode a little later than it entered it, or one on the edge would flicker. */
function chooseMode(
  { classList }: HTMLElement,
  { required, hasOpen, viewportHeight, freeBand, safeBand }: StackNeeds,
): { mode: StackMode; band: Band } {
  const wasTail = classList.contains('layout-tail');
  const margin = viewportHeight * 0.01;
  const spare = wasTail || classList.contains('layout-focus') ? 2 * margin : margin;
  const overflows = hasOpen && required > safeBand.bottom - safeBand.top - spare;

  const top = Math.min((viewportHeight - required) / 2, safeBand.top);
  const tail = { top, bottom: top + required };
  const slack = wasTail ? margin : -margin;
  const tailFits = hasOpen && tail.top >= freeBand.top - slack && tail.bottom <= freeBand.bottom + slack;

  if (tailFits) return { mode: 'tail', band: tail };
  return overflows ? { mode: 'focus', band: freeBand } : { mode: 'normal', band: safeBand };
}
