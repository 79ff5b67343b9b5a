/** The 30 tools that act on the page. The server declares them to the model, and the page runs them. */

import { AIRCRAFT_LAYERS } from '../flights.ts';
import { CONTEXT_LAYER_IDS, QUERYABLE_LAYER_IDS, TOGGLEABLE_LAYER_IDS } from '../tools/agentLayers.ts';
import { deepFreeze } from '../values.ts';
import { LOCAL_TOOL_DESCRIPTIONS, type LocalToolName } from './descriptions.ts';
import { BOOLEAN, between, NUMBER, oneOf, type ParameterSchema, record, text } from './jsonSchema.ts';
import {
  ANNOTATION_LABEL_MAX_CHARS,
  ANNOTATION_POINTS_MAX,
  ANNOTATION_TARGET_MAX_CHARS,
  ANNOTATIONS_PER_CALL_MAX,
  COCKPIT_TARGET_LAYERS,
  HUD_VARIANTS,
  PANEL_IDS,
  VISUAL_STYLE_IDS,
} from './vocabulary.ts';

export type { LocalToolName };

export interface LocalToolSchema {
  readonly name: LocalToolName;
  readonly description: string;
  readonly parameters: ParameterSchema;
}

const latitude = between(-90, 90);
const longitude = between(-180, 180);
const locationId = oneOf(['austin', 'sf', 'nyc', 'tokyo', 'london', 'paris', 'dubai', 'dc']);
const referent: ParameterSchema = { type: 'integer' };
const speed = oneOf(['slow', 'normal', 'fast']);
const fraction = between(0, 1);
const minElevationDeg = between(5, 60);
const effect = record({ enabled: BOOLEAN, intensityPct: NUMBER });
const place = { target: text(ANNOTATION_TARGET_MAX_CHARS), latitude, longitude, screenX: fraction, screenY: fraction };

const annotation = record(
  {
    type: oneOf(['pin', 'highlight', 'area', 'arrow', 'route', 'label']),
    ...place,
    points: { type: 'array', items: record(place), minItems: 2, maxItems: ANNOTATION_POINTS_MAX },
    mode: oneOf(['walking', 'driving', 'cycling']),
    toTarget: place.target,
    toLatitude: latitude,
    toLongitude: longitude,
    toScreenX: fraction,
    toScreenY: fraction,
    label: text(ANNOTATION_LABEL_MAX_CHARS),
    color: oneOf(['primary', 'amber', 'cyan', 'green', 'red']),
    footprint: BOOLEAN,
    intent: oneOf(['the_thing', 'around_the_thing']),
    entityKind: oneOf(['building', 'compound', 'district', 'street', 'point_feature']),
  },
  ['type'],
);

