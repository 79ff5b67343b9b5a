import type { LayerParams } from '../../data/dataLayer.ts';
import { minutesSince } from '../../layers/weather/weatherCard.ts';
import type { WeatherClock } from '../../layers/weather/weatherClock.ts';
import { element } from '../../lib/element.ts';
import { assignChanged } from '../../lib/reconcile.ts';
import type { WeatherReadout } from '../dataPanel/dataLayerPanel.ts';
import { createRailCard } from '../railCards/railCard.ts';
import { createObservedHistoryTimeline, formatShortTime } from './observedHistoryTimeline.ts';
import { OBSERVED_WEATHER_PRODUCTS, toWeatherCard, WEATHER_PRODUCT_ORDER, type WeatherItem } from './weatherCards.ts';

export interface WeatherReadoutOptions {
  container: HTMLElement;
  clock: WeatherClock;
  setLayerParams(layerId: string, params: LayerParams, options: { origin: 'user' }): unknown;
}

/** What outlasts a readout, for the next one in the same place. */
const memories = new WeakMap<HTMLElement, { openCard?: string }>();

/** Fills the weather panel: one card for each weather layer that is on, one of them open, and the timeline. */
export function createWeatherReadout({ container, clock, setLayerParams }: WeatherReadoutOptions): WeatherReadout {
  const panel = container.closest<HTMLElement>('#weather-panel');
  const count = panel?.querySelector('#weather-panel-count');
  const memory = memories.get(container) ?? {};
  memories.set(container, memory);
  let items: WeatherItem[] = [];
  let hasHadItems = false;
  let openId = memory.openCard;
  let drawnOpenId: string | undefined;

  const [forecastHost, observedHost] = [
    element('div', { class: 'weather-cards' }),
    element('div', { class: 'weather-cards' }),
  ];
  const scope = element('div', { class: 'weather-observed-scope' });
  const timelineHost = element('div', { class: 'weather-timeline-block' });
  const group = element(
    'div',
    { class: 'weather-observed-group', role: 'group', 'aria-label': 'Observed history' },
    element('h3', { class: 'panel-title' }, 'Observed history'),
    scope,
    timelineHost,
    observedHost,
  );
  const section = element(
    'section',
    { class: 'weather-readout', 'aria-label': 'Active weather', hidden: true },
    forecastHost,
    group,
  );
  container.append(section);

  const timeline = createObservedHistoryTimeline({
    container: timelineHost,
    sliderClassName: 'weather-timeline',
    onCommit: clock.setTarget,
    onPreview: formatPreviewTime,
    onStep: clock.step,
    onLatest: clock.latest,
    onPlay: clock.togglePlay,
  });
  const cardsIn = (host: HTMLElement) =>
    createRailCard({
      container: host,
      cardClassName: 'weather-card',
      badgeClassName: 'weather-coverage',
      onParams: (id, params) => setLayerParams(id, params, { origin: 'user' }),
      onOpen(id) {
        [openId, memory.openCard] = [id, id];
        draw();
      },
    })!;
  const [forecastCards, observedCards] = [cardsIn(forecastHost), cardsIn(observedHost)];
  const unsubscribe = clock.subscribe(draw);

  function draw(): void {
    const state = clock.getState();
    const { timeline: ticks, target, mode, playing } = state;
    const cards = items.map((item) => toWeatherCard(item, state, item.id === openId));
    const observed = cards.filter(({ id }) => OBSERVED_WEATHER_PRODUCTS[id]);
    assignChanged(group, { hidden: observed.length === 0 });
    assignChanged(scope, { textContent: observed.map(({ id }) => OBSERVED_WEATHER_PRODUCTS[id]).join(' · ') });
    timeline.update({
      ticks,
      index: Math.max(
        0,
        ticks.findLastIndex((tick) => !target || Date.parse(tick) <= Date.parse(target)),
      ),
      mode,
      playing,
      readout: target ? formatPreviewTime(target) : 'LATEST · newest per product',
      disabled: observed.length === 0 || ticks.length < 2,
    });
    forecastCards.update(cards.filter((card) => !observed.includes(card)));
    observedCards.update(observed);
    drawPanel();

    const opened = section.querySelector<HTMLElement>('.weather-card.is-open');
    if (opened && drawnOpenId && drawnOpenId !== openId) scrollCardIntoView(container, opened);
    drawnOpenId = opened ? openId : undefined;
  }

  function drawPanel(): void {
    const hidden = items.length === 0;
    assignChanged(section, { hidden });
    if (count) assignChanged(count, { textContent: String(items.length) });
    if (panel) assignChanged(panel, { hidden });
  }

  return {
    update(products) {
      const given = products.filter((product): product is WeatherItem => Boolean(product.summary));
      const added = given.findLast(({ id }) => !items.some((item) => item.id === id));
      items = WEATHER_PRODUCT_ORDER.flatMap((id) => given.filter((item) => item.id === id));
      if (hasHadItems && added) [openId, memory.openCard] = [added.id, added.id];
      else if (items.length > 0 && !items.some(({ id }) => id === openId)) openId = items[0]!.id;
      hasHadItems ||= items.length > 0;
      draw();
    },
    destroy() {
      unsubscribe();
      for (const part of [timeline, forecastCards, observedCards]) part.destroy();
      items = [];
      drawPanel();
      section.remove();
    },
  };
}

function formatPreviewTime(iso: string): string {
  return `${formatShortTime(iso)} · ${minutesSince(iso)} min ago`;
}

/** Scrolls only the panel, and only as far as needed; of a card that doesn't fit, the top shows. */
function scrollCardIntoView(scroller: HTMLElement, card: HTMLElement): void {
  if (scroller.clientHeight === 0) return;
  const { top, height } = card.getBoundingClientRect();
  const offset = top - scroller.getBoundingClientRect().top - scroller.clientTop;
  if (offset < 0 || height > scroller.clientHeight) scroller.scrollTop += offset;
  else scroller.scrollTop += Math.max(0, offset + height - scroller.clientHeight);
}
