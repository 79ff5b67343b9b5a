import { deepFreeze } from '../../../contract/values.ts';
import type { EmbedView } from '../../app/embedBridge.ts';
import { FOLLOWED_LAYERS, type FollowedLayer, followedLayerOfKind } from '../../app/followedLayers.ts';
import type { MapStackId } from '../../app/mapStacks/mapStackState.ts';
import { attempt } from '../../lib/attempt.ts';
import { clamp } from '../../lib/clamp.ts';
import { createDefaultLayerState, encodeLayerStateParams } from '../layerState/layerStateCodec.ts';
import { REGISTERED_LAYER_IDS } from '../layerState/registry.ts';
import { VIEW_LINK_STYLE_TOKENS } from './shareHash.ts';

const VIEW_LINK_MIN_ALTITUDE_M = 50;
const VIEW_LINK_MAX_ALTITUDE_M = 20_000_000;
const VIEW_LINK_MAX_ANNOTATIONS = 24;
const VIEW_LINK_ANNOTATIONS_PARAM = 'an';
const VIEW_LINK_ANNOTATIONS_MAX_CHARS = 6000;
const VIEW_LINK_STYLES: readonly string[] = Object.freeze(Object.keys(VIEW_LINK_STYLE_TOKENS));
const VIEW_LINK_MAP_STACKS: readonly MapStackId[] = Object.freeze([
  'photoreal',
  'bing-aerial',
  'bing-labels',
  'esri-imagery',
  'osm',
]);
const VIEW_LINK_ANNOTATION_TYPES = Object.freeze(['pin', 'highlight', 'area', 'arrow', 'route', 'label'] as const);
const VIEW_LINK_ANNOTATION_COLORS = Object.freeze(['primary', 'amber', 'cyan', 'green', 'red'] as const);

const VIEW_LINK_FOLLOW_KINDS: readonly FollowedLayer['kind'][] = FOLLOWED_LAYERS.map(({ kind }) => kind);

/** A view as the agent tools and embedding pages describe it. */
export interface ViewLink extends EmbedView {
  readonly map: MapStackId | null;
  readonly annotations: readonly ViewAnnotation[];
}

interface ViewPoint {
  readonly latitude: number;
  readonly longitude: number;
}

/** A mark on the globe, at a named target or at coordinates. */
export interface ViewAnnotation extends Partial<ViewPoint> {
  readonly type: (typeof VIEW_LINK_ANNOTATION_TYPES)[number];
  readonly target?: string;
  readonly toLatitude?: number;
  readonly toLongitude?: number;
  readonly points?: readonly ViewPoint[];
  readonly label?: string;
  readonly color?: (typeof VIEW_LINK_ANNOTATION_COLORS)[number];
}

