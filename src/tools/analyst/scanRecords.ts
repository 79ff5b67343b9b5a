/** The one pass over the records: scope, filters, count and ranking. Nothing is copied but the few listed items. */
import { haversineKm, type LatLon } from '../../../contract/geo.ts';
import { type AgentFieldType, ANALYST_FIELD_INDEX } from '../../../contract/tools/agentLayers.ts';
import { pause } from '../../lib/abort.ts';
import type { AnalystItem, AnalystRow, DistanceLookup, LayerRows, UnknownValues } from './analystTypes.ts';
import { parseTimeValue } from './fields.ts';
import type { AnalystFilter, AnalystSpec } from './validateQuery.ts';

/** After so many records the scan lets the page draw a frame. */
const YIELD_EVERY = 20_000;
const HOUR_MS = 3_600_000;
/** Each record has its own. Nobody mistakes one for another, as "Hurricane Milton" for "Milton". */
export const CODE_FIELDS: readonly string[] = ['id', 'callsign', 'icao24', 'mmsi', 'noradId'];
const NAME_FIELDS: readonly string[] = ['name', 'missionName', ...CODE_FIELDS];
const compareText = new Intl.Collator().compare;

export interface ScanOptions extends AnalystSpec {
  readonly limit: number;
  readonly inScope?: (row: AnalystRow) => boolean;
  readonly distanceOf?: DistanceLookup;
  /** Distances are measured from here, where `distanceOf` knows none. */
  readonly origin?: LatLon;
  readonly now?: number;
  readonly isCurrent?: () => boolean;
}

export interface ScanResult {
  readonly count: number;
  readonly items: readonly AnalystItem[];
  /** All that passed, not only the listed. */
  readonly matched: readonly LayerRows[];
  readonly summary: Readonly<Record<string, number>>;
  /** By filter; a filter that could always be decided is left out. */
  readonly unknown: readonly UnknownValues[];
}

type SortValue = number | string | null;
type Reader = (row: AnalystRow) => unknown;

/** Null when the caller stopped being current. */
export async function scanAnalystRecords(
  layers: readonly LayerRows[],
  options: ScanOptions,
): Promise<ScanResult | null> {
  const { filters, sort, limit, inScope, isCurrent = () => true } = options;
  const ranking = new Ranking(limit, sort?.descending ?? false);
  const matched: LayerRows[] = [];
  const [asked, undecided] = [filters.map(() => 0), filters.map(() => 0)];
  let untilYield = YIELD_EVERY;

  for (const { key, rows } of layers) {
    const tests = filters.map((filter) => compileFilter(filter, readerOf(filter.field, key, options)));
    const read = sort && readerOf(sort.by, key, options);
    const kept: AnalystRow[] = [];
    matched.push({ key, rows: kept });

    const scanSlice = (from: number, to: number) => {
      next: for (let i = from; i < to; i++) {
        const row = rows[i]!;
        if (inScope && !inScope(row)) continue;
        let doubt = -1;
        for (let at = 0; at < tests.length; at++) {
          asked[at]!++;
          const holds = tests[at]!(row);
          if (holds === false) continue next;
          if (holds === null && doubt < 0) doubt = at;
        }
        if (doubt >= 0) {
          undecided[doubt]!++;
          continue;
        }
        kept.push(row);
        ranking.offer(key, row, read ? sortValue(read(row), sort!.type) : null);
      }
    };
    for (let at = 0; at < rows.length; ) {
      const size = Math.min(untilYield, rows.length - at);
      scanSlice(at, at + size);
      at += size;
      untilYield -= size;
      if (untilYield > 0) continue;
      untilYield = YIELD_EVERY;
      await pause(0);
      if (!isCurrent()) return null;
    }
  }

  const count = matched.reduce((sum, { rows }) => sum + rows.length, 0);
  const { min, max, top } = ranking;
  const byDistance = sort?.by === 'distance';
  return {
    count,
    matched,
    unknown: filters
      .map(({ field }, at) => ({ field, count: undecided[at]!, of: asked[at]! }))
      .filter((each) => each.count > 0),
    summary: { count, ...(sort && !byDistance && min <= max && { [`${sort.by}Min`]: min, [`${sort.by}Max`]: max }) },
    items: top.map(({ key, row, value }) => {
      const ageHours = readerOf('ageHours', key, options)(row);
      return {
        ...row,
        layerKey: key,
        ...(Number.isFinite(ageHours) && { ageHours }),
        ...(byDistance && { distanceKm: value === null ? null : toTenths(Number(value)) }),
      };
    }),
  };
}

