import {
  describeFrame,
  formatWeatherTime,
  joinTexts,
  noFrameText,
  type WeatherSummary,
} from '../../layers/weather/weatherCard.ts';
import type { WeatherClockState } from '../../layers/weather/weatherClock.ts';
import type { WeatherProduct } from '../dataPanel/dataLayerPanel.ts';
import type { RailCard } from '../railCards/railCard.ts';
import type { RailCardBlock } from '../railCards/railCardBlocks.ts';
import { formatShortTime } from './observedHistoryTimeline.ts';

export type WeatherItem = WeatherProduct & { readonly summary: WeatherSummary };

/** The products that follow the timeline, with their names in its scope line. */
export const OBSERVED_WEATHER_PRODUCTS: Readonly<Record<string, string>> = {
  'weather-radar': 'Rain radar',
  'weather-satellite': 'Satellite clouds',
  'weather-lightning': 'Lightning density',
};

export const WEATHER_PRODUCT_ORDER = ['weather-cyclones', 'wind', ...Object.keys(OBSERVED_WEATHER_PRODUCTS)];

export function toWeatherCard(item: WeatherItem, clock: WeatherClockState, open: boolean): RailCard {
  const { id, summary, legend = [], list } = item;
  const { status, settings, actions, result } = summary;
  const isCyclones = id === 'weather-cyclones';
  const time = timeLine(item, clock);
  const labels = legend.map(({ label }) => label);
  const scale = {
    colors: legend.map(({ color }) => color),
    labels,
    categorical: isCyclones,
    units: isCyclones ? '' : summary.units,
    zeroIndex: labels.indexOf('0'),
  };
  const lines = [
    { id: 'time', text: time, muted: true },
    { id: 'status', text: status ?? '' },
    // A storm without a forecast says so in both.
    ...(summary.lines ?? []).filter(({ text }) => text !== status),
  ];

  const blocks: RailCardBlock[] = [];
  if (isCyclones && list?.items.length) blocks.push({ id: 'storms', type: 'list', list });
  blocks.push({ id: 'details', type: 'lines', lines });
  if (legend.length > 0) blocks.push({ id: 'legend', type: 'legend', legend: scale });
  if (settings.length > 0) blocks.push({ id: 'settings', type: 'settings', settings });
  if (actions.length > 0) blocks.push({ id: 'actions', type: 'actions', actions });
  if (result) blocks.push({ ...result, type: 'result' });

  const compact = status || summary.compact || (id === 'wind' ? forecastLine(summary) : time);
  return { id, title: summary.label, badge: summary.coverage, open, compact, compactStatus: Boolean(status), blocks };
}

function timeLine({ id, summary }: WeatherItem, { target, products }: WeatherClockState): string {
  if (id === 'wind') {
    return joinTexts([
      forecastLine(summary),
      `issued ${formatWeatherTime(summary.issuedTime)}`,
      target && 'Does not follow history',
    ]);
  }
  if (!OBSERVED_WEATHER_PRODUCTS[id]) return summary.detail;
  const product = products.find((candidate) => candidate.id === id);
  if (target && !product?.selected) return noFrameText(summary.maxGapMinutes ?? 30, formatShortTime(target));
  const shown = product?.shown ?? summary.shownTime;
  return shown ? describeFrame(shown, target) : summary.detail;
}

const forecastLine = ({ validTime }: WeatherSummary) => `Forecast · valid ${formatWeatherTime(validTime)}`;