/** JSON schema of each part of a view, for the tools that take one. */
export const VIEW_LINK_SCHEMA = deepFreeze({
  camera: {
    type: 'object',
    description:
      'Camera position: lat and lon it is above, altitude in meters, heading (0 is north) and pitch (-90 looks straight down, 0 at the horizon).',
    properties: {
      lat: { type: 'number', minimum: -90, maximum: 90 },
      lon: { type: 'number', minimum: -180, maximum: 180 },
      altitude_m: { type: 'number', minimum: VIEW_LINK_MIN_ALTITUDE_M, maximum: VIEW_LINK_MAX_ALTITUDE_M },
      heading_deg: { type: 'number', minimum: 0, maximum: 360 },
      pitch_deg: { type: 'number', minimum: -90, maximum: 0 },
    },
    additionalProperties: false,
  },
  layers: {
    type: 'array',
    maxItems: REGISTERED_LAYER_IDS.length,
    items: { type: 'string', enum: REGISTERED_LAYER_IDS },
    description: 'Data layers to turn on, such as "flights" or "earthquakes".',
  },
  style: {
    type: 'string',
    enum: VIEW_LINK_STYLES,
    description: 'Visual style: retro is CRT, surveillance is night vision, thermal is FLIR.',
  },
  map: { type: 'string', enum: VIEW_LINK_MAP_STACKS, description: 'Map imagery; photoreal is Google 3D tiles.' },
  annotations: {
    type: 'array',
    maxItems: VIEW_LINK_MAX_ANNOTATIONS,
    description:
      'Marks drawn on the globe: a pin, highlight, area or label at a place name (target) or lat/lon, an arrow between two points, or a route through points.',
    items: {
      type: 'object',
      properties: {
        type: { type: 'string', enum: VIEW_LINK_ANNOTATION_TYPES },
        target: { type: 'string', minLength: 1, maxLength: 200 },
        latitude: { type: 'number', minimum: -90, maximum: 90 },
        longitude: { type: 'number', minimum: -180, maximum: 180 },
        toLatitude: { type: 'number', minimum: -90, maximum: 90 },
        toLongitude: { type: 'number', minimum: -180, maximum: 180 },
        points: {
          type: 'array',
          minItems: 2,
          maxItems: 12,
          items: {
            type: 'object',
            properties: {
              latitude: { type: 'number', minimum: -90, maximum: 90 },
              longitude: { type: 'number', minimum: -180, maximum: 180 },
            },
            required: ['latitude', 'longitude'],
            additionalProperties: false,
          },
        },
        label: { type: 'string', maxLength: 120 },
        color: { type: 'string', enum: VIEW_LINK_ANNOTATION_COLORS },
      },
      required: ['type'],
      additionalProperties: false,
    },
  },
  follow: {
    type: 'object',
    description:
      'An entity the camera follows: an aircraft or military aircraft by ICAO 24-bit address, or a satellite by NORAD catalog number. Its layer is turned on.',
    properties: {
      kind: { type: 'string', enum: VIEW_LINK_FOLLOW_KINDS },
      id: { type: 'string', pattern: '^[0-9A-Za-z~_-]{1,16}$' },
      cockpit: {
        type: 'boolean',
        description:
          "Show the aircraft's cockpit view instead of following it from outside. Aircraft only; links open the app following it.",
      },
    },
    required: ['kind', 'id'],
    additionalProperties: false,
  },
} as const);

/** A complete view from a described one. Throws a TypeError that says what is wrong with it. */
export function normalizeView(view: unknown): ViewLink {
  const { camera, layers = [], style, map, follow, annotations } = Object(view) as Record<string, unknown>;
  const { lat, lon, altitude_m, heading_deg, pitch_deg } = Object(camera) as Record<string, unknown>;
  if (!isFiniteNumber(lat) || !isFiniteNumber(lon)) throw new TypeError('A view needs a camera lat and lon');
  if (!Array.isArray(layers)) throw new TypeError('View layers must be a list');
  if (style != null && !isOneOf(VIEW_LINK_STYLES, style)) throw new TypeError(`Unknown view style: ${nameOf(style)}`);
  if (map != null && !isOneOf(VIEW_LINK_MAP_STACKS, map)) throw new TypeError(`Unknown view map: ${nameOf(map)}`);
  const followed = follow == null ? null : normalizeFollow(follow);
  const wanted = new Set<unknown>([...layers, followed && followedLayerOfKind(followed.kind).layerId]);

  return deepFreeze({
    camera: {
      lat: toFourDecimals(clamp(lat, -90, 90)),
      lon: toFourDecimals(clamp(lon, -180, 180)),
      altitude_m: whole(clamp(numberOr(altitude_m, 800_000), VIEW_LINK_MIN_ALTITUDE_M, VIEW_LINK_MAX_ALTITUDE_M)),
      heading_deg: whole(Math.round(numberOr(heading_deg, 0)) % 360),
      pitch_deg: whole(clamp(numberOr(pitch_deg, -90), -90, 0)),
    },
    layers: REGISTERED_LAYER_IDS.filter((id) => wanted.has(id)),
    style: style ?? null,
    map: map ?? null,
    follow: followed,
    annotations: normalizeAnnotations(annotations),
  });
}

/** Null for a mark that has no place on the globe. */
export function normalizeViewAnnotation(annotation: unknown): ViewAnnotation | null {
  const given = Object(annotation) as Record<string, unknown>;
  if (!isOneOf(VIEW_LINK_ANNOTATION_TYPES, given.type)) return null;
  const target = trimmed(given.target, 200);
  const label = trimmed(given.label, 120);
  const at = toPoint(given.latitude, given.longitude);
  const to = toPoint(given.toLatitude, given.toLongitude);
  const points = (Array.isArray(given.points) ? given.points : []).slice(0, 12).flatMap((point) => {
    const { latitude, longitude } = Object(point) as Record<string, unknown>;
    return toPoint(latitude, longitude) ?? [];
  });
  if (!target && !at && points.length < 2) return null;
  return deepFreeze({
    type: given.type,
    ...(target && { target }),
    ...at,
    ...(to && { toLatitude: to.latitude, toLongitude: to.longitude }),
    ...(points.length >= 2 && { points }),
    ...(label && { label }),
    ...(isOneOf(VIEW_LINK_ANNOTATION_COLORS, given.color) && { color: given.color }),
  });
}

