import { byId, setText } from '../../../lib/dom.ts';
import type { Lifetime } from '../../../lib/lifetime.ts';

const COCKPIT_BRIEF_CYCLE_MS = 9_000;
const COCKPIT_BRIEF_PAGES = [
  {
    id: 'signals',
    kicker: 'LIVE SIGNALS',
    subtitle: 'OBSERVED / MAPPED PINGS',
    source: 'SOURCE-BACKED EVENTS · NO SYNTHETIC NEWS',
  },
  {
    id: 'news',
    kicker: 'REGIONAL NEWS',
    subtitle: 'LATEST LOCATION-MATCHED REPORTING',
    source: 'GOOGLE NEWS RSS · LOCATION QUERY · RECENT',
  },
  {
    id: 'local',
    kicker: 'LOCAL INFO',
    subtitle: 'PLACE / CONDITIONS / POSITION',
    source: 'NATURAL EARTH · OPEN-METEO · UTC',
  },
] as const;
const CYCLE_ON_HINT = 'Stop automatic page cycling. Previous, Next, and the SIG/NEWS/LOCAL tabs stay available.';
const CYCLE_OFF_HINT =
  'Cycle briefing pages automatically every 9 seconds (Signals → News → Local). Pauses while you hover or focus the panel. Live signal data refreshes continuously either way.';

export interface BriefingOptions {
  lifetime: Lifetime;
  /** The cockpit is active, and the panel is expanded. */
  isInSight(): boolean;
  onResize(): void;
}

/** Turns the three pages of the briefing panel, by hand or on a timer. */
export class BriefingPages {
  readonly #options: BriefingOptions;
  readonly #panel = byId('cockpit-signal-stream');
  readonly #tabs = [...this.#panel.querySelectorAll<HTMLElement>('[data-cockpit-brief-index]')];
  #index = 0;
  #isCycling = false;
  #timer: number | null = null;

  constructor(options: BriefingOptions) {
    const { lifetime } = options;
    this.#options = options;
    lifetime.listen(byId('cockpit-brief-previous'), 'click', () => this.showBriefPage(this.#index - 1));
    lifetime.listen(byId('cockpit-brief-next'), 'click', () => this.showBriefPage(this.#index + 1));
    lifetime.listen(byId('cockpit-brief-auto'), 'click', () => this.setBriefAutoRotate(!this.#isCycling));
    lifetime.listen(document, 'visibilitychange', () => this.restartRotation());
    for (const [index, tab] of this.#tabs.entries()) lifetime.listen(tab, 'click', () => this.showBriefPage(index));
    this.setBriefAutoRotate(false);
  }

  showBriefPage(index: number): void {
    const count = COCKPIT_BRIEF_PAGES.length;
    this.#index = ((index % count) + count) % count;
    const { id, kicker, subtitle, source } = COCKPIT_BRIEF_PAGES[this.#index]!;
    for (const page of this.#panel.querySelectorAll<HTMLElement>('[data-cockpit-brief-page]')) {
      page.hidden = page.dataset.cockpitBriefPage !== id;
    }
    for (const [each, tab] of this.#tabs.entries())
      tab.ariaCurrent = String(tab.classList.toggle('active', each === this.#index));
    setText(byId('cockpit-brief-kicker'), kicker);
    setText(byId('cockpit-brief-subtitle'), subtitle);
    setText(byId('cockpit-brief-position'), `${this.#index + 1} / ${count}`);
    setText(byId('cockpit-brief-source'), source);
    this.#panel.dataset.briefPage = id;
    this.restartRotation();
    this.#options.onResize();
  }

  setBriefAutoRotate(enabled: boolean): void {
    const button = byId('cockpit-brief-auto');
    this.#isCycling = enabled;
    button.ariaPressed = String(enabled);
    button.textContent = button.ariaLabel = enabled ? 'CYCLE ON' : 'CYCLE OFF';
    button.title = enabled ? CYCLE_ON_HINT : CYCLE_OFF_HINT;
    this.restartRotation();
  }

  /** Begins the wait for the next page anew, or ends it while nobody can see the pages. */
  restartRotation(): void {
    const { lifetime, isInSight } = this.#options;
    lifetime.cancelTimeout(this.#timer);
    if (!this.#isCycling || !isInSight() || document.hidden) return;
    this.#timer = lifetime.timeout(() => {
      // A pressed button keeps the focus, too; only the keyboard's holds the page.
      if (this.#panel.matches(':hover, :has(:focus-visible)')) this.restartRotation();
      else this.showBriefPage(this.#index + 1);
    }, COCKPIT_BRIEF_CYCLE_MS);
  }
}
