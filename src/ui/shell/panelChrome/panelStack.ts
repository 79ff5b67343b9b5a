import { choosePanelsToAutoCollapse, splitStackHeights } from './stackHeights.ts';

/** Closed to make room, not by the user: it comes back when there is room again. */
export const AUTO_COLLAPSED = 'layout-auto-collapsed';

export interface HudState {
  readonly visible: boolean;
  readonly variant: string;
}

export interface PanelStackOptions {
  side: 'left' | 'right';
  /** Where the panels may begin, in pixels from the top of the page. */
  baseTop: number;
  /** Whatever stands on the page and must not be covered. */
  obstacles: Iterable<Element>;
  hud: HudState;
  /** The panels that the user opened, the latest first; it gives way last. */
  preferredPanelIds: readonly string[];
  onCollapse: (panel: HTMLElement) => void;
}

/** A closed panel that steps aside has no height, but needs it again when it returns. */
const closedHeights = new WeakMap<HTMLElement, number>();

/**
 * Fits a column of panels between the things above and below it. The column hangs from the top, so that a title stays
 * under the pointer that opens or closes its panel. Returns where it begins, in pixels from the top of the page.
 */
export function layoutPanelStack(stack: HTMLElement, options: PanelStackOptions): number {
  const { side, hud, preferredPanelIds, onCollapse } = options;
  const panels = stackPanels(stack);
  const open = byPreference(panels.filter(isOpen), preferredPanelIds);
  const closed = panels.filter((panel) => !isOpen(panel));
  for (const panel of closed) if (panel.offsetHeight) closedHeights.set(panel, panel.offsetHeight);

  const { top, bottom } = findRoom(stack, options);
  const room = bottom - top;
  const gap = Number.parseFloat(getComputedStyle(stack).rowGap) || 0;
  const naturalHeights = open.map(measureNaturalHeight);
  const required =
    sum(naturalHeights) + sum(closed.map((panel) => closedHeights.get(panel) ?? 0)) + gap * (panels.length - 1);
  // It takes a little more room to leave the crowded layout than to enter it, or a panel on the edge would flicker.
  const slack = innerHeight * (stack.classList.contains('layout-focus') ? 0.02 : 0.01);
  const isCrowded = open.length > 0 && required > room - slack;
  const heights = isCrowded ? splitStackHeights(naturalHeights, room - gap * (open.length - 1)) : naturalHeights;

  const isTactical = hud.variant === 'tactical';
  if (hud.visible && (isTactical || side === 'left')) {
    const giveWay = choosePanelsToAutoCollapse(naturalHeights, heights, {
      collapseLaterPanels: isCrowded && isTactical,
    });
    for (const index of giveWay) {
      open[index]!.classList.add('collapsed', AUTO_COLLAPSED);
      onCollapse(open[index]!);
    }
    // With fewer panels open, the others fit differently; that ends, as nothing opens again here.
    if (giveWay.length > 0) return layoutPanelStack(stack, options);
  }

  setProperty(stack, `--${side}-stack-safe-top`, toPixels(top));
  setProperty(stack, `--${side}-stack-safe-bottom`, toPixels(innerHeight - bottom));
  for (const panel of panels) {
    const height = isCrowded ? heights[open.indexOf(panel)] : undefined;
    setProperty(panel, `--${side}-panel-allocated-height`, height === undefined ? null : toPixels(height));
  }
  stack.classList.toggle('layout-focus', isCrowded);
  Object.assign(stack.dataset, {
    layoutMode: isCrowded ? 'focus' : 'normal',
    availableHeight: room.toFixed(1),
    requiredHeight: required.toFixed(1),
    expandedCount: open.length,
  });
  return top;
}

/** Hands the column to the stylesheet, as on a phone, where open panels are sheets. */
export function releasePanelStack(stack: HTMLElement, side: 'left' | 'right'): void {
  setProperty(stack, `--${side}-stack-safe-top`, null);
  setProperty(stack, `--${side}-stack-safe-bottom`, null);
  for (const panel of stackPanels(stack)) setProperty(panel, `--${side}-panel-allocated-height`, null);
  stack.classList.remove('layout-focus');
  stack.dataset.layoutMode = 'mobile';
}

export function stackPanels(stack: HTMLElement): HTMLElement[] {
  return [...stack.querySelectorAll<HTMLElement>(':scope > [data-panel-id]:not([hidden])')];
}

export function isOpen(panel: HTMLElement): boolean {
  return !panel.classList.contains('collapsed');
}

/** The panels that the user opened come first, the others in the order of the page. */
export function byPreference(panels: readonly HTMLElement[], preferredPanelIds: readonly string[]): HTMLElement[] {
  const preferred = preferredPanelIds.flatMap((id) => panels.find((panel) => panel.id === id) ?? []);
  return [...preferred, ...panels.filter((panel) => !preferred.includes(panel))];
}

/** The free height in the column's lane, below what stands in the upper half of the page and above the rest. */
function findRoom(stack: HTMLElement, { baseTop, obstacles }: PanelStackOptions): { top: number; bottom: number } {
  const lane = stack.getBoundingClientRect();
  const gap = Math.max(8, innerHeight * 0.012);
  let top = baseTop;
  let bottom = innerHeight * 0.96;
  for (const obstacle of obstacles) {
    if (stack.contains(obstacle) || !obstacle.checkVisibility({ opacityProperty: true, visibilityProperty: true }))
      continue;
    const box = obstacle.getBoundingClientRect();
    if (box.width * box.height === 0 || box.right <= lane.left || box.left >= lane.right) continue;
    if (box.bottom <= innerHeight / 2) top = Math.max(top, box.bottom + gap);
    else if (box.top >= innerHeight / 2) bottom = Math.min(bottom, box.top - gap);
  }
  return { top, bottom: Math.max(top, bottom) };
}

/** The height at which nothing in the panel would have to scroll. */
function measureNaturalHeight(panel: HTMLElement): number {
  const parts = [...(panel.firstElementChild?.children ?? [])];
  return panel.offsetHeight + sum(parts.map(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight));
}

/** Observers watch the page for changes: only real ones may be written. */
function setProperty({ style }: HTMLElement, name: string, value: string | null): void {
  if (style.getPropertyValue(name) !== (value ?? '')) style.setProperty(name, value);
}

function toPixels(value: number): string {
  return `${value.toFixed(1)}px`;
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}
