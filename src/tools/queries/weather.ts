import type { WeatherEffects } from '../../../contract/core.ts';
import type { Box } from '../../../contract/geo.ts';
import { ADVISORY_AREA } from '../../layers/weather/cyclones/cyclonesSource.ts';
import { sampleWindAt, toWindField, windDirectionName, windSpeed } from '../../layers/weather/wind/windField.ts';
import { ToolError } from '../runtime/toolError.ts';
import {
  areaCenter,
  areaContains,
  areaRadiusKm,
  pointOf,
  type ResolvedArea,
  resolveArea,
  resolveLocation,
} from './shared/areas.ts';
import { queryTool } from './shared/queryTool.ts';
import { inArea, noneKnown, plural, resultImage, roundTo, STALE_NOTE, sentence } from './shared/results.ts';
import { layerView, toolView } from './shared/views.ts';
import { weatherLine, weatherObservation } from './shared/weatherObservation.ts';

const WEATHER_MAP_PRODUCTS = {
  radar: { product: 'radar', layer: 'weather-radar' },
  satellite: { product: 'clouds-regional', layer: 'weather-satellite' },
  global_satellite: { product: 'clouds', layer: 'weather-satellite' },
  lightning: { product: 'lightning', layer: 'weather-lightning' },
} as const;
const WEATHER_MAP_SIZE = { width: 1024, height: 512 };
const WEATHER_MAP_IMAGE = {
  maxMiB: 4,
  noImage: 'The weather map returned no image',
  tooLarge: 'The weather map image is too large',
};
const WEATHER_WINDOW_GRID_DEG = 0.25;
const WEATHER_WINDOW_MIN_HALF_SPAN_DEG = 0.5;
const WEATHER_WINDOW_KM_PER_DEG = 111.2;

export const getWeather = queryTool('get_weather', ['weather'], async (args, context) => {
  const { services, signal } = context;
  const location = await resolveLocation(args.location, context);
  const answer = (await services.weather.getConditions(location.lat, location.lon, {
    signal,
  })) as WeatherEffects | null;
  const weather = weatherObservation(answer?.weather);
  const stale = answer?.status === 'stale';
  return {
    summary: sentence(`Weather at ${location.label}: ${weatherLine(weather)}`, stale && STALE_NOTE),
    data: { location, weather, stale, retrieved_at: answer?.retrievedAt ?? null },
  };
});

export const getWeatherMap = queryTool('get_weather_map', ['weatherMaps'], async ({ map, ...args }, context) => {
  const { services, signal } = context;
  const { product, layer } = WEATHER_MAP_PRODUCTS[map];
  const manifest = await services.weatherMaps.getSnapshot({ product, signal });
  if (manifest.unavailable) throw new ToolError('unavailable', `The ${map} map is unavailable right now`);
  const {
    bounds,
    latest: time,
    title = null,
    description = null,
    coverage = null,
    source = null,
    attribution = null,
  } = manifest;
  const whole = { label: map, ...bounds };
  const area = args.area && (await resolveArea(args.area, context));
  if (area && !areaContains(whole, areaCenter(area))) {
    throw new ToolError(
      'invalid_arguments',
      `${area.label} is outside the ${map} map's coverage: ${coverage || 'see its bounds'}`,
    );
  }
  const bbox = area && weatherMapWindow(area, bounds);
  const image = await services.weatherMaps.getImage({ product, time, size: WEATHER_MAP_SIZE, bbox, signal });
  const view = toolView(services, {
    ...(area ? { area } : { point: areaCenter(whole), altitudeM: 8_000_000 }),
    layers: [layer],
  });
  return {
    summary: `${title || map} at ${time}${area ? ` over ${area.label}` : ''}.`,
    data: { view, map, title, description, coverage, time, box: bbox ?? bounds, source, attribution },
    images: [resultImage(image, WEATHER_MAP_IMAGE)],
  };
});

