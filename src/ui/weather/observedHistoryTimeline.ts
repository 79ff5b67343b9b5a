import { formatWeatherTime } from '../../layers/weather/weatherCard.ts';
import { clamp } from '../../lib/clamp.ts';
import { element } from '../../lib/element.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { assignChanged } from '../../lib/reconcile.ts';

export interface TimelineState {
  readonly ticks: readonly string[];
  readonly index: number;
  readonly mode: 'latest' | 'history';
  readonly playing: boolean;
  readonly readout: string;
  readonly disabled: boolean;
}

export interface TimelineOptions {
  container: HTMLElement;
  sliderClassName?: string;
  onCommit(tick: string, index: number): unknown;
  /** The text for the tick under the thumb while it is dragged. */
  onPreview(tick: string): string;
  onStep(direction: -1 | 1): unknown;
  onLatest(): unknown;
  onPlay(): unknown;
}

/** While the thumb is dragged, a frame is asked for no more often than this. */
const COMMIT_EVERY_MS = 150;

const formatTimelineTick = (iso?: string) => (iso ? formatWeatherTime(iso) : '');
/** Such as "12:30 UTC". */
export const formatShortTime = (iso?: string) => formatTimelineTick(iso).slice(6);

/** A slider over the times of the observed frames, with buttons to step, play and return to the newest. */
export function createObservedHistoryTimeline({ container, sliderClassName = '', ...on }: TimelineOptions) {
  const lifetime = new Lifetime();
  let state: TimelineState = { ticks: [], index: 0, mode: 'latest', playing: false, readout: '', disabled: true };
  /** The ticks that the slider stands for; they don't change under a dragging hand. */
  let ticks = state.ticks;
  let isDragging = false;
  /** Where the thumb stands for the newest frames; null in the past. */
  let latestIndex: number | null = null;
  let timer: number | null = null;

  function button(label: string, title: string, action: () => unknown): HTMLButtonElement {
    const node = element('button', { class: 'data-toggle-chip', type: 'button', title }, label);
    lifetime.listen(node, 'click', () => {
      endDrag();
      action();
    });
    return node;
  }

  const earlier = button('‹', 'Earlier observation', () => on.onStep(-1));
  const later = button('›', 'Later observation', () => on.onStep(1));
  const latest = button('Latest', 'Newest frame per product', on.onLatest);
  const play = button('Play', 'Replay observed history', on.onPlay);
  for (const arrow of [earlier, later]) arrow.ariaLabel = arrow.title;
  const range = { type: 'range', min: '0', max: '0', step: '1', value: '0', 'aria-label': 'Observed history' };
  const slider = element('input', { ...range, class: `zlm-quantitative-slider ${sliderClassName}` });
  const [first, last] = [element('span'), element('span')];
  const readout = element('span', { class: 'rail-timeline-readout' });
  const section = element(
    'section',
    { class: 'rail-timeline' },
    element(
      'div',
      { class: 'rail-timeline-track' },
      earlier,
      slider,
      later,
      element('div', { class: 'rail-timeline-endpoints' }, first, last),
    ),
    element('div', { class: 'rail-timeline-controls' }, latest, play, readout),
  );
  container.append(section);
  lifetime.add(() => section.remove());

  function draw(): void {
    const { index, mode, playing, disabled } = state;
    if (!isDragging) {
      ticks = state.ticks;
      const max = Math.max(0, ticks.length - 1);
      const value = clamp(index, 0, max);
      latestIndex = mode === 'latest' ? value : null;
      assignChanged(slider, {
        max: String(max),
        value: String(value),
        ariaValueText: formatTimelineTick(ticks[value]),
      });
      assignChanged(first, { textContent: formatShortTime(ticks[0]) });
      assignChanged(last, { textContent: formatShortTime(ticks.at(-1)) });
      assignChanged(readout, { textContent: state.readout });
    }
    assignChanged(slider, { disabled });
    assignChanged(earlier, { disabled: disabled || index <= 0 });
    assignChanged(later, { disabled: disabled || index >= state.ticks.length - 1 });
    assignChanged(latest, { disabled, ariaPressed: String(mode === 'latest') });
    assignChanged(play, { disabled, ariaPressed: String(playing), textContent: playing ? 'Pause' : 'Play' });
    latest.classList.toggle('active', mode === 'latest');
    play.classList.toggle('active', playing);
  }

  function commit(): void {
    const tick = ticks[slider.valueAsNumber];
    if (tick && !state.disabled) on.onCommit(tick, slider.valueAsNumber);
  }

  function endDrag(): void {
    lifetime.cancelTimeout(timer);
    [timer, isDragging] = [null, false];
    draw();
  }

  function release(): void {
    // Back where it was, as when the finger goes on to scroll the page, the thumb chooses no frame of the past.
    if (slider.valueAsNumber !== latestIndex) commit();
    else if (state.mode !== 'latest') on.onLatest();
    endDrag();
  }

  lifetime.listen(slider, 'input', () => {
    const tick = ticks[slider.valueAsNumber];
    if (!tick || state.disabled) return;
    isDragging = true;
    slider.ariaValueText = formatTimelineTick(tick);
    readout.textContent = on.onPreview(tick);
    timer ??= lifetime.timeout(() => {
      timer = null;
      commit();
    }, COMMIT_EVERY_MS);
  });
  lifetime.listen(slider, 'change', release);
  // A thumb that is let go where it started sends no change.
  for (const type of ['blur', 'pointerup']) lifetime.listen(slider, type, () => isDragging && release());
  lifetime.listen(slider, 'pointercancel', endDrag);

  return {
    update(next: TimelineState): void {
      state = next;
      if (state.disabled) endDrag();
      else draw();
    },
    destroy: () => lifetime.destroy(),
  };
}
