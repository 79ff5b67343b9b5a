/** Answers of the server's core paths. Numbers are numbers or null, times are exact: `2026-01-31T12:00:00.000Z`. */

/** `/api/terrain/heights`: one for each place asked, in the same order. */
export interface TerrainHeights {
  readonly results: readonly TerrainHeight[];
}

/** Metres; `ellipsoid = elevation + geoid`. */
export interface TerrainHeight {
  readonly ellipsoid: number;
  readonly elevation: number;
  readonly geoid: number;
}

export interface LocalWeather {
  readonly observedAt: string;
  /** As the World Meteorological Organization numbers it. */
  readonly weatherCode: number | null;
  readonly temperatureC: number | null;
  readonly apparentTemperatureC: number | null;
  readonly precipitationMm: number | null;
  readonly cloudCoverPct: number | null;
  readonly windKph: number | null;
  /** Where the wind comes from. */
  readonly windDirectionDeg: number | null;
  readonly visibilityM: number | null;
}

/** `/api/weather-effects` */
export interface WeatherEffects {
  readonly weather: LocalWeather;
  readonly status: 'ready' | 'stale';
  readonly retrievedAt: string;
}

/** `/api/regional-brief`: each section stands by itself, so one may be missing. */
export interface RegionalBrief {
  readonly weather: LocalWeather | null;
  readonly status: 'ready' | 'partial' | 'stale';
  readonly place: RegionalPlace | null;
  /** At most ten, the newest first. */
  readonly articles: readonly RegionalArticle[];
  readonly newsStatus: 'ready' | 'empty' | 'unavailable';
  readonly newsSource: string;
}

export interface RegionalPlace {
  /** One or two names, from the nearest to the widest. */
  readonly label: string;
  readonly locality: string | null;
  readonly region: string | null;
  readonly country: string | null;
  /** What the label names: state, county, country, sea, bay … */
  readonly kind: string;
}

export interface RegionalArticle {
  readonly title: string;
  /** http or https. */
  readonly url: string;
  readonly domain: string;
  readonly publishedAt: string;
}

/** `/api/openai/hud-summary`: one short line, or exactly the record that says there is no key. */
export type HudSummary = { readonly summary: string } | typeof HUD_SUMMARY_NOT_CONFIGURED;

export const HUD_SUMMARY_NOT_CONFIGURED = {
  configured: false,
  code: 'OPENAI_NOT_CONFIGURED',
  error: null,
  summary: null,
} as const;

/** `/api/google/tiles-token` */
export interface TilesToken {
  readonly accessToken: string;
  /** Milliseconds since 1970. */
  readonly expiresAt: number;
}
