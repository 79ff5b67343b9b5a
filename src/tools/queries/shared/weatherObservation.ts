import type { LocalWeather } from '../../../../contract/core.ts';

/** By WMO weather interpretation code. */
const WEATHER_CODE_CONDITIONS: Readonly<Record<number, string>> = {
  0: 'clear sky',
  1: 'mainly clear',
  2: 'partly cloudy',
  3: 'overcast',
  45: 'fog',
  48: 'depositing rime fog',
  51: 'light drizzle',
  53: 'drizzle',
  55: 'dense drizzle',
  56: 'light freezing drizzle',
  57: 'freezing drizzle',
  61: 'light rain',
  63: 'rain',
  65: 'heavy rain',
  66: 'light freezing rain',
  67: 'freezing rain',
  71: 'light snow',
  73: 'snow',
  75: 'heavy snow',
  77: 'snow grains',
  80: 'light rain showers',
  81: 'rain showers',
  82: 'violent rain showers',
  85: 'light snow showers',
  86: 'snow showers',
  95: 'thunderstorm',
  96: 'thunderstorm with light hail',
  99: 'thunderstorm with heavy hail',
};

export function weatherObservation(weather: Partial<LocalWeather> | null | undefined) {
  if (!weather) return null;
  return {
    observed_at: weather.observedAt ?? null,
    conditions: WEATHER_CODE_CONDITIONS[weather.weatherCode ?? -1] ?? null,
    weather_code: weather.weatherCode ?? null,
    temperature_c: weather.temperatureC ?? null,
    feels_like_c: weather.apparentTemperatureC ?? null,
    precipitation_mm: weather.precipitationMm ?? null,
    cloud_cover_pct: weather.cloudCoverPct ?? null,
    wind_kph: weather.windKph ?? null,
    wind_direction_deg: weather.windDirectionDeg ?? null,
    visibility_m: weather.visibilityM ?? null,
  };
}

/** "light rain, 12°C, wind 20 km/h" */
export function weatherLine(row: ReturnType<typeof weatherObservation>): string {
  if (!row) return 'no current weather';
  const parts = [
    row.conditions,
    row.temperature_c !== null && `${Math.round(row.temperature_c)}°C`,
    row.wind_kph !== null && `wind ${Math.round(row.wind_kph)} km/h`,
  ];
  return parts.filter(Boolean).join(', ') || 'conditions unknown';
}
