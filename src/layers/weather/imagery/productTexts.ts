import type { Box } from '../../../../contract/geo.ts';
import type { WeatherProductName } from '../../../../contract/weather.ts';
import type { LegendEntry } from '../../../data/rowControls.ts';

const RADAR_HISTORY_WINDOW_MS = 30 * 60_000;
const REGIONAL_CLOUDS_HISTORY_WINDOW_MS = 30 * 60_000;
const GLOBAL_CLOUDS_HISTORY_WINDOW_MS = 180 * 60_000;
const LIGHTNING_HISTORY_WINDOW_MS = 30 * 60_000;

const RADAR_LEGEND = legend(
  '10 #00ecec, 20 #0000f6, 30 #00c800, 40 #ffff00, 50 #ff9000, 60 #dc0000, 70 #ff00ff, 80 #05ede0',
  'dBZ radar reflectivity',
);
const LIGHTNING_LEGEND = legend(
  '0.1 #FFFFCC, 1 #FFA400, 5 #FF4500, 10 #FF0000, 50 #FF00FF, 100 #4000C0, 200 #00C7FF, 300+ #00FF00',
  'strikes/km²/min ×10³ (15-minute density)',
);

export interface ProductTraits {
  readonly historyWindowMs: number;
  /** The newest frame counts as delayed from this age on. */
  readonly delayedAfterMin: number;
  readonly strongAlpha: number;
  /** Where it is not the manifest's bounds, which can't cross the antimeridian. */
  readonly coveredArea?: Box;
  readonly label: string;
  readonly coverage: string;
  readonly coverageAction: string;
  readonly units: string;
  readonly legend: readonly LegendEntry[];
  readonly heading: string;
  readonly note: string;
  readonly explanation: string;
}

const CLOUDS = {
  strongAlpha: 0.7,
  label: 'Satellite clouds',
  coverageAction: 'View coverage',
  units: '',
  legend: [],
  explanation:
    'GOES-19/18 longwave infrared Band 14 regional; NESDIS global longwave mosaic. Clouds only dims everything but bright, cold cloud tops; a brightness filter, not a cloud mask. Coverage and freshness differ by region.',
};

export const PRODUCT_TRAITS: Readonly<Record<WeatherProductName, ProductTraits>> = {
  radar: {
    historyWindowMs: RADAR_HISTORY_WINDOW_MS,
    delayedAfterMin: 20,
    strongAlpha: 0.8,
    label: 'Rain radar · US',
    coverage: 'CONUS',
    coverageAction: 'View US radar',
    units: 'dBZ',
    legend: RADAR_LEGEND,
    heading: 'RADAR REFLECTIVITY · dBZ',
    note: 'Contiguous US · gaps ≠ no rain',
    explanation:
      'NOAA MRMS radar echoes indicate precipitation patterns, not rain rate, a storm warning or a future forecast. Native source approximately 1 km; display is limited to level 6. Frames use exact advertised observation times.',
  },
  clouds: {
    ...CLOUDS,
    historyWindowMs: GLOBAL_CLOUDS_HISTORY_WINDOW_MS,
    delayedAfterMin: 240,
    coverage: 'Global · 60°S–60°N',
    heading: 'GLOBAL INFRARED · hourly',
    note: '60°S–60°N · typically 2–3 h delayed',
  },
  'clouds-regional': {
    ...CLOUDS,
    historyWindowMs: REGIONAL_CLOUDS_HISTORY_WINDOW_MS,
    delayedAfterMin: 20,
    coverage: 'North America',
    heading: 'GOES INFRARED · ~5 min',
    note: 'North America · infrared imagery',
  },
  lightning: {
    historyWindowMs: LIGHTNING_HISTORY_WINDOW_MS,
    delayedAfterMin: 45,
    strongAlpha: 0.8,
    coveredArea: { west: 110, south: -25, east: 0, north: 80 },
    label: 'Lightning density · 15 min',
    coverage: 'Americas + Pacific',
    coverageAction: 'View Americas & Pacific',
    units: 'strikes/km²/min ×10³',
    legend: LIGHTNING_LEGEND,
    heading: 'LIGHTNING DENSITY · 15 min accumulation',
    note: 'Americas + Pacific · not individual strikes\nColor: strikes/km²/min ×10³',
    explanation:
      'NOAA/NWS 15-minute lightning density derived from Vaisala NLDN/GLD360. Coverage 110°E across the Pacific/Americas to 0°, 25°S–80°N. Not a live strike count, global coverage or a safety warning.',
  },
};

function legend(steps: string, meaning: string): LegendEntry[] {
  return steps.split(', ').map((step) => {
    const [label, color] = step.split(' ') as [string, string];
    return { label, color, blurb: `${label} ${meaning}` };
  });
}
