import { Lifetime } from '../../../lib/lifetime.ts';
import { followHudInRail } from './contextRail.ts';
import { AUTO_COLLAPSED, type HudState, isOpen, layoutPanelStack, releasePanelStack } from './panelStack.ts';

/** What the panels keep clear of, on either side. */
const OBSTACLES = [
  '#title-bar',
  '#style-indicator',
  '#top-center-actions',
  '.messages',
  '#intel-hud > *',
  '#cockpit-hud .cockpit-topline > div',
  '#cockpit-context',
  '#cockpit-signal-stream',
  '#globe-credits',
  '#command-dock',
  '#command-dock .dock-pinned > .dock-popover-content',
  '#key-setup-chip',
];

/** On a phone these open as sheets over the lower half of the globe, where there is room for one. */
export const SHEETS = '.stacks > aside > [data-panel-id], #command-dock > [data-panel-id]';
/** By then the HUD has faded in or out. */
const SETTLE_MS = 240;
/** By then the cockpit has taken its place. */
const COCKPIT_SETTLE_MS = 300;

export interface PanelLayoutOptions {
  readHud: () => HudState;
  /** Fits the cockpit's own panels. */
  scheduleCockpitLayout: () => void;
  /** A layout closed or opened the panel. */
  onCollapse: (panel: HTMLElement) => void;
}

/** Keeps both columns of panels fitted to the page, at most once a frame. */
export class PanelLayout {
  readonly #options: PanelLayoutOptions;
  readonly #lifetime = new Lifetime();
  readonly #observers: (ResizeObserver | MutationObserver)[] = [];
  readonly #left = document.getElementById('left-panel-stack');
  readonly #right = document.getElementById('right-context-rail');
  /** The panels that the user opened, the latest first: it gives way last. */
  #preferred: HTMLElement[] = [];
  /** The panel that was opened last, by whomever. */
  #sheet: Element | null = null;
  #frame: number | null = null;
  #reconsiders = false;
  #settleTimer: number | null = null;

  constructor(options: PanelLayoutOptions) {
    this.#options = options;
  }

  /** Call once every region of the page stands. */
  start(): void {
    const resized = new ResizeObserver(() => this.schedule());
    for (const node of document.querySelectorAll(`.stacks [data-panel-id], .dock-popover-content, ${OBSTACLES}`)) {
      resized.observe(node);
    }
    // Never the styles, which a layout writes itself.
    const changed = new MutationObserver(() => this.schedule());
    const attributeFilter = ['class', 'hidden', 'data-variant'];
    for (const stack of [this.#left, this.#right]) {
      if (stack) changed.observe(stack, { subtree: true, childList: true, characterData: true, attributeFilter });
    }
    const hud = document.getElementById('intel-hud');
    if (hud) changed.observe(hud, { subtree: true, attributeFilter });
    this.#observers.push(resized, changed);

    this.#lifetime.listen(window, 'resize', () => this.schedule({ reconsiderAutoCollapse: true }));
    this.#lifetime.listen(document, 'transitionend', ({ target }) => {
      if ((target as Element).matches?.('#intel-hud')) this.schedule({ reconsiderAutoCollapse: true });
      if ((target as Element).matches?.('.dock-popover-content')) this.schedule();
    });
    this.#lifetime.listen(window, 'zlm:cockpit-mode-changed', () => {
      this.schedule();
      this.#lifetime.timeout(() => this.schedule(), COCKPIT_SETTLE_MS);
    });
    this.schedule();
  }

  /** Notes that the user opened a panel, or closed it. */
  prefer(panel: HTMLElement, isOpened: boolean): void {
    const outermost = panel.closest<HTMLElement>(SHEETS);
    this.#preferred = this.#preferred.filter((other) => other !== outermost);
    if (isOpened && outermost) this.#preferred.unshift(outermost);
    this.schedule({ reconsiderAutoCollapse: true });
  }

  /** Notes the panel that a phone may show. */
  showSheet(panel: HTMLElement): void {
    this.#sheet = panel.closest(SHEETS);
  }

  /** `reconsiderAutoCollapse` first gives the panels back that had to close for want of room. */
  schedule({ reconsiderAutoCollapse = false } = {}): void {
    this.#reconsiders ||= reconsiderAutoCollapse;
    this.#frame ??= this.#lifetime.frame(() => {
      this.#frame = null;
      this.#layout();
    });
  }

  /** For a HUD that changed: now, and again once it has faded. */
  scheduleForHud(): void {
    const reconsider = () => {
      this.schedule({ reconsiderAutoCollapse: true });
      this.#options.scheduleCockpitLayout();
    };
    reconsider();
    this.#lifetime.cancelTimeout(this.#settleTimer);
    this.#settleTimer = this.#lifetime.timeout(reconsider, SETTLE_MS);
  }

  destroy(): void {
    this.#lifetime.destroy();
    for (const observer of this.#observers) observer.disconnect();
  }

  #layout(): void {
    const { readHud, onCollapse } = this.#options;
    const hud = readHud();
    raisePinnedTrays();
    if (isPhone()) {
      this.#layoutSheets();
      return;
    }
    if (this.#reconsiders || !hud.visible) this.#giveBack();
    this.#reconsiders = false;

    const obstacles = document.querySelectorAll(OBSTACLES.join());
    let baseTop = innerHeight * 0.04;
    for (const [side, stack] of [
      ['left', this.#left],
      ['right', this.#right],
    ] as const) {
      if (!stack) continue;
      const preferredPanelIds = this.#preferred.map(({ id }) => id);
      if (side === 'right') followHudInRail(stack, hud, preferredPanelIds, onCollapse);
      // Both columns begin at the same height.
      baseTop = layoutPanelStack(stack, { side, baseTop, obstacles, hud, preferredPanelIds, onCollapse });
    }
  }

  /** Whatever else is open waits for a wider page. */
  #layoutSheets(): void {
    if (this.#left) releasePanelStack(this.#left, 'left');
    if (this.#right) releasePanelStack(this.#right, 'right');
    for (const panel of document.querySelectorAll<HTMLElement>(SHEETS)) {
      if (!isOpen(panel) || panel === this.#sheet) continue;
      panel.classList.add('collapsed', AUTO_COLLAPSED);
      this.#options.onCollapse(panel);
    }
  }

  #giveBack(): void {
    for (const panel of document.querySelectorAll<HTMLElement>(`.${AUTO_COLLAPSED}`)) {
      panel.classList.remove('collapsed', AUTO_COLLAPSED);
      this.#options.onCollapse(panel);
    }
  }
}

export function isPhone(): boolean {
  return matchMedia('(max-width: 720px)').matches;
}

/** Of two pinned trays, the later one stands on top of the other. */
function raisePinnedTrays(): void {
  const lower = document.querySelector<HTMLElement>(
    '#command-dock > .dock-pinned:not(.dock-pinned-top, .collapsed) > .dock-popover-content',
  );
  document
    .getElementById('command-dock')
    ?.style.setProperty('--dock-lower-pinned-height', `${lower?.offsetHeight ?? 0}px`);
}
