/** The fields that a query may name, and their units. */
import { type AgentField, ANALYST_FIELD_INDEX, agentLayerById } from '../../../contract/tools/agentLayers.ts';

const BASE_FIELDS: readonly (readonly [string, AgentField])[] = [
  ['id', { type: 'text' }],
  ['lat', { type: 'number', unit: 'deg' }],
  ['lon', { type: 'number', unit: 'deg' }],
];

/** For each dimension, the size of its units. */
const UNIT_FACTORS: readonly Readonly<Record<string, number>>[] = [
  { m: 1, ft: 0.3048, km: 1000, mi: 1609.344, nmi: 1852 },
  { 'm/s': 1, kn: 1852 / 3600, 'km/h': 1 / 3.6, mph: 0.44704 },
  { h: 3600, min: 60, s: 1 },
];

const UNIT_ALIASES = Object.entries({
  m: ['meter', 'meters', 'metre', 'metres'],
  ft: ['foot', 'feet'],
  km: ['kilometers', 'kilometres'],
  mi: ['mile', 'miles'],
  'm/s': ['mps'],
  kn: ['kt', 'kts', 'knot', 'knots'],
  'km/h': ['kmh', 'kph'],
  h: ['hr', 'hrs', 'hour', 'hours'],
  min: ['minutes'],
  s: ['sec', 'seconds'],
  deg: ['degrees'],
});

/** In the order in which refusals list them. Where layers differ on a field, the first decides. */
export function analystFields(layerIds: readonly string[]): ReadonlyMap<string, AgentField> {
  const fields = new Map(BASE_FIELDS);
  for (const id of layerIds) {
    const query = agentLayerById(id)?.query;
    if (!query) continue;
    const { numeric, text, flags, time } = ANALYST_FIELD_INDEX[id]!;
    for (const name of [...numeric, ...text, ...flags, ...time])
      fields.set(name, { ...query.fields[name]!, ...fields.get(name) });
    if (query.timeField) fields.set('ageHours', { type: 'number', unit: 'h' });
  }
  return fields;
}

/** "altitudeM (ft)" */
export function splitUnit(text: unknown): { field: string; unit: string } {
  const given = typeof text === 'string' ? text.trim() : '';
  const [, field = given, unit = ''] = /^([^()]*)\(([^()]*)\)$/.exec(given) ?? [];
  return { field: field.trim(), unit: unit.trim() };
}

/** What turns a value in the given unit into the field's own; null when nothing does. */
export function unitFactor(given: string, fieldUnit: string | undefined): number | null {
  if (!fieldUnit) return null;
  const [from, to] = [canonicalUnit(given), canonicalUnit(fieldUnit)];
  if (from === to) return 1;
  const sizes = UNIT_FACTORS.find((dimension) => Object.hasOwn(dimension, from) && Object.hasOwn(dimension, to));
  return sizes ? sizes[from]! / sizes[to]! : null;
}

/** Milliseconds since 1970, from a number or an ISO time; NaN from anything else. */
export function parseTimeValue(value: unknown): number {
  if (typeof value === 'number') return value;
  if (typeof value !== 'string') return Number.NaN;
  return /^\s*-?\d+(\.\d+)?\s*$/.test(value) ? Number(value) : Date.parse(value.trim());
}

function canonicalUnit(unit: string): string {
  const name = unit.trim().toLowerCase();
  return UNIT_ALIASES.find(([, aliases]) => aliases.includes(name))?.[0] ?? name;
}
