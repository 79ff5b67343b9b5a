import { type PanelState, SHARE_PANELS } from '../../../data/links/shareHash.ts';
import type { ShareLinkManager } from '../../../data/links/shareLinkManager.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { isCyberTheme } from '../../../overlay/sonar/sonarActivity.ts';
import { revealAnswers } from '../../page/revealAnswer.ts';
import { keepSlidersWhileScrolling } from '../../page/sliderTouch.ts';
import { AdaptivePanelLayout, type ScheduleOptions, SHEETS } from './adaptivePanelLayout.ts';
import { syncCollapseButtons } from './collapseButton.ts';
import { createHoverDisclosure, createPanelDisclosure, type DisclosureRequest } from './panelDisclosure.ts';
import { keepCollapsed, recallCollapsed, retirePositions } from './panelMemory.ts';
import { ACCORDION_COLLAPSED, AUTO_COLLAPSED, gaveWay, isOpen, isSmallPage } from './panelStack.ts';

/** The part of the cockpit view that takes turns with the panels. */
export interface CockpitPanels {
  readonly active: boolean;
  readonly contextCollapsed: boolean;
  setContextCollapsed(collapsed: boolean): void;
  setSignalCollapsed(collapsed: boolean, options?: { user?: boolean }): void;
  scheduleContextLayout(): void;
}

export interface PanelChromeOptions {
  readHud?: () => { readonly visible: boolean; getVariant(): string } | null | undefined;
  readCockpit?: () => CockpitPanels | null | undefined;
  readShareLinks?: () => Pick<ShareLinkManager, 'claimRestoreLane' | 'onPanelStateChange'> | null | undefined;
  /** Whether the page was opened with a shared view, whose panels win over those of this browser. */
  readInitialShare?: () => unknown;
  showToast?: (text: string) => void;
  /** The compact radio controls, which live in the Global Context panel. */
  radio?: { close(): void; sync(): void };
}

export interface CollapseOptions {
  /** The user, or the voice agent for them, asked for this very panel. */
  explicit?: boolean;
  /** A shared view asks for it. */
  restore?: boolean;
  persist?: boolean;
  syncShare?: boolean;
}

/** The dock's trays; they open one at a time, unless pinned. */
const TRAYS = ['control-panel', 'location-bar'];
/** Panels that stand inside another, without which they can't be seen. */
const HOSTS: Readonly<Record<string, string>> = { 'radio-panel': 'global-context-panel' };

/**
 * The one place where panels open and close. Whoever asks, the rules between panels hold, the choice is remembered,
 * the buttons tell it, links carry it, and the columns are fitted anew.
 */
export class PanelChrome {
  readonly #options: PanelChromeOptions;
  readonly #layout: AdaptivePanelLayout;
  readonly #disclosures: { destroy(): void }[] = [];
  readonly #lifetime = new Lifetime();
  /** Which panels were closed when the cockpit opened. */
  #beforeCockpit: Map<string, boolean> | null = null;
  /** The cockpit's context card made room for the data panel. */
  #contextGaveWay = false;

