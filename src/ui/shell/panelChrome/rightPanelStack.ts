import { sum } from '../../../lib/sum.ts';
import { placePanelInLane, useExclusivePanelLayout } from './panelLane.ts';
import {
  ACCORDION_COLLAPSED,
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
import { choosePanelsToAutoCollapse, splitStackHeights } from './stackHeights.ts';

export interface RightPanelStackOptions extends PanelStackOptions {
  /** Where the left column begins, in pixels: the rail starts level with it. */
  leftTop: number | null;
}

const TOP = '--right-stack-safe-top';
const MAX_HEIGHT = '--right-stack-max-height';
const PANEL_HEIGHT = '--right-panel-allocated-height';
/** Without a left column. */
const USUAL_TOP = 48;

/** Rails whose last pass closed panels. The next one fits what is left and closes no more. */
const retried = new WeakSet<HTMLElement>();

/** Fits the rail of panels on the right to the page, and to what the HUD's layout asks of it. */
export function layoutRightPanelStack(rail: HTMLElement, options: RightPanelStackOptions): void {
  const { obstacles, hud, leftTop, onCollapse, onRetry } = options;
  const isRetry = retried.delete(rail);
  const panels = stackPanels(rail);
  if (isSmallPage()) {
    rail.classList.toggle('layout-exclusive', false);
    releaseRail(rail, panels);
    return;
  }
  const isTactical = hud.visible && hud.variant === 'tactical';
  if (!isTactical) giveBack(rail, onCollapse);
  const preferred = preferredPanel(panels, options.preferredPanelId);
  keepAccordion(panels, hud.variant === 'cyber', preferred, onCollapse);

  const isExclusive = useExclusivePanelLayout({ hudVariant: hud.variant, hasExpandedPanel: panels.some(isOpen) });

  const open = preferredFirst(panels.filter(isOpen), preferred?.id ?? null);
  const closed = panels.filter((panel) => !isOpen(panel));
  const rowGap = rowGapOf(rail);
  const naturalHeights = open.map(measureNaturalHeight);
  const heightOf = (some: readonly HTMLElement[]) => sum(some.map((panel) => measureClosedHeight(panel) + rowGap));
  // In the exclusive layout closed panels step aside; those that gave way would still need their room to return.
  const waiting = isExclusive ? closed.filter(({ classList }) => classList.contains(AUTO_COLLAPSED)) : closed;
  const openGaps = rowGap * Math.max(0, open.length - 1);
  const required = sum(naturalHeights) + openGaps + heightOf(waiting);

  const { left, right } = rail.getBoundingClientRect();
  const place = placePanelInLane({
    viewportHeight: innerHeight,
    panelHeight: required,
    laneLeft: left,
    laneRight: right,
    obstacles: obstacleBoxes(rail, obstacles),
    baseTop: leftTop ?? USUAL_TOP,
    baseBottom: innerHeight * 0.96,
    gap: Math.max(8, innerHeight * 0.012),
    align: 'start',
  });
  if (!place) return;

  // On a low page the closed panels could leave an open one no more than its header. They step aside then, too.
  const leastHeights = open.map((panel, index) => Math.min(naturalHeights[index]!, leastHeightOf(panel)));
  const isStarved = place.maxHeight - openGaps - heightOf(closed) < sum(leastHeights);
  const hidesClosed = isExclusive || (open.length > 0 && isStarved);
  rail.classList.toggle('layout-exclusive', hidesClosed);

  // It takes more room to leave the crowded layout than to enter it, or a panel on the edge would flicker.
  const slack = Math.max(48, innerHeight * 0.06);
  const isCrowded = rail.classList.contains('layout-focus')
    ? required >= place.maxHeight - slack
    : required > place.maxHeight;
  const availableHeight = Math.max(0, place.maxHeight - openGaps - (hidesClosed ? 0 : heightOf(closed)));
  const allocatedHeights = splitStackHeights({ naturalHeights, availableHeight });
  if (isTactical && !isRetry) {
    const giveWay = choosePanelsToAutoCollapse({ naturalHeights, allocatedHeights, collapseLaterPanels: isCrowded });
    for (const index of giveWay) markCollapsed(open[index]!, AUTO_COLLAPSED, true, onCollapse);
    if (giveWay.length > 0) {
      retried.add(rail);
      onRetry();
      return;
    }
  }

  setProperty(rail, TOP, toPixels(place.top));
  setProperty(rail, MAX_HEIGHT, toPixels(place.maxHeight));
  for (const panel of closed) setProperty(panel, PANEL_HEIGHT, null);
  for (const [index, panel] of open.entries()) setProperty(panel, PANEL_HEIGHT, toPixels(allocatedHeights[index]!));
  rail.classList.toggle('layout-focus', isCrowded);
  Object.assign(rail.dataset, {
    layoutMode: isCrowded ? 'focus' : 'normal',
    safeTop: place.safeTop.toFixed(1),
    safeBottom: place.safeBottom.toFixed(1),
    availableHeight: place.maxHeight.toFixed(1),
    requiredHeight: required.toFixed(1),
    expandedCount: open.length,
  });
}

/** Hands the rail to the stylesheet: on a phone an open panel is a sheet. */
function releaseRail(rail: HTMLElement, panels: readonly HTMLElement[]): void {
  setProperty(rail, TOP, null);
  setProperty(rail, MAX_HEIGHT, null);
  for (const panel of panels) setProperty(panel, PANEL_HEIGHT, null);
  rail.classList.toggle('layout-focus', false);
  rail.dataset.layoutMode = 'mobile';
}

/** The open panel that the user chose last, or works in. */
function preferredPanel(panels: readonly HTMLElement[], preferredPanelId: string | null): HTMLElement | undefined {
  const open = panels.filter(isOpen);
  return open.find(({ id }) => id === preferredPanelId) ?? open.find((panel) => panel.contains(document.activeElement));
}

/** Under the cyber HUD one panel is open at a time; with any other the rest comes back. */
function keepAccordion(
  panels: readonly HTMLElement[],
  isAccordion: boolean,
  preferred: HTMLElement | undefined,
  onCollapse: (panel: HTMLElement) => void,
): void {
  const open = panels.filter(isOpen);
  const kept = preferred ?? open[0];
  const changed = isAccordion
    ? open.filter((panel) => panel !== kept)
    : panels.filter(({ classList }) => classList.contains(ACCORDION_COLLAPSED));
  for (const panel of changed) markCollapsed(panel, ACCORDION_COLLAPSED, isAccordion, onCollapse);
}

function leastHeightOf(panel: HTMLElement): number {
  return Number.parseFloat(getComputedStyle(panel).getPropertyValue('--least-height'));
}

function toPixels(value: number): string {
  return `${value.toFixed(1)}px`;
}