/** The address that opens the application on a view. */
export function buildViewLink(baseUrl: string, view: ViewLink): string {
  const url = new URL(baseUrl);
  url.hash = viewLinkHashParams(view).toString();
  return url.href;
}

function viewLinkHashParams({ camera, layers, style, map, follow, annotations }: ViewLink): URLSearchParams {
  const params = new URLSearchParams({
    v: '2',
    lat: camera.lat.toFixed(4),
    lon: camera.lon.toFixed(4),
    alt: String(camera.altitude_m),
    heading: String(camera.heading_deg),
    pitch: String(camera.pitch_deg),
    roll: '0',
    ...(style && { style: VIEW_LINK_STYLE_TOKENS[style] }),
    ...(map && { map }),
  });
  if (layers.length > 0) {
    const state = { ...createDefaultLayerState(), enabledLayerIds: [...layers] };
    if (follow) {
      const { optionOwner, optionKey } = followedLayerOfKind(follow.kind);
      state.options[optionOwner]![optionKey] = follow.id;
    }
    encodeLayerStateParams(params, state);
  }
  const marks = JSON.stringify(annotations);
  if (annotations.length > 0 && marks.length <= VIEW_LINK_ANNOTATIONS_MAX_CHARS) {
    params.set(VIEW_LINK_ANNOTATIONS_PARAM, marks);
  }
  return params;
}

/** The marks that an address carries; empty on any fault. */
export function parseHashAnnotations(params: URLSearchParams): readonly ViewAnnotation[] {
  const text = params.get(VIEW_LINK_ANNOTATIONS_PARAM) ?? '';
  if (text.length > VIEW_LINK_ANNOTATIONS_MAX_CHARS) return [];
  return attempt(() => normalizeAnnotations(JSON.parse(text))) ?? [];
}

function normalizeFollow(follow: unknown): NonNullable<ViewLink['follow']> {
  const { kind, id, cockpit } = Object(follow) as Record<string, unknown>;
  if (!isOneOf(VIEW_LINK_FOLLOW_KINDS, kind)) throw new TypeError(`Cannot follow a ${nameOf(kind)}`);
  if (cockpit === true && !followedLayerOfKind(kind).hasCockpit) {
    throw new TypeError(`A ${kind} has no cockpit view`);
  }
  if (id == null || id === '') throw new TypeError(`Name the ${kind} to follow`);
  return { kind, id: nameOf(id).toLowerCase(), ...(cockpit === true && { cockpit }) };
}

function normalizeAnnotations(annotations: unknown): readonly ViewAnnotation[] {
  if (!Array.isArray(annotations)) return [];
  return annotations.slice(0, VIEW_LINK_MAX_ANNOTATIONS).flatMap((mark) => normalizeViewAnnotation(mark) ?? []);
}

function toPoint(latitude: unknown, longitude: unknown): ViewPoint | undefined {
  const isPlace =
    isFiniteNumber(latitude) && isFiniteNumber(longitude) && Math.abs(latitude) <= 90 && Math.abs(longitude) <= 180;
  return isPlace ? { latitude, longitude } : undefined;
}

function trimmed(value: unknown, maxLength: number): string {
  return typeof value === 'string' ? value.trim().slice(0, maxLength) : '';
}

/** For messages and ids from outside, which may be anything. */
function nameOf(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : typeof value;
}

function isOneOf<T>(list: readonly T[], value: unknown): value is T {
  return list.includes(value as T);
}

function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

function numberOr(value: unknown, otherwise: number): number {
  return isFiniteNumber(value) ? value : otherwise;
}

function whole(value: number): number {
  return Math.round(value) + 0; // no negative zero
}

function toFourDecimals(degrees: number): number {
  return Number(degrees.toFixed(4)) + 0;
}
