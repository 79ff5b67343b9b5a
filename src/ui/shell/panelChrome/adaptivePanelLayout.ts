import { Lifetime } from '../../../lib/lifetime.ts';
import { sum } from '../../../lib/sum.ts';
import { layoutLeftPanelStack } from './leftPanelStack.ts';
import {
  AUTO_COLLAPSED,
  giveBack,
  type HudState,
  isOpen,
  isSmallPage,
  markCollapsed,
  setProperty,
} from './panelStack.ts';
import { layoutRightPanelStack } from './rightPanelStack.ts';

type Side = 'left' | 'right';

const BOTH_SIDES_OBSTACLES = [
  '#title-bar',
  '#style-indicator',
  '#top-center-actions',
  '.messages',
  '#intel-hud > *',
  '#cockpit-hud .cockpit-topline > div',
  '#cockpit-hud .rim .value',
  '#cockpit-context',
  '#zlm-voice-control',
  '#globe-credits',
  '#key-setup-chip',
  '.dock-pinned > .dock-popover-content',
];
const OBSTACLES: Record<Side, string> = {
  left: [...BOTH_SIDES_OBSTACLES, '#location-bar', '#control-panel', '#pp-toggles', '#param-slider-panel'].join(),
  right: [...BOTH_SIDES_OBSTACLES, '#cockpit-signal-stream', '#command-dock'].join(),
};

/** On a phone these open as sheets over the lower half of the globe, where there is room for one. */
export const SHEETS = '.stacks > aside > [data-panel-id], #command-dock > [data-panel-id]';
const TRAY_GAP = 12;
/** By then the HUD has faded in or out. */
const HUD_SETTLE_MS = 240;
/** By then the cockpit has taken its place. */
const COCKPIT_SETTLE_MS = 300;

export interface AdaptivePanelLayoutOptions {
  readHud: () => HudState;
  /** Fits the cockpit's own panels. */
  scheduleCockpitLayout: () => void;
  /** The layout closed or opened a panel. */
  onCollapse: (panel: HTMLElement) => void;
}

export interface ScheduleOptions {
  /** First gives the panels back that had to close for want of room. */
  reconsiderAutoCollapse?: boolean;
}