const PARAMETERS: Record<LocalToolName, ParameterSchema> = {
  fly_to_location: record({
    locationId,
    query: text(),
    latitude,
    longitude,
    viewMode: oneOf(['close', 'overview']),
    rangeM: between(100, 20_000_000),
    waitForArrival: BOOLEAN,
    referent,
  }),
  select_nearest_aircraft: record(
    { layerId: oneOf(AIRCRAFT_LAYERS), locationId, locationQuery: text(160), latitude, longitude },
    ['layerId'],
  ),
  adjust_camera_zoom: record({ direction: oneOf(['in', 'out']), amount: oneOf(['little', 'medium', 'lot']) }, [
    'direction',
    'amount',
  ]),
  zoom_to_globe: record(),
  set_layer_visibility: record({ layerId: oneOf(TOGGLEABLE_LAYER_IDS), enabled: BOOLEAN }, ['layerId', 'enabled']),
  show_data_layers_menu: record({ layerId: oneOf(TOGGLEABLE_LAYER_IDS) }),
  set_panel_open: record({ panelId: oneOf(PANEL_IDS), open: BOOLEAN }, ['panelId', 'open']),
  set_context_mode: record({ mode: oneOf(['off', 'contacts', 'flights', 'space-missions', 'missions']) }, ['mode']),
  control_cockpit: record(
    {
      action: oneOf(['enter', 'exit', 'previous', 'next', 'prev', 'status']),
      targetLayer: oneOf(COCKPIT_TARGET_LAYERS),
      aircraftClass: text(),
    },
    ['action'],
  ),
  set_visual_style: record({ style: oneOf(VISUAL_STYLE_IDS) }, ['style']),
  get_entity_context: record({
    scope: oneOf(['auto', 'selected', 'in_view', 'pointer']),
    referent,
    layerId: oneOf(CONTEXT_LAYER_IDS),
    limit: between(1, 12),
  }),
  get_current_view_state: record(),
  set_hud: record({ visible: oneOf(['on', 'off', 'auto']), layout: oneOf(HUD_VARIANTS) }),
  set_cyber_sonar: record({
    enabled: BOOLEAN,
    rings: between(3, 12, 'integer'),
    rangePct: between(60, 120, 'integer'),
    intensityPct: between(0, 100, 'integer'),
    opacityPct: between(35, 100, 'integer'),
    sectorDeg: between(8, 60, 'integer'),
  }),
  set_detection: record({
    enabled: BOOLEAN,
    mode: oneOf(['sparse', 'balanced', 'dense']),
    densityPct: NUMBER,
    allocationStrategy: oneOf(['elastic', 'weighted']),
  }),
  set_map_stack: record({ stack: oneOf(['photoreal', 'bing-aerial', 'bing-labels', 'esri-imagery', 'osm']) }, [
    'stack',
  ]),
  set_post_processing: record({ bloom: effect, sharpen: effect }),
  control_scene: record({ action: oneOf(['list', 'play', 'stop', 'next', 'status']), sceneId: text() }, ['action']),
  control_cctv: record(
    {
      // biome-ignore format: a list of words
      action: oneOf(['enable', 'disable', 'select', 'next', 'prev', 'nearest', 'focus', 'coverage', 'viewshed', 'adjust', 'projection', 'autohop']),
      cameraQuery: text(),
      enabled: BOOLEAN,
    },
    ['action'],
  ),
  control_radio: record(
    {
      // biome-ignore format: a list of words
      action: oneOf(['enable', 'disable', 'play', 'resume', 'pause', 'stop', 'next', 'previous', 'volume', 'select', 'status']),
      volumePct: between(0, 100),
      category: oneOf([
        'all',
        'news',
        'talk',
        'weather',
        'public-safety',
        'aviation-marine',
        'traffic-transit',
        'music',
      ]),
      locationId,
      locationQuery: text(120),
      latitude,
      longitude,
      country: text(80),
      stationQuery: text(120),
    },
    ['action'],
  ),
  track_entity: {
    ...record({
      query: { type: 'string', minLength: 1, pattern: '\\S' },
      layerId: text(),
      referent: { ...referent, enum: [-1, 1, 2, 3, 4, 5] },
    }),
    anyOf: [{ required: ['query'] }, { required: ['referent'] }],
  },
  stop_tracking: record(),
  frame_overhead: record({ target: oneOf([...AIRCRAFT_LAYERS, 'satellites', 'vessels']), radiusKm: NUMBER }, [
    'target',
  ]),
  annotate_map: record(
    {
      annotations: { type: 'array', items: annotation, minItems: 1, maxItems: ANNOTATIONS_PER_CALL_MAX },
      flyTo: BOOLEAN,
      persist: BOOLEAN,
    },
    ['annotations'],
  ),
  clear_annotations: record(),
  move_camera: record(
    {
      motion: oneOf(['orbit', 'pan', 'tilt', 'rotate', 'stop']),
      direction: oneOf(['left', 'right', 'up', 'down']),
      speed,
      mode: oneOf(['once', 'continuous']),
    },
    ['motion'],
  ),
  fly_route: record({ label: text(), speed }),
  analyst_query: record({
    layers: { type: 'array', items: oneOf(QUERYABLE_LAYER_IDS) },
    scope: record({
      kind: oneOf(['view', 'region', 'radius', 'anywhere', 'pointer']),
      name: text(),
      km: NUMBER,
      center: record({ lat: latitude, lon: longitude }, ['lat', 'lon']),
    }),
    filters: {
      type: 'array',
      items: record({ field: text(), op: oneOf(['gt', 'gte', 'lt', 'lte', 'eq', 'neq', 'contains']), value: {} }, [
        'field',
        'op',
        'value',
      ]),
    },
    sortBy: text(),
    sortDir: oneOf(['asc', 'desc']),
    limit: NUMBER,
    followUp: BOOLEAN,
  }),
  next_iss_pass: record({ latitude, longitude, minElevationDeg }),
  next_satellite_pass: record(
    { target: { ...text(120), minLength: 1 }, latitude, longitude, minElevationDeg, visibleOnly: BOOLEAN },
    ['target'],
  ),
};

export const LOCAL_TOOL_SCHEMAS: readonly LocalToolSchema[] = deepFreeze(
  (Object.keys(PARAMETERS) as LocalToolName[]).map((name) => ({
    name,
    description: LOCAL_TOOL_DESCRIPTIONS[name],
    parameters: PARAMETERS[name],
  })),
);

export const LOCAL_TOOL_NAMES: ReadonlySet<string> = new Set(Object.keys(PARAMETERS));
