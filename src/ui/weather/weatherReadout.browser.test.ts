import { expect, test } from 'vitest';
import { createWeatherClock } from '../../layers/weather/weatherClock.ts';
import markup from './weatherPanel.html?raw';
import { createWeatherReadout } from './weatherReadout.ts';

const TIMES = ['2026-05-01T09:00:00.000Z', '2026-05-01T09:30:00.000Z', '2026-05-01T12:00:00.000Z'];

const item = (id: string) => ({
  id,
  icon: '',
  summary: { label: id, coverage: '', detail: '', status: null, settings: [], actions: [], maxGapMinutes: 90 },
});

test('opens the card of the product that came last, and drives the clock', async () => {
  document.body.innerHTML = markup;
  const find = <Node extends HTMLElement>(selector: string) => document.querySelector<Node>(selector)!;
  const clock = createWeatherClock();
  for (const [id, times] of [
    ['weather-radar', TIMES.slice(2)],
    ['weather-satellite', TIMES],
  ] as const) {
    clock.register({
      id,
      maxGapMs: 90 * 60_000,
      getTimes: () => times,
      getShownTime: () => null,
      isSuspended: () => false,
      apply: async () => {},
    });
  }
  const readout = createWeatherReadout({ container: find('#weather-panel-body'), clock, setLayerParams() {} });
  const openAfter = (...ids: string[]) => {
    readout.update(ids.map(item));
    return find('.weather-card.is-open')?.dataset.cardId;
  };

  expect(openAfter('wind', 'weather-cyclones')).toBe('weather-cyclones');
  expect(openAfter('wind', 'weather-radar')).toBe('weather-radar');
  find('[data-card-id="wind"] .rail-card-header').click();
  expect(openAfter('wind', 'weather-radar')).toBe('wind');

  const slider = find<HTMLInputElement>('.weather-timeline');
  const slide = (value: string, ...events: string[]) => {
    slider.value = value;
    for (const type of events) slider.dispatchEvent(new Event(type));
  };
  slide('1', 'input');
  slide('2', 'input', 'change');
  expect(clock.getState().mode).toBe('latest');
  slide('1', 'input');
  await expect.poll(() => clock.getState().target).toBe(TIMES[1]);
  expect(find('[data-card-id="weather-radar"]').textContent).toContain('No frame within 1.5 h of 09:30 UTC');
  expect(find('[data-card-id="wind"]').textContent).toContain('Does not follow history');

  expect([openAfter(), find('#weather-panel').hidden]).toEqual([undefined, true]);
});
