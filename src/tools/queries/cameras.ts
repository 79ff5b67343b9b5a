import type { CameraCatalog, CameraSource } from '../../../contract/cameras.ts';
import type { Box } from '../../../contract/geo.ts';
import { ALPR_TOOL_MAX_SPAN_DEG } from '../../../contract/tools/queryArguments.ts';
import { ToolError } from '../runtime/toolError.ts';
import { areaContains, boxOf, longitudeSpans, pointOf, requireSmallBox, resolveArea } from './shared/areas.ts';
import { type QueryContext, queryTool } from './shared/queryTool.ts';
import {
  capRows,
  nearestRows,
  plural,
  resultImage,
  roundPoint,
  roundTo,
  STALE_NOTE,
  sentence,
} from './shared/results.ts';
import { layerView, toolView } from './shared/views.ts';

const CCTV_SNAPSHOT_TYPES = ['image/jpeg', 'image/png', 'image/webp'];

export const findAlprCameras = queryTool('find_alpr_cameras', ['alpr'], async (args, context) => {
  const { alpr } = context.services;
  const area = await resolveArea(args.area, context);
  requireSmallBox(area, ALPR_TOOL_MAX_SPAN_DEG);
  const { records, stale, saturated, noCoverage, zoomIn } = await alpr.fetch(boxOf(area), context.signal);
  if (noCoverage) {
    return {
      summary: `${area.label} is outside the US and Canadian camera coverage.`,
      data: { ...capRows([]), coverage: 'US and Canada' },
    };
  }
  if (zoomIn) throw new ToolError('invalid_arguments', 'Use a smaller, city-sized area');
  const rows = nearestRows(area, records, {
    at: pointOf,
    decimals: 2,
    row: (camera) => ({
      id: camera.id,
      ...roundPoint(pointOf(camera), 6),
      operator: camera.operator,
      manufacturer: camera.manufacturer,
      camera_type: camera.cameraType,
      zone: camera.zone,
      direction_deg: camera.directionDeg,
      last_verified: camera.lastVerified,
    }),
  });
  return {
    summary: sentence(
      `${plural(rows.length, 'license plate reader camera')} mapped in ${area.label}`,
      saturated && 'partial: some cameras were not loaded; use a smaller area',
      stale && STALE_NOTE,
    ),
    data: {
      view: layerView(context.services, 'alpr-cameras', area),
      ...capRows(rows, args.limit),
      complete: !saturated,
      stale,
      source: alpr.label,
      attribution: alpr.attribution,
    },
  };
});

export const findCctvCameras = queryTool('find_cctv_cameras', ['cctv'], async (args, context) => {
  const area = await resolveArea(args.area, context);
  const { sources, trimmedPacks, missingProviders } = await readCatalog(context);
  const cameras = sources.filter((camera) => areaContains(area, camera));
  const trimmed = trimmedPacks.filter(({ region, pack }) =>
    region ? regionOverlapsArea(region, area) : cameras.some((camera) => camera.pack === pack),
  );
  const rows = nearestRows(area, cameras, { at: (camera) => camera, row: cameraRow, decimals: 2 });
  const notices = trimmed.map(({ served, available, pack }) => `${served} of ${available} from ${pack}`).join(', ');
  // Nobody knows where a silent operator's cameras stand, so an empty area may be one of theirs.
  const silent = rows.length === 0 ? missingProviders.join(', ') : '';
  return {
    summary: sentence(
      rows.length > 0 || notices
        ? `${plural(rows.length, 'public camera')} in ${area.label}`
        : `The camera catalog has no cameras in ${area.label}`,
      notices && `the catalog serves only some cameras here: ${notices}`,
      silent && `no data from ${silent}`,
    ),
    data: {
      view: layerView(context.services, 'cctv', area),
      ...capRows(rows, args.limit),
      complete: !notices && !silent,
      catalog_trimmed: trimmed,
    },
  };
});

export const getCctvSnapshot = queryTool('get_cctv_snapshot', ['cctv'], async ({ camera_id }, context) => {
  const { services, signal } = context;
  const camera = (await readCatalog(context)).sources.find(({ id }) => id === camera_id);
  if (!camera) throw new ToolError('invalid_arguments', `No camera has id ${camera_id}; use find_cctv_cameras first`);
  const { id, city, provider, credit } = cameraRow(camera);
  const name = camera.name || id;
  const frame = await services.cctv.getFrame(camera, { signal });
  const image = resultImage(frame, {
    types: CCTV_SNAPSHOT_TYPES,
    maxMiB: 3,
    noImage: `Camera ${name} has no still image right now`,
    tooLarge: 'The camera image is too large to return',
  });
  const view = toolView(services, { point: camera, altitudeM: 1_500, layers: ['cctv'] });
  return {
    summary: `Current view from ${name}${city ? ` in ${city}` : ''}${credit ? `, courtesy of ${credit}` : ''}.`,
    data: { view, id, name, city, provider, credit, mime_type: frame.contentType, bytes: frame.bytes.length },
    images: [image],
  };
});

async function readCatalog({ services, signal }: QueryContext<'cctv'>): Promise<Required<CameraCatalog>> {
  const {
    sources = [],
    trimmedPacks = [],
    missingProviders = [],
  } = (await services.cctv.getCatalog({ signal })) as Partial<CameraCatalog>;
  return {
    sources: sources.filter((camera) => camera?.id && Number.isFinite(camera.lat + camera.lon)),
    trimmedPacks,
    missingProviders,
  };
}

function cameraRow(camera: CameraSource) {
  return {
    id: camera.id,
    name: camera.name || null,
    city: camera.city || null,
    provider: camera.provider || null,
    ...roundPoint(camera, 6),
    heading_deg: roundTo(camera.headingDeg, 0),
    feed_type: camera.feedType || null,
    credit: camera.credit || null,
  };
}

function regionOverlapsArea(region: Box, area: Box): boolean {
  const sharesLatitudes = region.south <= area.north && region.north >= area.south;
  return sharesLatitudes && longitudeSpans(area).some(([west, east]) => region.west <= east && region.east >= west);
}