export const getWind = queryTool('get_wind', ['wind'], async ({ model = 'gfs', ...args }, context) => {
  const { services, signal } = context;
  const location = await resolveLocation(args.location, context);
  const forecast = await services.wind.getSnapshot({ model, signal });
  if (forecast.unavailable) throw new ToolError('unavailable', 'Wind forecasts are unavailable right now');
  const { u, v } = sampleWindAt(toWindField(forecast), location.lon, location.lat);
  const [speedMps, from] = [windSpeed(u, v), windDirectionName(u, v)];
  const calm = from === 'Calm';
  return {
    summary: `Wind at ${location.label}: ${(speedMps * 3.6).toFixed(0)} km/h${calm ? ', calm' : ` from the ${from}`}.`,
    data: {
      view: toolView(services, { point: location, altitudeM: 2_000_000, layers: ['wind'] }),
      location,
      speed_mps: roundTo(speedMps, 1),
      speed_kph: roundTo(speedMps * 3.6, 1),
      from: calm ? null : from,
      calm,
      u_mps: roundTo(u, 2),
      v_mps: roundTo(v, 2),
      level: forecast.level || '10 m above ground',
      model,
      cycle: forecast.cycle,
    },
  };
});

export const getCyclones = queryTool('get_cyclones', ['cyclones'], async (args, context) => {
  const { services, signal } = context;
  const area = args.area && (await resolveArea(args.area, context));
  const { unavailable, stale, coverage, source, attribution, ...snapshot } = await services.cyclones.getSnapshot({
    signal,
  });
  if (unavailable) throw new ToolError('unavailable', 'Cyclone advisories are unavailable right now');
  const storms = snapshot.storms
    .map((storm) => ({
      id: storm.id,
      name: storm.name,
      classification: storm.classification,
      basin: storm.basin,
      ...pointOf(storm.position),
      position_at: storm.positionAt,
      wind_kt: storm.windKt,
      pressure_hpa: storm.pressureHpa,
      movement: storm.movement,
      advisory: storm.advisoryNumber,
      issued_at: storm.issuedAt,
      advisory_url: storm.advisoryUrl,
    }))
    .filter((storm) => !area || areaContains(area, storm))
    .sort((a, b) => (b.wind_kt ?? 0) - (a.wind_kt ?? 0));
  const [first] = storms;
  const strongest = first?.wind_kt == null ? '' : `; strongest ${first.name} at ${first.wind_kt} kt`;
  return {
    summary:
      (!first && noneKnown('active tropical cyclones', area, ADVISORY_AREA)) ||
      `${plural(storms.length, 'active tropical cyclone')}${inArea(area)}${strongest}.`,
    data: { view: layerView(services, 'weather-cyclones', area), storms, coverage, source, attribution, stale },
  };
});

/** A box twice as wide as high, on the server's grid, that covers the area. Null stands for the whole map. */
export function weatherMapWindow(area: ResolvedArea, bounds: Box): Box | null {
  if (area.west > area.east) return null;
  const up = (deg: number) => Math.ceil(deg / WEATHER_WINDOW_GRID_DEG) * WEATHER_WINDOW_GRID_DEG;
  const down = (deg: number) => -up(-deg);
  const height = up(2 * Math.max(WEATHER_WINDOW_MIN_HALF_SPAN_DEG, areaRadiusKm(area) / WEATHER_WINDOW_KM_PER_DEG));
  const width = 2 * height;
  const { lat, lon } = areaCenter(area);
  const west = Math.min(down(bounds.east - width), Math.max(up(bounds.west), down(lon - width / 2)));
  const south = Math.min(down(bounds.north - height), Math.max(up(bounds.south), down(lat - height / 2)));
  const [east, north] = [west + width, south + height];
  const covers =
    west <= Math.max(area.west, bounds.west) &&
    east >= Math.min(area.east, bounds.east) &&
    south <= Math.max(area.south, bounds.south) &&
    north >= Math.min(area.north, bounds.north);
  return covers && west >= bounds.west && south >= bounds.south ? { west, south, east, north } : null;
}
