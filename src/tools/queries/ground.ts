/** The ground: its height, its named features and its latest picture. */
import { IMAGERY_TOOL_MAX_KM } from '../../../contract/tools/queryArguments.ts';
import { isFeatureSourceUnavailable } from '../../app/serverClient/featureOutcome.ts';
import { clamp } from '../../lib/clamp.ts';
import { ToolError } from '../runtime/toolError.ts';
import { areaRadiusKm, boxOf, requirePlainBox, resolveArea, resolveLocation } from './shared/areas.ts';
import { queryTool } from './shared/queryTool.ts';
import { capRows, plural, resultImage, roundTo } from './shared/results.ts';
import { layerView } from './shared/views.ts';

const MAP_FEATURE_QUERIES = {
  administrative_areas: 'getAdministrativeAreas',
  named_places: 'getEnclosingAreas',
  monuments: 'getMonuments',
} as const;
const NO_ADMIN_LEVEL = 99;

const IMAGERY_TOOL_MAX_LAT = 85;
const IMAGERY_TOOL_WIDTH_PX = 1024;
const IMAGERY_IMAGE = {
  maxMiB: 6,
  noImage: 'The imagery service returned no image',
  tooLarge: 'The image is too large to return',
};
const IMAGERY_SENSOR_LABELS = {
  S30: 'Sentinel-2 (30 m)',
  L30: 'Landsat 8/9 (30 m)',
  VIIRS: 'VIIRS daily overview (250 m)',
};
const QUALITY_PHRASES = {
  clear: 'clear',
  cloudy: 'cloudy',
  partial: 'partly covering the area',
  overview: 'coarse overview',
};

export const getTerrainHeight = queryTool('get_terrain_height', ['terrain'], async (args, { services, signal }) => {
  const heights = await services.terrain.getHeights(args.points, { signal });
  if (heights?.length !== args.points.length) throw new ToolError('malformed', 'Terrain heights were incomplete');
  const points = args.points.map(({ lat, lon }, i) => ({
    lat,
    lon,
    elevation_m: roundTo(heights[i]?.elevation, 1),
    geoid_m: roundTo(heights[i]?.geoid, 1),
    ellipsoid_m: roundTo(heights[i]?.ellipsoid, 1),
  }));
  const { elevation_m, lat, lon } = points[0]!;
  const summary =
    points.length === 1
      ? `Ground elevation is ${elevation_m ?? 'unknown'} m at ${lat}, ${lon}.`
      : `Ground elevation at ${plural(points.length, 'point')}.`;
  return { summary, data: { points } };
});

export const getMapFeatures = queryTool('get_map_features', ['features'], async ({ kind, limit, ...args }, context) => {
  const { services, signal } = context;
  const location = await resolveLocation(args.location, context);
  const features = await services.features[MAP_FEATURE_QUERIES[kind]](location, { signal });
  signal?.throwIfAborted();
  if (isFeatureSourceUnavailable(features)) {
    throw new ToolError('unavailable', 'Map feature lookups need an Overpass server configured for this app');
  }
  if (!features || !('length' in features))
    throw new ToolError('retry_later', 'The map feature service did not answer');
  const rows = features
    .toSorted((a, b) => a.level - b.level)
    .map(({ id, names, category, level, point }) => ({
      id,
      name: names.english || names.primary || names.official,
      category,
      admin_level: level === NO_ADMIN_LEVEL ? null : level,
      lat: roundTo(point?.lat, 5),
      lon: roundTo(point?.lon, 5),
    }))
    .filter(({ name }) => name);
  return {
    summary: `${plural(rows.length, 'named feature')} (${kind.replace('_', ' ')}) at ${location.label}.`,
    data: { location, ...capRows(rows, limit) },
  };
});

export const getRecentImagery = queryTool('get_recent_imagery', ['imagery'], async (args, context) => {
  const { services, signal } = context;
  const area = await resolveArea(args.area, context);
  const box = boxOf(area);
  requirePlainBox(box);
  if (Math.max(-box.south, box.north) > IMAGERY_TOOL_MAX_LAT) {
    throw new ToolError('invalid_arguments', `Imagery stops at ±${IMAGERY_TOOL_MAX_LAT}° latitude`);
  }
  if (2 * areaRadiusKm(area) > IMAGERY_TOOL_MAX_KM * Math.SQRT2) {
    throw new ToolError(
      'invalid_arguments',
      `The area is too large for imagery; use one up to ${IMAGERY_TOOL_MAX_KM} km across`,
    );
  }
  const { candidate, reason, errors } = await services.imagery.latest({ box, signal }).catch((cause: unknown) => {
    throw cause instanceof TypeError ? new ToolError('invalid_arguments', cause.message) : cause;
  });
  if (!candidate)
    return { summary: `No recent satellite image covers ${area.label}.`, data: { area: area.label, image: null } };

  const { product, day, cloud, coverage } = candidate;
  const width = IMAGERY_TOOL_WIDTH_PX;
  const height = clamp(Math.round((width * (box.north - box.south)) / (box.east - box.west)), 64, width);
  const image = await services.imagery.getSnapshot({ product, day, box, width, height, signal });
  const sensor = IMAGERY_SENSOR_LABELS[product];
  const cloudText = cloud ? `${Math.round(cloud.min)}–${Math.round(cloud.max)}% cloud` : 'cloud cover unknown';
  const facts = [sensor, day, QUALITY_PHRASES[reason], ...(reason === 'overview' ? [] : [cloudText])];
  return {
    summary: `Most recent image of ${area.label}: ${facts.join(', ')}.`,
    data: {
      view: layerView(services, 'recent-imagery', area),
      area: area.label,
      image: { product, sensor, day, quality: reason, cloud_pct: cloud, coverage },
      search_errors: errors.map((error) => error.product),
    },
    images: [resultImage(image, IMAGERY_IMAGE)],
  };
});
