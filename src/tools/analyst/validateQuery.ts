import { isValidPoint } from '../../../contract/places.ts';
import type { AgentField, AgentFieldType } from '../../../contract/tools/agentLayers.ts';
import { type AnalystQuery, type AnalystRefusal, type AnalystScope, refuse } from './analystTypes.ts';
import { analystFields, parseTimeValue, splitUnit, unitFactor } from './fields.ts';

const ANALYST_SCOPE_KINDS = ['view', 'region', 'radius', 'anywhere'];

const COMPARISONS = ['gt', 'gte', 'lt', 'lte', 'eq', 'neq'] as const;
type FilterOperator = (typeof COMPARISONS)[number] | 'contains';

const OPERATORS_BY_TYPE: Readonly<Record<AgentFieldType, readonly FilterOperator[]>> = {
  number: COMPARISONS,
  time: COMPARISONS,
  text: ['eq', 'neq', 'contains'],
  flag: ['eq', 'neq'],
};
const EXPECTATIONS = {
  number: 'a number',
  flag: 'true or false',
  time: 'an ISO time or epoch milliseconds',
  text: 'text',
};
const DECIMAL = /^\s*[+-]?(\d+(\.\d*)?|\.\d+)(e[+-]?\d+)?\s*$/i;

export interface AnalystFilter {
  readonly field: string;
  readonly op: FilterOperator;
  /** Of the field's type, in the field's own unit. */
  readonly value: number | string | boolean;
  readonly type: AgentFieldType;
}

interface AnalystSort {
  /** A field, or "distance". */
  readonly by: string;
  readonly type: AgentFieldType;
  readonly descending: boolean;
}

export interface AnalystSpec {
  readonly filters: readonly AnalystFilter[];
  readonly sort: AnalystSort | null;
}

type Fields = ReadonlyMap<string, AgentField>;

/** The first problem is the refusal. */
export function validateAnalystQuery(
  query: AnalystQuery,
  layerIds: readonly string[],
): { spec: AnalystSpec; refusal?: undefined } | { refusal: AnalystRefusal; spec?: undefined } {
  const badScope = query.scope != null && checkScope(query.scope);
  if (badScope) return { refusal: badScope };

  const fields = analystFields(layerIds);
  const filters: AnalystFilter[] = [];
  for (const given of query.filters ?? []) {
    const filter = readFilter(given ?? {}, fields, layerIds);
    if ('ok' in filter) return { refusal: filter };
    filters.push(filter);
  }
  const sort = query.sortBy ? readSort(query, fields) : null;
  if (sort && 'ok' in sort) return { refusal: sort };
  if (query.sortDir != null && query.sortDir !== 'asc' && query.sortDir !== 'desc') {
    return { refusal: refuse('BAD_SORT', 'sortDir must be asc or desc.', { allowed: ['asc', 'desc'] }) };
  }
  return { spec: { filters, sort } };
}

function checkScope({ kind = '', name, center, km }: AnalystScope): AnalystRefusal | null {
  if (!ANALYST_SCOPE_KINDS.includes(kind)) {
    const allowed = ANALYST_SCOPE_KINDS;
    return refuse('UNKNOWN_SCOPE', `Unknown scope kind "${kind}". Allowed: ${allowed.join(', ')}.`, { allowed });
  }
  const isNamed = typeof name === 'string' && name.trim() !== '';
  if (kind === 'region' && !isNamed) return refuse('BAD_SCOPE', 'A region scope needs a place name.');
  if (center != null && !isValidPoint(center.lat, center.lon)) {
    return refuse('BAD_SCOPE', 'scope.center needs lat in -90..90 and lon in -180..180.');
  }
  if (kind === 'radius' && !center && isNamed) {
    return refuse(
      'BAD_SCOPE',
      `A radius around "${name}" needs center {lat, lon}; or use kind=region for a named area.`,
    );
  }
  return km != null && !(Number.isFinite(km) && km > 0)
    ? refuse('BAD_SCOPE', 'scope.km must be a positive number.')
    : null;
}

function readFilter(
  given: NonNullable<AnalystQuery['filters']>[number],
  fields: Fields,
  layerIds: readonly string[],
): AnalystFilter | AnalystRefusal {
  const { field, unit } = splitUnit(given.field);
  const known = fields.get(field);
  if (!known) {
    const allowed = [...fields.keys()];
    return refuse(
      'UNKNOWN_FIELD',
      `Unknown field "${field}" for ${layerIds.join(', ')}. Allowed: ${allowed.join(', ')}.`,
      { field, allowed },
    );
  }
  const { type } = known;
  const allowed = OPERATORS_BY_TYPE[type];
  const op = allowed.find((each) => each === given.op);
  if (!op) {
    return refuse(
      'BAD_OPERATOR',
      `Operator "${given.op}" does not apply to ${field}. Allowed: ${allowed.join(', ')}.`,
      { field, allowed },
    );
  }
  const value = coerceFilterValue(given.value, type);
  if (value === null) return refuse('BAD_VALUE', `${field} expects ${EXPECTATIONS[type]}.`, { field, expected: type });
  if (!unit) return { field, op, value, type };
  const factor = type === 'number' ? unitFactor(unit, known.unit) : null;
  return factor ? { field, op, value: Number(value) * factor, type } : badUnit(field, unit, known);
}

function readSort({ sortBy, sortDir }: AnalystQuery, fields: Fields): AnalystSort | AnalystRefusal {
  const { field, unit } = splitUnit(sortBy);
  const known = field === 'distance' ? ({ type: 'number', unit: 'km' } as const) : fields.get(field);
  if (!known) {
    const allowed = ['distance', ...fields.keys()];
    return refuse('UNKNOWN_FIELD', `Unknown sort field "${field}". Allowed: ${allowed.join(', ')}.`, {
      field,
      allowed,
    });
  }
  if (unit && !unitFactor(unit, known.unit)) return badUnit(field, unit, known);
  return { by: field, type: known.type, descending: sortDir ? sortDir === 'desc' : field !== 'distance' };
}

function coerceFilterValue(value: unknown, type: AgentFieldType): AnalystFilter['value'] | null {
  const finite = (number: unknown) => (Number.isFinite(number) ? (number as number) : null);
  switch (type) {
    case 'flag':
      return typeof value === 'boolean' ? value : null;
    case 'time':
      return finite(parseTimeValue(value));
    case 'number':
      return finite(typeof value === 'string' && DECIMAL.test(value) ? Number(value) : value);
    case 'text':
      return typeof value === 'string' && value.trim() ? value : (finite(value)?.toString() ?? null);
  }
}

function badUnit(field: string, given: string, { unit }: AgentField): AnalystRefusal {
  const error = unit
    ? `${field} is in ${unit}; "${given}" does not convert to it.`
    : `${field} has no unit; drop "(${given})".`;
  return refuse('BAD_UNIT', error, { field, expected: unit ?? null });
}