/** Keeps both columns of panels fitted to the page, whatever changes on it, and at most once a frame. */
export class AdaptivePanelLayout {
  readonly #options: AdaptivePanelLayoutOptions;
  readonly #lifetime = new Lifetime();
  readonly #observers: (ResizeObserver | MutationObserver)[] = [];
  readonly #stacks = {
    left: document.getElementById('left-panel-stack'),
    right: document.getElementById('right-context-rail'),
  };
  readonly #dock = document.getElementById('command-dock');
  readonly #preferred: Record<Side, HTMLElement | null> = { left: null, right: null };
  readonly #reconsidered = new Set<Side>();
  /** The panel that was opened last, by whomever. */
  #sheet: Element | null = null;
  #frame: number | null = null;
  #settleTimer: number | null = null;

  constructor(options: AdaptivePanelLayoutOptions) {
    this.#options = options;
  }

  /** Call once every region of the page stands. */
  start(): void {
    const resized = new ResizeObserver(() => this.schedule());
    const watched = `.stacks [data-panel-id], .dock-popover-content, ${OBSTACLES.left}, ${OBSTACLES.right}`;
    for (const node of document.querySelectorAll(watched)) resized.observe(node);
    // Never the styles, which a layout writes itself.
    const changed = new MutationObserver(() => this.schedule());
    const attributeFilter = ['class', 'hidden', 'data-variant'];
    for (const stack of Object.values(this.#stacks)) {
      if (stack) changed.observe(stack, { subtree: true, childList: true, characterData: true, attributeFilter });
    }
    const hud = document.getElementById('intel-hud');
    if (hud) changed.observe(hud, { subtree: true, attributeFilter });
    this.#observers.push(resized, changed);

    this.#lifetime.listen(window, 'resize', () => this.#reconsider());
    this.#lifetime.listen(hud, 'transitionend', () => this.#reconsider());
    // A tray needs its place only once it has faded in.
    this.#lifetime.listen(this.#dock, 'transitionend', ({ propertyName }) => {
      if (propertyName === 'opacity') this.schedule();
    });
    this.#lifetime.listen(window, 'zlm:cockpit-mode-changed', () => {
      this.schedule();
      this.#lifetime.timeout(() => this.schedule(), COCKPIT_SETTLE_MS);
    });
    this.schedule();
  }

  /** Notes that the user opened or closed a panel: the one opened last gives way last. */
  prefer(panel: HTMLElement, isOpened: boolean): void {
    const side = this.sideOf(panel);
    if (!side) return;
    // A panel inside another keeps that one open.
    const outermost = panel.closest<HTMLElement>(SHEETS);
    const preferred = isOpened ? outermost : this.#preferred[side] === panel ? null : this.#preferred[side];
    if (preferred === this.#preferred[side]) return;
    this.#preferred[side] = preferred;
    this.schedule(side, { reconsiderAutoCollapse: true });
  }

  /** Notes the panel that a phone may show. */
  showSheet(panel: HTMLElement): void {
    this.#sheet = panel.closest(SHEETS);
  }

  /** The column in which a panel stands. */
  sideOf(panel: HTMLElement): Side | null {
    if (this.#stacks.left?.contains(panel)) return 'left';
    return this.#stacks.right?.contains(panel) ? 'right' : null;
  }

  /** Fits both columns at the next frame: each stands level with the other. */
  schedule(side?: Side | null, { reconsiderAutoCollapse = false }: ScheduleOptions = {}): void {
    if (side && reconsiderAutoCollapse && this.#stacks[side]) this.#reconsidered.add(side);
    this.#frame ??= this.#lifetime.frame(() => {
      this.#frame = null;
      this.#layout();
    });
  }

  /** For a HUD that appeared, went or changed its layout: now and, with `settle`, once more when it has faded. */
  scheduleForHud({ settle = false } = {}): void {
    this.#reconsider();
    if (!settle) return;
    this.#lifetime.cancelTimeout(this.#settleTimer);
    this.#settleTimer = this.#lifetime.timeout(() => this.#reconsider(), HUD_SETTLE_MS);
  }

  destroy(): void {
    this.#lifetime.destroy();
    for (const observer of this.#observers) observer.disconnect();
  }

  #reconsider(): void {
    this.schedule('left', { reconsiderAutoCollapse: true });
    this.schedule('right', { reconsiderAutoCollapse: true });
    this.#options.scheduleCockpitLayout();
  }

  #layout(): void {
    const { readHud, onCollapse } = this.#options;
    const { left, right } = this.#stacks;
    if (isSmallPage()) {
      this.#keepOneSheet();
    } else {
      if (this.#dock) giveBack(this.#dock, onCollapse);
      for (const side of this.#reconsidered) giveBack(this.#stacks[side]!, onCollapse);
    }
    this.#reconsidered.clear();

    const optionsFor = (side: Side) => ({
      obstacles: document.querySelectorAll(OBSTACLES[side]),
      hud: readHud(),
      preferredPanelId: this.#preferred[side]?.id ?? null,
      onCollapse,
      onRetry: () => this.schedule(),
    });
    const leftTop = left && layoutLeftPanelStack(left, optionsFor('left'));
    if (right) layoutRightPanelStack(right, { ...optionsFor('right'), leftTop });
    if (this.#dock) stackTrays(this.#dock);
  }

  /** Whatever else is open waits for a wider page. */
  #keepOneSheet(): void {
    const open = [...document.querySelectorAll<HTMLElement>(SHEETS)].filter(isOpen);
    const kept = open.find((panel) => panel === this.#sheet) ?? open[0];
    for (const panel of open) {
      if (panel !== kept) markCollapsed(panel, AUTO_COLLAPSED, true, this.#options.onCollapse);
    }
  }
}

/** Trays that stay open stand on top of one another, a passing one above them, and the voice card above all. */
function stackTrays(dock: HTMLElement): void {
  const pinned = [...dock.querySelectorAll<HTMLElement>('.dock-pinned:not(.collapsed) > .dock-popover-content')];
  const heightOf = (trays: HTMLElement[]) => `${sum(trays.map(({ offsetHeight }) => offsetHeight + TRAY_GAP))}px`;
  const lower = pinned.filter((tray) => !tray.parentElement!.classList.contains('dock-pinned-top'));
  setProperty(dock, '--dock-lower-pinned-height', heightOf(lower));
  setProperty(dock, '--dock-pinned-stack-height', heightOf(pinned));

  const open = [...dock.querySelectorAll<HTMLElement>('[data-panel-id]:not(.collapsed) > .dock-popover-content')];
  if (isSmallPage() && open.length === 0) {
    // A sheet stands on the dock, or else the row of closed panels.
    const below =
      document.querySelector<HTMLElement>('.stacks > aside > .panel:not(.collapsed, [hidden])') ??
      document.querySelector<HTMLElement>('.stacks');
    if (below) open.push(below);
  }
  setProperty(dock, '--dock-covered-height', heightOf(open));
}
