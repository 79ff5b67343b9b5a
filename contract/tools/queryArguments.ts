/** Arguments and limits that several query tools share, or that a tool's description quotes. */
import { KNOWN_SATELLITE_GROUP_PATHS } from '../tle.ts';
import type { SchemaValue, ToolSchema } from './toolSchema.ts';

export const DEFAULT_LIMIT = 25;
export const MAX_LIMIT = 200;
const MAX_AREA_RADIUS_KM = 2000;
export const TRACK_MAX_POINTS = 200;
export const AWARENESS_RADIUS_KM = 250;
export const INSTALLATION_MAX_SPAN_DEG = 10;
export const ALPR_TOOL_MAX_SPAN_DEG = 3;
export const TERRAIN_MAX_POINTS = 20;
export const IMAGERY_TOOL_MAX_KM = 1000;
export const PANEL_METHODS = ['GET', 'HEAD', 'POST'] as const;

export function textSchema(minLength: number, maxLength: number, description?: string) {
  return { type: 'string', minLength, maxLength, ...(description && { description }) } as const;
}

export function numberSchema(minimum: number, maximum: number) {
  return { type: 'number', minimum, maximum } as const;
}

export function choiceSchema<const Values extends readonly string[]>(values: Values) {
  return { type: 'string', enum: values } as const;
}

/** An object with these properties and no others. */
export function objectSchema<
  const Properties extends Record<string, ToolSchema>,
  const Required extends keyof Properties & string = never,
>(properties: Properties, ...required: Required[]) {
  const schema = { type: 'object', properties, ...(required.length > 0 && { required }), additionalProperties: false };
  return schema as { type: 'object'; properties: Properties; required: Required[]; additionalProperties: false };
}

export const POINT_PROPERTIES = { lat: numberSchema(-90, 90), lon: numberSchema(-180, 180) };

export const AREA_SCHEMA = {
  ...objectSchema({
    place: textSchema(1, 200),
    bbox: { type: 'array', items: { type: 'number' }, minItems: 4, maxItems: 4 },
    ...POINT_PROPERTIES,
    radius_km: numberSchema(0.1, MAX_AREA_RADIUS_KM),
  }),
  description:
    'Where to look. Give exactly one of: place (a name such as "Taiwan" or "San Francisco Bay"), bbox ([west, south, east, north] in degrees), or lat and lon with radius_km.',
} as const;
export type AreaArgument = SchemaValue<typeof AREA_SCHEMA>;

export const LOCATION_SCHEMA = {
  ...objectSchema({ place: textSchema(1, 200), ...POINT_PROPERTIES }),
  description: 'A place name, or lat and lon.',
} as const;
export type LocationArgument = SchemaValue<typeof LOCATION_SCHEMA>;

export const LIMIT_SCHEMA = {
  type: 'integer',
  minimum: 1,
  maximum: MAX_LIMIT,
  description: `Most rows to return (default ${DEFAULT_LIMIT}, at most ${MAX_LIMIT}).`,
} as const;

export const ICAO24_SCHEMA = {
  type: 'string',
  pattern: '^[0-9a-fA-F]{6}$',
  description: 'ICAO 24-bit address as six hex characters, such as "a1b2c3".',
} as const;

export const CALLSIGN_SCHEMA = {
  type: 'string',
  pattern: '^[A-Za-z0-9]{2,8}$',
  description: 'Flight callsign, such as "UAL123".',
} as const;

export const MILITARY_FLAG_SCHEMA = {
  type: 'boolean',
  description: 'Use the military aircraft feed instead of the general feed.',
} as const;

export const MMSI_SCHEMA = {
  type: 'string',
  pattern: '^\\d{5,10}$',
  description: 'Maritime Mobile Service Identity, such as "366999712".',
} as const;

export const SATELLITE_GROUP_SCHEMA = {
  ...choiceSchema(KNOWN_SATELLITE_GROUP_PATHS),
  description: 'CelesTrak group to search (default "stations").',
} as const;