  constructor(options: PanelChromeOptions = {}) {
    this.#options = options;
    this.#layout = new AdaptivePanelLayout({
      readHud: () => {
        const hud = options.readHud?.();
        return { visible: hud?.visible ?? false, variant: hud?.getVariant() ?? '' };
      },
      scheduleCockpitLayout: () => options.readCockpit?.()?.scheduleContextLayout(),
      onCollapse: (panel) => this.syncPanelCollapseButton(panel),
    });
  }

  /** Binds the panels of the page and brings back how the user left them. Call once, when every region stands. */
  initPanelChrome(): void {
    const buttons = [...document.querySelectorAll<HTMLElement>('.panel-collapse-btn[data-collapse-target]')];
    for (const panelId of new Set(buttons.map(({ dataset }) => dataset.collapseTarget!))) {
      const panel = document.getElementById(panelId);
      if (!panel) continue;
      const own = buttons.filter(({ dataset }) => dataset.collapseTarget === panelId);
      this.#disclosures.push(createPanelDisclosure({ panel, buttons: own, onChange: this.#requestsFor(panelId) }));
      this.#restoreCollapsed(panel);
    }
    for (const trayId of TRAYS) this.#initTray(trayId);
    if (retirePositions()) this.#options.showToast?.('Panel layout updated — positions reset to new defaults');
    this.#layout.start();
    const { signal } = this.#lifetime;
    keepSlidersWhileScrolling(document, signal);
    revealAnswers(document, signal);
  }

  setPanelCollapsed(
    panelId: string,
    collapsed: boolean,
    { explicit = false, restore = false, persist = true, syncShare = true }: CollapseOptions = {},
  ): void {
    const panel = document.getElementById(panelId);
    if (!panel) return;
    const { readShareLinks, readCockpit, radio } = this.#options;
    const isUserAct = explicit && !restore;
    if (isUserAct) {
      readShareLinks?.()?.claimRestoreLane('panel', panelId);
      this.#layout.prefer(panel, !collapsed);
    }
    const hostId = HOSTS[panelId];
    if (!collapsed && hostId) {
      // Under the cyber HUD the host takes its turn among the panels of the rail.
      this.setPanelCollapsed(hostId, false, { explicit: explicit && isCyberTheme(), restore, persist, syncShare });
    }
    if (isOpen(panel) !== collapsed && !gaveWay(panel)) {
      this.syncPanelCollapseButton(panel);
      return;
    }
    if (!collapsed) {
      this.#layout.showSheet(panel);
      for (const rival of restore ? [] : this.#rivalsOf(panel, isUserAct)) {
        this.setPanelCollapsed(rival.id, true, { explicit, persist, syncShare: false });
      }
      if (panelId === 'global-context-panel') radio?.close();
    }

    panel.classList.remove(AUTO_COLLAPSED, ACCORDION_COLLAPSED);
    panel.classList.toggle('collapsed', collapsed);
    if (panelId === 'data-panel') this.#takeTurnsWithCockpit(readCockpit?.(), collapsed);
    this.syncPanelCollapseButton(panel);
    if (persist) keepCollapsed(panelId, collapsed);
    this.#layout.schedule(this.#layout.sideOf(panel), { reconsiderAutoCollapse: true });
    if (syncShare) readShareLinks?.()?.onPanelStateChange();
  }

  /**
   * Opens a panel that has something to show now, unless the user once closed it. A small page has room for one panel,
   * which may be the one in use: there the panel's name above the dock is enough.
   */
  offerPanel(panelId: string, { explicit = true } = {}): void {
    if (isSmallPage() || recallCollapsed(panelId)) return;
    this.setPanelCollapsed(panelId, false, { explicit, persist: false });
  }

  /**
   * Closes a panel that has nothing to show any more, but not under the pointer: a second press of its switch would hit
   * the globe. Returns whether it did.
   */
  withdrawPanel(panelId: string): boolean {
    const panel = document.getElementById(panelId);
    if (!panel || panel.matches(':hover') || (!isOpen(panel) && !gaveWay(panel))) return false;
    const hadFocus = panel.contains(document.activeElement);
    this.setPanelCollapsed(panelId, true, { persist: false });
    if (hadFocus) panel.querySelector<HTMLElement>('.panel-collapse-btn')?.focus({ preventScroll: true });
    return true;
  }

  /** On a small page, a sheet that has done its work gives the globe free. */
  closeSheet(panelId: string): void {
    // The click that ended its work may still reach the sheet, and would open it again.
    if (isSmallPage()) this.#lifetime.frame(() => this.setPanelCollapsed(panelId, true));
  }

  /** Keeps a tray of the dock open, or lets it close again. Returns whether it is pinned now. */
  setCommandDockPanelPinState(
    trayId: string,
    pinned?: boolean,
    { restore = false, persist = true, syncShare = true }: Omit<CollapseOptions, 'explicit'> = {},
  ): boolean | undefined {
    const tray = document.getElementById(trayId);
    const button = document.querySelector(`.dock-pin-btn[data-pin-target="${trayId}"]`);
    if (!tray || !button) return undefined;
    const isPinned = tray.classList.toggle('dock-pinned', pinned);
    button.ariaPressed = String(isPinned);
    const others = TRAYS.filter((id) => id !== trayId).map((id) => document.getElementById(id));
    const top = isPinned ? tray : others.find((other) => other?.classList.contains('dock-pinned'));
    for (const each of [tray, ...others]) each?.classList.toggle('dock-pinned-top', each === top);

    const options = { explicit: !restore, restore, persist, syncShare: false };
    if (isPinned) this.setPanelCollapsed(trayId, false, options);
    else if (!restore && !tray.matches(':hover')) this.setPanelCollapsed(trayId, true, options);
    this.#layout.schedule();
    if (syncShare) this.#options.readShareLinks?.()?.onPanelStateChange(restore ? null : trayId);
    return isPinned;
  }

  syncPanelCollapseButton(panel: HTMLElement): void {
    syncCollapseButtons(panel);
    if (panel.id === 'radio-panel' || panel.id === 'global-context-panel') this.#options.radio?.sync();
  }

  /** Fits the columns to the page at the next frame, for a panel or a region whose size or place changed. */
  schedulePanelLayout(side?: 'left' | 'right' | null, options?: ScheduleOptions): void {
    this.#layout.schedule(side, options);
  }

  /** For a HUD that appeared, went or changed its layout; `settle` waits for its fading too. */
  scheduleAdaptivePanelLayout(options?: { settle?: boolean }): void {
    this.#layout.scheduleForHud(options);
  }

  /** The panels as a link describes them. One that only gave way to others counts as open. */
  buildSharePanelState(): PanelState | null {
    const specs = SHARE_PANELS.flatMap(({ id, pinnable }) => {
      const panel = document.getElementById(id);
      if (!panel) return [];
      const collapsed = !isOpen(panel) && !gaveWay(panel);
      return pinnable ? { id, collapsed, pinned: panel.classList.contains('dock-pinned') } : { id, collapsed };
    });
    return specs.length > 0 ? { specs } : null;
  }

  restorePanelState(state: PanelState | null | undefined): void {
    if (!state) return;
    const options = { restore: true, persist: false, syncShare: false };
    for (const { id, pinnable } of SHARE_PANELS) {
      const spec = state.specs.find((candidate) => candidate.id === id);
      if (!spec) continue;
      const pinned = pinnable && typeof spec.pinned === 'boolean' ? spec.pinned : null;
      if (pinned !== null) this.setCommandDockPanelPinState(id, pinned, options);
      this.setPanelCollapsed(id, spec.collapsed && !pinned, options);
    }
    this.#options.readShareLinks?.()?.onPanelStateChange();
  }

  /** Clears the view for the cockpit. */
  enterCockpit(): void {
    this.#contextGaveWay = false;
    this.#beforeCockpit = new Map();
    const rail = [...document.querySelectorAll('#right-context-rail > [data-panel-id]')].map(({ id }) => id);
    // The radio comes before the panel around it, which it would open again.
    for (const id of ['data-panel', 'scene-panel', 'radio-panel', ...rail]) {
      const panel = document.getElementById(id);
      if (!panel) continue;
      this.#beforeCockpit.set(id, !isOpen(panel) && !gaveWay(panel));
      this.setPanelCollapsed(id, true, { persist: false, syncShare: false });
    }
    const cockpit = this.#options.readCockpit?.();
    cockpit?.setContextCollapsed(false);
    cockpit?.setSignalCollapsed(false, { user: true });
  }

  exitCockpit(): void {
    const before = this.#beforeCockpit;
    this.#beforeCockpit = null;
    this.#contextGaveWay = false;
    for (const [id, collapsed] of before ?? []) {
      this.setPanelCollapsed(id, collapsed, { persist: false, syncShare: false });
    }
  }

  destroy(): void {
    this.#layout.destroy();
    this.#lifetime.destroy();
    for (const disclosure of this.#disclosures) disclosure.destroy();
  }

  #requestsFor(panelId: string): DisclosureRequest {
    return (collapsed, options) => this.setPanelCollapsed(panelId, collapsed, options);
  }

  #initTray(trayId: string): void {
    const panel = document.getElementById(trayId);
    const toggle = panel?.querySelector<HTMLElement>(`[data-dock-toggle-target="${trayId}"]`);
    if (!panel || !toggle) return;
    panel.classList.add('collapsed');
    this.syncPanelCollapseButton(panel);
    this.#disclosures.push(
      createHoverDisclosure({
        panel,
        toggle,
        openDelayMs: 140,
        closeDelayMs: 420,
        onChange: this.#requestsFor(trayId),
        focusTarget: () =>
          panel.querySelector<HTMLElement>('.map-stack-chip.active') ?? panel.querySelector('.map-stack-chip'),
      }),
    );
    const pin = panel.querySelector(`.dock-pin-btn[data-pin-target="${trayId}"]`);
    this.#lifetime.listen(pin, 'click', (event) => {
      event.stopPropagation(); // a click on a closed tray opens it
      this.setCommandDockPanelPinState(trayId);
    });
  }

  /** The panel as the user left it, unless a shared view is about to say how it stands. */
  #restoreCollapsed(panel: HTMLElement): void {
    const isShared = Boolean(this.#options.readInitialShare?.());
    const stored = isShared ? null : recallCollapsed(panel.id);
    const usual =
      !isOpen(panel) || (stored === null && (panel.id === 'pp-toggles' || (isSmallPage() && panel.matches(SHEETS))));
    panel.classList.toggle('collapsed', stored ?? usual);
    if (stored === false) this.#layout.showSheet(panel);
    this.syncPanelCollapseButton(panel);
  }

  /** The panels that have to close when this one opens. */
  #rivalsOf(panel: HTMLElement, isUserAct: boolean): HTMLElement[] {
    const isRival = (other: HTMLElement) => isOpen(other) && !other.contains(panel) && !panel.contains(other);
    const among = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)].filter(isRival);
    if (isSmallPage()) return among(SHEETS);
    if (TRAYS.includes(panel.id)) return among('#command-dock > [data-panel-id]:not(.dock-pinned)');
    return isCyberTheme() && isUserAct && panel.parentElement?.id === 'right-context-rail'
      ? among('#right-context-rail > [data-panel-id]:not([hidden])')
      : [];
  }

  /** In the cockpit, the data panel and the context card stand in the same place. */
  #takeTurnsWithCockpit(cockpit: CockpitPanels | null | undefined, collapsed: boolean): void {
    const isAffected = collapsed ? this.#contextGaveWay : cockpit?.contextCollapsed === false;
    if (!cockpit?.active || !isAffected) return;
    this.#contextGaveWay = !collapsed;
    cockpit.setContextCollapsed(!collapsed);
  }
}
