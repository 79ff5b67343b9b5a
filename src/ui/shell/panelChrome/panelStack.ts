import type { Obstacle } from './panelLane.ts';

/** Closed to make room, not by the user: it comes back when there is room again. */
export const AUTO_COLLAPSED = 'layout-auto-collapsed';
/** Closed because another panel of the rail is open; it comes back with another layout of the HUD. */
export const ACCORDION_COLLAPSED = 'cyber-accordion-collapsed';

export interface HudState {
  readonly visible: boolean;
  readonly variant: string;
}

/** What both columns of panels are fitted by. */
export interface PanelStackOptions {
  /** Whatever stands on the page and must not be covered. */
  obstacles: Iterable<Element>;
  hud: HudState;
  /** The panel that the user opened last; it gives way last. */
  preferredPanelId: string | null;
  /** The layout closed or opened a panel. */
  onCollapse: (panel: HTMLElement) => void;
  /** With fewer panels open the others fit differently, so another pass is due. */
  onRetry: () => void;
}

/** A closed panel that steps aside has no height, but needs it again when it returns. */
const closedHeights = new WeakMap<HTMLElement, number>();
const MIN_CLOSED_HEIGHT = 36;

export function stackPanels(stack: HTMLElement): HTMLElement[] {
  return [...stack.querySelectorAll<HTMLElement>(':scope > [data-panel-id]:not([hidden])')];
}

export function isOpen(panel: HTMLElement): boolean {
  return !panel.classList.contains('collapsed');
}

/** The user left the panel open, but a layout closed it. */
export function gaveWay(panel: HTMLElement): boolean {
  return panel.matches(`.${AUTO_COLLAPSED}, .${ACCORDION_COLLAPSED}`);
}

/** Closes a panel for a reason that is not the user's, or takes that reason back. */
export function markCollapsed(
  panel: HTMLElement,
  mark: typeof AUTO_COLLAPSED | typeof ACCORDION_COLLAPSED,
  collapsed: boolean,
  onCollapse: (panel: HTMLElement) => void,
): void {
  panel.classList.toggle('collapsed', collapsed);
  panel.classList.toggle(mark, collapsed);
  onCollapse(panel);
}

/** Opens every panel again that had to close for want of room. */
export function giveBack(stack: HTMLElement, onCollapse: (panel: HTMLElement) => void): void {
  for (const panel of stack.querySelectorAll<HTMLElement>(`.${AUTO_COLLAPSED}`)) {
    markCollapsed(panel, AUTO_COLLAPSED, false, onCollapse);
  }
}

export function preferredFirst(panels: readonly HTMLElement[], preferredPanelId: string | null): HTMLElement[] {
  return panels.toSorted((a, b) => Number(b.id === preferredPanelId) - Number(a.id === preferredPanelId));
}

/** The rectangles of what can be seen beside the column. */
export function obstacleBoxes(stack: HTMLElement, obstacles: Iterable<Element>): Obstacle[] {
  return [...obstacles]
    .filter(
      (node) => !stack.contains(node) && node.checkVisibility({ opacityProperty: true, visibilityProperty: true }),
    )
    .map((node) => node.getBoundingClientRect())
    .filter(({ width, height }) => width * height > 0);
}

/** The height at which nothing in the panel would have to scroll, found without moving what the user has scrolled to. */
export function measureNaturalHeight(panel: HTMLElement): number {
  const content = panel.firstElementChild;
  const parts = content ? [content, ...content.children] : [];
  const hidden = parts.reduce((height, part) => height + Math.max(0, part.scrollHeight - part.clientHeight), 0);
  const lists = [...panel.querySelectorAll('.panel-body > *')].reduce((height, list) => height + hiddenInList(list), 0);
  return Math.ceil(panel.getBoundingClientRect().height + hidden + lists);
}

/** A list that scrolls within the panel may have a greatest height of its own. */
function hiddenInList(list: Element): number {
  const { overflowY, maxHeight } = getComputedStyle(list);
  if (overflowY !== 'auto' && overflowY !== 'scroll') return 0;
  const most = maxHeight.endsWith('px') ? Number.parseFloat(maxHeight) : Number.POSITIVE_INFINITY;
  return Math.max(0, Math.min(list.scrollHeight, most) - list.clientHeight);
}

export function measureClosedHeight(panel: HTMLElement): number {
  if (panel.offsetHeight > 0) closedHeights.set(panel, panel.offsetHeight);
  return closedHeights.get(panel) ?? MIN_CLOSED_HEIGHT;
}

export function rowGapOf(stack: HTMLElement): number {
  return Number.parseFloat(getComputedStyle(stack).rowGap) || 0;
}

/** Null takes the property away. */
export function setProperty({ style }: HTMLElement, name: string, value: string | null): void {
  if (style.getPropertyValue(name) !== (value ?? '')) style.setProperty(name, value);
}

/** Too narrow or too low for columns of panels: one opens at a time, as a sheet. The stylesheets ask the same. */
export function isSmallPage(): boolean {
  return matchMedia('(max-width: 720px), (max-height: 600px)').matches;
}
