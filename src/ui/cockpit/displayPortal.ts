import { byId } from '../../lib/dom.ts';
import { Lifetime } from '../../lib/lifetime.ts';

/** The slot of each group, and a control by which the group is found. */
const GROUPS = {
  hud: 'hud-toggle',
  detection: 'detection-toggle',
  parameters: 'param-slider-panel',
  models3d: 'models3d-toggle',
};

/**
 * Lends four groups of the DISPLAY panel to the cockpit's popover while the cockpit is active. The controls themselves
 * move, with their listeners; the focus and both scroll positions are kept.
 */
export class CockpitDisplayPortal {
  active = false;

  readonly #lifetime = new Lifetime();
  readonly #standardBody = byId('pp-toggles').querySelector<HTMLElement>('.panel-body')!;
  readonly #cockpitPanel = byId('cockpit-display-panel');
  readonly #scrollTops = new Map<HTMLElement, number>();
  readonly #records: { group: HTMLElement; slot: Element; home: Comment }[];
  readonly #layout: () => void;
  /** The two frames after a move, in which the scroll position is put back. */
  #settling: Lifetime | null = null;

  constructor(layout: () => void) {
    this.#layout = layout;
    this.#records = Object.entries(GROUPS).map(([name, id]) => {
      const group = byId(id).closest<HTMLElement>('.pp-toggle-group') ?? byId(id);
      const home = document.createComment(`cockpit-display-home:${name}`);
      group.before(home);
      return { group, home, slot: this.#cockpitPanel.querySelector(`[data-cockpit-display-slot="${name}"]`)! };
    });
    for (const scroller of [this.#standardBody, this.#cockpitPanel]) {
      const remember = () => {
        const isByUser = scroller === this.#scroller && !this.#settling && scroller.checkVisibility();
        if (isByUser) this.#scrollTops.set(scroller, scroller.scrollTop);
      };
      this.#lifetime.listen(scroller, 'scroll', remember, { passive: true });
    }
    const follow = () => this.setActive(document.body.classList.contains('cockpit-mode'));
    this.#lifetime.listen(window, 'zlm:cockpit-mode-changed', follow);
    follow();
  }

  setActive(active: boolean): void {
    if (this.#lifetime.destroyed || active === this.active) return;
    const focused = this.#records.some(({ group }) => group.contains(document.activeElement))
      ? document.activeElement
      : null;
    this.#move(active);
    const settling = new Lifetime();
    this.#settling?.destroy();
    this.#settling = settling;
    // Twice: the panels get their new height in the first frame.
    settling.frame(() => {
      this.#restoreScroll();
      if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
      settling.frame(() => {
        this.#restoreScroll();
        this.#settling = null;
      });
    });
    this.#layout();
  }

  destroy(): void {
    if (this.#lifetime.destroyed) return;
    this.#lifetime.destroy();
    this.#settling?.destroy();
    this.#move(false);
    this.#restoreScroll();
    for (const { home } of this.#records) home.remove();
  }

  get #scroller(): HTMLElement {
    return this.active ? this.#cockpitPanel : this.#standardBody;
  }

  #move(active: boolean): void {
    this.active = this.#cockpitPanel.classList.toggle('uses-shared-display-controls', active);
    for (const { group, slot, home } of this.#records) {
      if (active) slot.append(group);
      else home.after(group);
    }
  }

  #restoreScroll(): void {
    this.#scroller.scrollTop = this.#scrollTops.get(this.#scroller) ?? 0;
  }
}
