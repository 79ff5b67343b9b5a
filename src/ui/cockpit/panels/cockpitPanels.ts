import type { RequestServices } from '../../../app/serverClient/requestServices.ts';
import type { GlobalContextLayer } from '../../../layers/globalContext/globalContextLayer.ts';
import { byId } from '../../../lib/dom.ts';
import type { Lifetime } from '../../../lib/lifetime.ts';
import { formatHeading } from '../hud/readoutFormats.ts';
import { aircraftName, type TrackedAircraftInfo } from '../trackedAircraft.ts';
import { BriefingPages } from './briefingPages.ts';
import { hasSheets, layOutCockpit } from './cockpitLayout.ts';
import { syncWeatherToggle, updateContext } from './contactReadout.ts';
import { LiveSignals } from './liveSignals.ts';
import { RegionalBriefing } from './regionalBrief.ts';

export type CockpitContext = Pick<
  GlobalContextLayer,
  'getContextSnapshot' | 'navigateNext' | 'navigatePrevious' | 'focusTarget'
>;

export interface CockpitPanelsOptions {
  lifetime: Lifetime;
  context: CockpitContext | undefined;
  regional: RequestServices['regional'];
}

/** The contact panel and the briefing panel: what they show, whether they are collapsed, and where they stand. */
export class CockpitPanels {
  active = false;
  contextCollapsed = false;
  signalCollapsed = false;
  /** The user's own last choice; an open popover collapses the briefing too. */
  signalUserCollapsed = false;

  readonly #options: CockpitPanelsOptions;
  readonly #signals: LiveSignals;
  readonly #pages: BriefingPages;
  readonly #brief: RegionalBriefing;
  #isLayoutPending = false;

  constructor(options: CockpitPanelsOptions) {
    const { lifetime, context, regional } = options;
    const onResize = () => this.scheduleContextLayout();
    this.#options = options;
    this.#signals = new LiveSignals(onResize);
    this.#pages = new BriefingPages({ lifetime, onResize, isInSight: () => this.active && !this.signalCollapsed });
    this.#brief = new RegionalBriefing(regional, onResize);

    const contactSize = new ResizeObserver(onResize);
    contactSize.observe(byId('cockpit-context'));
    lifetime.add(() => contactSize.disconnect());
    lifetime.add(() => this.#brief.reset());
    lifetime.listen(window, 'resize', onResize);
    lifetime.listen(document.getElementById('left-panel-stack'), 'transitionend', onResize); // it glides to its place
    lifetime.listen(byId('cockpit-context-toggle'), 'click', () => this.setContextCollapsed(!this.contextCollapsed));
    lifetime.listen(byId('cockpit-signal-toggle'), 'click', () =>
      this.setSignalCollapsed(!this.signalCollapsed, { user: true }),
    );
    lifetime.listen(byId('cockpit-signal-list'), 'click', ({ target }) => {
      const { signalLayer, signalId } = (target as Element).closest('button')?.dataset ?? {};
      if (signalLayer && signalId) context?.focusTarget(signalLayer, signalId, { origin: 'user' });
    });

    const weatherButton = byId('cockpit-weather-toggle');
    lifetime.listen(weatherButton, 'click', () => {
      const enabled = weatherButton.ariaPressed !== 'true';
      syncWeatherToggle(enabled);
      window.dispatchEvent(new CustomEvent('zlm:cockpit-weather-toggle', { detail: { enabled } }));
    });
    lifetime.listen(window, 'zlm:cockpit-weather-state', (event) => {
      syncWeatherToggle((event as CustomEvent<{ enabled?: boolean } | null>).detail?.enabled !== false);
    });
  }

  open(info: TrackedAircraftInfo): void {
    const detail = `${aircraftName(info)} · COURSE ${formatHeading(info.track)}°`;
    this.active = true;
    this.#signals.clear();
    this.#signals.pushCockpitSignal({ key: 'track', tone: 'track', title: 'TRACK ACQUIRED', detail });
    this.#pages.showBriefPage(0);
  }

  update(info: TrackedAircraftInfo, heading: number): void {
    this.#brief.maybeRefreshRegionalBrief(info);
    updateContext(this.#options.context?.getContextSnapshot() ?? null, { info, heading, signals: this.#signals });
  }

  close(): void {
    this.active = false;
    this.#pages.restartRotation();
    this.#brief.reset();
  }

  setContextCollapsed(collapsed: boolean): void {
    const expands = this.contextCollapsed && !collapsed;
    this.contextCollapsed = collapsed;
    showCollapsed(byId('cockpit-context'), byId('cockpit-context-toggle'), collapsed, {
      label: 'Contact panel',
      title: 'contact panel',
      icon: collapsed ? 'chevron_right' : 'chevron_left',
    });
    if (this.active && expands) window.dispatchEvent(new CustomEvent('zlm:cockpit-context-expanded'));
    this.scheduleContextLayout();
  }

  setSignalCollapsed(collapsed: boolean, { user = false } = {}): void {
    const expands = this.signalCollapsed && !collapsed;
    this.signalCollapsed = collapsed;
    if (user) this.signalUserCollapsed = collapsed;
    showCollapsed(byId('cockpit-signal-stream'), byId('cockpit-signal-toggle'), collapsed, {
      label: 'cockpit briefing panel',
      title: 'briefing panel',
      icon: collapsed ? 'right_panel_open' : 'right_panel_close',
    });
    this.#pages.restartRotation();
    if (this.active && expands) window.dispatchEvent(new CustomEvent('zlm:cockpit-signal-expanded'));
    this.scheduleContextLayout();
  }

  /** For Escape: collapses the expanded panel that holds the key's target. False when there is none. */
  collapseAround(target: Element | null): boolean {
    const inContext = !this.contextCollapsed && target?.closest('#cockpit-context');
    const inSignals = !this.signalCollapsed && target?.closest('#cockpit-signal-stream');
    if (inContext) this.setContextCollapsed(true);
    else if (inSignals) this.setSignalCollapsed(true, { user: true });
    else return false;
    const toggle = byId(inContext ? 'cockpit-context-toggle' : 'cockpit-signal-toggle');
    if (toggle === target) toggle.blur();
    else toggle.focus({ preventScroll: true });
    return true;
  }

  /** Any number of requests within a frame give one pass. */
  scheduleContextLayout(): void {
    if (!this.active || this.#isLayoutPending) return;
    this.#isLayoutPending = true;
    this.#options.lifetime.frame(() => {
      this.#isLayoutPending = false;
      if (!this.active) return;
      if (hasSheets() && !this.contextCollapsed && !this.signalCollapsed) {
        // Both are open at entry, and when a larger page becomes small.
        this.setContextCollapsed(true);
        this.setSignalCollapsed(true, { user: true });
      }
      layOutCockpit();
    });
  }
}

function showCollapsed(
  panel: HTMLElement,
  toggle: HTMLElement,
  collapsed: boolean,
  { label, title, icon }: { label: string; title: string; icon: string },
): void {
  const verb = collapsed ? 'Expand' : 'Collapse';
  panel.dataset.collapsed = String(collapsed);
  toggle.ariaExpanded = String(!collapsed);
  toggle.ariaLabel = `${verb} ${label}`;
  toggle.title = `${verb} ${title}`;
  toggle.firstElementChild!.textContent = icon;
}
