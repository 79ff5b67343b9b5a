import { element } from '../../lib/element.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { assignChanged } from '../../lib/reconcile.ts';
import { EMPTY_VOICE_CARD, reduceVoiceCard, type VoiceCardEvent } from './cardState.ts';
import { type VoiceCardView, voiceCardView } from './cardView.ts';

const VOICE_CARD_IDLE_MS = 14_000;

/** Shows a turn above the widget: the words of both sides, the tools that run, and the last result. */
export class VoiceCard {
  readonly #card: HTMLElement;
  readonly #lifetime = new Lifetime();
  #state = EMPTY_VOICE_CARD;
  #idleTimer: number | null = null;

  constructor(root: HTMLElement) {
    this.#card = root.querySelector('#zlm-voice-card')!;
    this.#lifetime.listen(this.#part('dismiss'), 'click', () => this.handle({ type: 'dismiss' }));
  }

  handle(event: VoiceCardEvent): void {
    const state = reduceVoiceCard(this.#state, event);
    if (state === this.#state) return;
    this.#state = state;
    this.#render(this.snapshot());
    this.#scheduleIdle();
  }

  snapshot(): VoiceCardView {
    return voiceCardView(this.#state);
  }

  destroy(): void {
    this.#lifetime.destroy();
  }

  #scheduleIdle(): void {
    this.#lifetime.cancelTimeout(this.#idleTimer);
    if (!this.#state.visible) return;
    this.#idleTimer = this.#lifetime.timeout(() => {
      if (this.#card.matches(':hover, :focus-within')) this.#scheduleIdle();
      else this.handle({ type: 'idle' });
    }, VOICE_CARD_IDLE_MS);
  }

  #render({ visible, busy, phase, user, pointer, assistant, steps, result, announce }: VoiceCardView): void {
    const write = (name: string, textContent: string) => assignChanged(this.#part(name), { textContent });
    const show = (name: string, isShown: boolean) => assignChanged(this.#part(name), { hidden: !isShown });
    const fill = (name: string, children: HTMLElement[]) => {
      this.#part(name).replaceChildren(...children);
      show(name, children.length > 0);
    };
    const items = (texts: string[]) => texts.map((text) => element('li', {}, text));

    assignChanged(this.#card, { hidden: !visible });
    assignChanged(this.#card.dataset, { busy: String(busy) });
    write('phase', phase);
    for (const [name, row] of Object.entries({ user, pointer, assistant })) {
      show(name, row.visible);
      write(`${name}-text`, row.text);
    }
    write('pointer-kind', pointer.kind);
    fill('plan', steps.map(stepItem));
    show('result', result.visible);
    write('result-title', result.title);
    fill(
      'chips',
      result.chips.map((chip) => element('span', { class: 'zlm-voice-card-chip', 'data-tone': chip }, chip)),
    );
    fill('lines', items(result.lines));
    fill(
      'referents',
      result.referents.map(({ n, label }) => element('li', { value: String(n) }, label)),
    );
    fill('note-list', items(result.notes));
    show('notes', result.notes.length > 0);
    write('live', announce);
  }

  #part(name: string): HTMLElement {
    return this.#card.querySelector(`#zlm-voice-card-${name}`)!;
  }
}

function stepItem({ label, status, statusText, detail }: VoiceCardView['steps'][number]): HTMLElement {
  return element(
    'li',
    { class: 'zlm-voice-card-step', 'data-status': status },
    element('span', { class: 'zlm-voice-card-step-label' }, label),
    element('span', { class: 'zlm-voice-card-sr' }, `, ${statusText}`),
    detail && element('span', { class: 'zlm-voice-card-step-detail' }, detail),
  );
}
