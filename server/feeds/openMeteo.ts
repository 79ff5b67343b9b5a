import * as v from 'valibot';
import type { LocalWeather, WeatherEffects } from '../../contract/core.ts';
import { type Point, readPoint } from '../http/query.ts';
import { type Kept, MINUTE_MS, STALE_MS } from '../upstream/upstream.ts';
import type { Feed, FeedServices } from './feed.ts';

/** The weather round the camera, from which the page makes its clouds and rain. */
export const weatherEffects: Feed = (services) => [
  {
    method: 'GET',
    path: '/api/weather-effects',
    async handle(request) {
      const { value, stale, fetchedAt } = await localWeather(
        services,
        readPoint(new URL(request.url).searchParams, 'latitude', 'longitude'),
      );
      const answer: WeatherEffects = {
        weather: value,
        status: stale ? 'stale' : 'ready',
        retrievedAt: new Date(fetchedAt).toISOString(),
      };
      return Response.json(answer);
    },
  },
];

/** Cached for each tenth of a degree, which is the resolution of the forecast model. */
export function localWeather(
  { settings, upstream }: Pick<FeedServices, 'settings' | 'upstream'>,
  { lat, lon }: Point,
): Promise<Kept<LocalWeather>> {
  const query = new URLSearchParams({
    latitude: lat.toFixed(1),
    longitude: lon.toFixed(1),
    current: Object.values(NAMES).join(),
  });
  return upstream.get({
    url: `${settings.addresses.openMeteo}/v1/forecast?${query}`,
    freshMs: 10 * MINUTE_MS,
    staleMs: STALE_MS.weather,
    // The page asks again every second.
    failureMs: MINUTE_MS,
    read: (answer) => toLocalWeather(v.parse(Forecast, answer.json()).current),
  });
}

const NAMES = {
  weatherCode: 'weather_code',
  temperatureC: 'temperature_2m',
  apparentTemperatureC: 'apparent_temperature',
  precipitationMm: 'precipitation',
  cloudCoverPct: 'cloud_cover',
  windKph: 'wind_speed_10m',
  windDirectionDeg: 'wind_direction_10m',
  visibilityM: 'visibility',
} as const satisfies Record<Exclude<keyof LocalWeather, 'observedAt'>, string>;

const Forecast = v.object({
  current: v.intersect([
    // The time has no zone and is UTC.
    v.object({ time: v.pipe(v.string(), v.regex(/^\d{4}-\d\d-\d\dT\d\d:\d\d$/)) }),
    v.record(v.string(), v.unknown()),
  ]),
});

function toLocalWeather(current: v.InferOutput<typeof Forecast>['current']): LocalWeather {
  const values = Object.entries(NAMES).map(([name, theirs]) => {
    const value = current[theirs];
    return [name, typeof value === 'number' ? value : null];
  });
  return { observedAt: new Date(`${current.time}Z`).toISOString(), ...Object.fromEntries(values) };
}
