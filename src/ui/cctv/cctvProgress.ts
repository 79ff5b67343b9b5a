import type { CctvUiState } from '../../layers/cameras/cctv/presenter.ts';
import { setText } from '../../lib/dom.ts';
import { setSplitFlapText } from '../messages/splitFlap.ts';
import { cctvElement } from './cctvElements.ts';

const READY_SHOWN_MS = 1500;
const TYPING = { everyMs: 20, letters: 3 };

/** The line at the top of the screen that counts cameras while they load. */
export class CctvSyncChip {
  readonly #chip = cctvElement<HTMLElement>('sync-chip');
  #hideTimer: ReturnType<typeof setTimeout> | undefined;
  #wasBusy = false;

  /** Null while the layer is off. */
  show(loading: CctvUiState['loading'] | null): void {
    const { active = false, loaded = 0, total = 0 } = loading ?? {};
    if (total === 0) this.#hide();
    else if (active) this.#write('loading', 'loading frames', `${loaded}/${total}`);
    else if (this.#wasBusy) {
      this.#write('complete', 'camera grid ready', `${total}/${total}`);
      this.#hideTimer = setTimeout(() => this.#hide(), READY_SHOWN_MS);
    }
    this.#wasBusy = active;
  }

  #write(state: string, label: string, progress: string): void {
    clearTimeout(this.#hideTimer);
    this.#chip.hidden = false;
    this.#chip.dataset.state = state;
    setSplitFlapText(cctvElement('sync-label'), label);
    setText(cctvElement('sync-progress'), progress);
  }

  #hide(): void {
    clearTimeout(this.#hideTimer);
    this.#chip.hidden = true;
  }
}

/** Types the scene summary whenever it changes. */
export class CctvSummary {
  readonly #element = cctvElement<HTMLElement>('summary');
  #text = this.#element.textContent ?? '';
  #timer: ReturnType<typeof setInterval> | undefined;

  show(summary: string): void {
    const text = summary.trim() || 'No summary available.';
    if (text === this.#text) return;
    this.#text = text;
    this.stop();
    this.#element.textContent = '';
    const startedAt = Date.now();
    this.#timer = setInterval(() => {
      // By the clock, since a busy page skips ticks.
      const length = Math.round((Date.now() - startedAt) / TYPING.everyMs) * TYPING.letters;
      this.#element.textContent = text.slice(0, length);
      if (length >= text.length) this.stop();
    }, TYPING.everyMs);
  }

  stop(): void {
    clearInterval(this.#timer);
  }
}
