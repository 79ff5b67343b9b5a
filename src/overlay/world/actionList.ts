import type { OverlayLabel } from './overlayLabel.ts';
import type { SettledEntry } from './settledEntry.ts';

export interface ActionListOptions {
  list: HTMLElement;
  status: HTMLElement;
  /** The keyboard moved to another target, or away from all. */
  onFocus: () => void;
}

/**
 * Offers every card that can be clicked as a button too, for the keyboard and for screen readers. A button stays as long
 * as its card, and while it has the focus, so that nobody loses their place because the globe turns.
 */
export class ActionList {
  /** Names the card whose button has the focus. */
  focusedKey: string | null = null;
  readonly #list: HTMLElement;
  readonly #buttons = new Map<string, HTMLButtonElement>();
  #offered: SettledEntry[] = [];

  constructor({ list, status, onFocus }: ActionListOptions) {
    this.#list = list;
    const keyOf = ({ target }: Event) => (target as HTMLElement).dataset.overlayActionKey ?? null;
    list.addEventListener('click', (event) => {
      const entry = this.#offered.find(({ key }) => key === keyOf(event));
      if (entry && (entry.activate?.() as unknown) !== false) {
        status.textContent = `Focusing ${entry.accessibilityLabel}`;
      }
    });
    for (const type of ['focusin', 'focusout'] as const) {
      list.addEventListener(type, (event) => {
        this.focusedKey = type === 'focusin' ? keyOf(event) : null;
        onFocus();
      });
    }
  }

  /** Takes the first `count` labels, the last painted first. Touches the page only where something changed. */
  update(labels: readonly OverlayLabel[], count: number): void {
    const offered = this.#offered;
    let offeredCount = 0;
    let changed = false;
    for (let index = count - 1; index >= 0; index -= 1) {
      const { entry, phase } = labels[index]!;
      if (!entry.interactive || !entry.accessibilityLabel || !entry.activate || phase === 'leaving') continue;
      if (offered[offeredCount] !== entry) changed = true;
      offered[offeredCount] = entry;
      offeredCount += 1;
    }
    if (!changed && offeredCount === offered.length) return;
    offered.length = offeredCount;
    this.#rebuild();
  }

  #rebuild(): void {
    const keys = new Set(this.#offered.map(({ key }) => key));
    for (const [key, button] of this.#buttons) {
      if (keys.has(key) || button === document.activeElement) continue;
      button.remove();
      this.#buttons.delete(key);
    }
    let next = this.#list.firstElementChild;
    for (const entry of this.#offered) {
      const button = this.#buttonFor(entry);
      // A button that moves loses the focus, so the others gather around the one that has it.
      if (button === next) next = next.nextElementSibling;
      else if (button !== document.activeElement) this.#list.insertBefore(button, next);
    }
  }

  #buttonFor({ key, accessibilityLabel, selected }: SettledEntry): HTMLButtonElement {
    let button = this.#buttons.get(key);
    if (!button) {
      button = document.createElement('button');
      button.type = 'button';
      button.dataset.overlayActionKey = key;
      this.#buttons.set(key, button);
    }
    if (button.textContent !== accessibilityLabel) {
      button.textContent = accessibilityLabel;
      button.ariaLabel = accessibilityLabel;
    }
    button.ariaPressed = String(selected);
    return button;
  }
}
