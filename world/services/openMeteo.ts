import { type Weather, weatherAt } from '../earth/weather.ts';
import type { WorldService } from '../service.ts';

const QUARTER_MS = 15 * 60_000;

/** Open-Meteo's forecast, as far as the present goes. */
export const openMeteo: WorldService = {
  name: 'open-meteo',
  settings: { ZLM_OPEN_METEO_URL: '' },

  handle(request, path, { clock, seed }) {
    if (path !== '/v1/forecast') return Response.json({ error: true, reason: 'Not Found' }, { status: 404 });
    const query = new URL(request.url).searchParams;
    const [latitude, longitude] = [Number(query.get('latitude')), Number(query.get('longitude'))];
    if (!(Math.abs(latitude) <= 90 && Math.abs(longitude) <= 180)) {
      const reason = 'Latitude must be in range of -90 to 90°.';
      return Response.json({ error: true, reason }, { status: 400 });
    }
    const time = Math.floor(clock.now() / QUARTER_MS) * QUARTER_MS;
    const values = describe(weatherAt({ lat: latitude, lon: longitude }, time, seed));
    const wanted = (query.get('current') ?? '').split(',').filter(Boolean);
    return Response.json({
      latitude,
      longitude,
      generationtime_ms: 0.05,
      utc_offset_seconds: 0,
      timezone: 'GMT',
      timezone_abbreviation: 'GMT',
      current: {
        time: new Date(time).toISOString().slice(0, 16),
        interval: 900,
        ...Object.fromEntries(wanted.map((name) => [name, values[name] ?? null])),
      },
    });
  },
};

function describe({ temperatureC, eastMps, northMps, cloud, rainMmPerHour }: Weather): Record<string, number> {
  const windKph = 3.6 * Math.hypot(eastMps, northMps);
  const from = (Math.atan2(-eastMps, -northMps) * 180) / Math.PI;
  return {
    temperature_2m: tenths(temperatureC),
    apparent_temperature: tenths(temperatureC - 0.08 * windKph),
    precipitation: tenths(rainMmPerHour / 4),
    weather_code: codeOf(cloud, rainMmPerHour, temperatureC),
    cloud_cover: Math.round(100 * cloud),
    wind_speed_10m: tenths(windKph),
    wind_direction_10m: Math.round((from + 360) % 360),
    visibility: Math.round(24_000 / (1 + rainMmPerHour)),
  };
}

const tenths = (value: number) => Math.round(10 * value) / 10;

/** As the World Meteorological Organization numbers it. */
function codeOf(cloud: number, rainMmPerHour: number, temperatureC: number): number {
  if (rainMmPerHour < 0.1) return cloud < 0.15 ? 0 : cloud < 0.4 ? 1 : cloud < 0.8 ? 2 : 3;
  if (rainMmPerHour > 10) return 95;
  const strength = rainMmPerHour < 2.5 ? 0 : rainMmPerHour < 7.5 ? 1 : 2;
  return (temperatureC < 0.5 ? 71 : 61) + 2 * strength;
}