export function hasPosition(row: AnalystRow): row is AnalystRow & LatLon {
  return Number.isFinite(row.lat) && Number.isFinite(row.lon);
}

/** Keeps only the best few, so that most records cost one comparison. */
class Ranking {
  readonly top: { key: string; row: AnalystRow; value: SortValue }[] = [];
  min = Infinity;
  max = -Infinity;
  readonly #limit: number;
  readonly #sign: number;

  constructor(limit: number, descending: boolean) {
    this.#limit = limit;
    this.#sign = descending ? -1 : 1;
  }

  offer(key: string, row: AnalystRow, value: SortValue): void {
    if (typeof value === 'number') {
      if (value < this.min) this.min = value;
      if (value > this.max) this.max = value;
    }
    let at = this.top.length;
    while (at > 0 && this.#isBefore(row, value, at - 1)) at--;
    if (at === this.#limit) return;
    this.top.splice(at, 0, { key, row, value });
    if (this.top.length > this.#limit) this.top.pop();
  }

  /** Records without a value come last in either direction, in the order of the scan. */
  #isBefore(row: AnalystRow, value: SortValue, index: number): boolean {
    const other = this.top[index]!;
    if (value === null || other.value === null) return value !== null;
    const order =
      typeof value === 'number' ? value - (other.value as number) : compareText(value, other.value as string);
    return (order * this.#sign || compareText(String(row.id), String(other.row.id))) < 0;
  }
}

function readerOf(field: string, layerKey: string, { distanceOf, origin, now = Date.now() }: ScanOptions): Reader {
  if (field === 'distance') {
    return (row) =>
      distanceOf?.(row) ??
      (origin && hasPosition(row) ? toTenths(haversineKm(origin.lat, origin.lon, row.lat, row.lon)) : null);
  }
  if (field !== 'ageHours') return (row) => row[field];
  const timeField = ANALYST_FIELD_INDEX[layerKey]?.timeField;
  return (row) => (timeField ? toTenths((now - parseTimeValue(row[timeField])) / HOUR_MS) : null);
}

/** Null for a record that lacks the field. One without a name isn't meant by any name. */
function compileFilter({ field, op, value, type }: AnalystFilter, read: Reader): (row: AnalystRow) => boolean | null {
  const withoutValue = NAME_FIELDS.includes(field) ? false : null;
  if (type === 'flag' || type === 'text') {
    const matches = type === 'text' ? textMatcher(op, value) : (given: unknown) => Boolean(given) === value;
    return (row) => {
      const given = read(row);
      return given == null || given === '' ? withoutValue : matches(given) !== (op === 'neq');
    };
  }
  const bound = value as number;
  const [below, equal, above] = [
    ['lt', 'lte', 'neq'],
    ['lte', 'eq', 'gte'],
    ['gt', 'gte', 'neq'],
  ].map((ops) => ops.includes(op));
  return (row) => {
    const given = type === 'time' ? parseTimeValue(read(row)) : read(row);
    if (typeof given !== 'number' || !Number.isFinite(given)) return null;
    return (given < bound ? below : given > bound ? above : equal)!;
  };
}

export function textMatcher(op: AnalystFilter['op'], value: AnalystFilter['value']): (given: unknown) => boolean {
  const text = String(value).toLowerCase();
  return (given) => {
    const lower = String(given).toLowerCase();
    return op === 'contains' ? lower.includes(text) : lower === text;
  };
}

function sortValue(value: unknown, type: AgentFieldType): SortValue {
  if (value == null || value === '') return null;
  if (type === 'text' || type === 'flag') return String(value);
  const number = type === 'time' ? parseTimeValue(value) : Number(value);
  return Number.isFinite(number) ? number : null;
}

function toTenths(value: number): number {
  return Math.round(value * 10) / 10;
}
