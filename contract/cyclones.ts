/*
 * Takes a decoded snapshot of unknown shape and rebuilds it field by field, so that only checked
 * fields reach the result. `parseCycloneSnapshot` checks the frame and gives each storm to
 * `parseStorm`, along with one budget that all storms of the snapshot draw on. Small helpers test
 * single values, and they all fail through `check`, whose error ends the whole parse without a
 * partial result.
 */
import type { LonLat } from './geo.ts';
import { PAGE_ADDRESSES } from './pageAddresses.ts';
import { isCanonicalTime } from './weather.ts';

/** `GET /api/cyclones`. One bad field voids all of it, so the server checks it with the same code as the page. */
export interface CycloneSnapshot {
  readonly schemaVersion: 1;
  readonly source: string;
  readonly attribution: string;
  readonly coverage: string;
  readonly fetchedAt: number | null;
  readonly stale: boolean;
  /**
   * If true, `storms` must be empty.
   */
  readonly unavailable: boolean;
  readonly reason: string | null;
  readonly storms: readonly StormRecord[];
}

export interface StormRecord {
  /** Such as al092026. */
  readonly id: string;
  readonly name: string;
  readonly classification: string;
  /**
   * AL, EP or CP: the first two letters of the id as capitals.
   */
  readonly basin: string;
  readonly position: StormPosition;
  readonly positionAt: string;
  readonly advisoryNumber: string;
  readonly issuedAt: string;
  readonly windKt: number | null;
  readonly pressureHpa: number | null;
  readonly movement: { readonly directionDegrees: number | null; readonly speedKt: number | null };
  readonly advisoryUrl: string | null;
  readonly outlookUrl: string | null;
  /** Only "current" comes with a track, a cone and forecast points. "pending" ones are on their way. */
  readonly geometryStatus: 'current' | 'pending' | 'unavailable';
  /**
   * For "current" geometry, the advisory it was drawn for, which may be the full one before a
   * lettered one.
   */
  readonly geometryAdvisoryNumber: string | null;
  readonly forecastPoints: readonly ForecastPoint[];
  readonly track: StormTrack | null;
  readonly cone: StormCone | null;
}

export interface StormPosition {
  readonly longitude: number;
  readonly latitude: number;
}

interface ForecastPoint {
  readonly position: StormPosition;
  /** Lead time. */
  readonly tauHours: number;
  readonly windKt: number | null;
  readonly gustKt: number | null;
}

type StormTrack =
  | { readonly type: 'LineString'; readonly coordinates: LonLat[] }
  | { readonly type: 'MultiLineString'; readonly coordinates: LonLat[][] };

type StormCone =
  | { readonly type: 'Polygon'; readonly coordinates: LonLat[][] }
  | { readonly type: 'MultiPolygon'; readonly coordinates: LonLat[][][] };

/** What the storms of one snapshot have used of its limits so far. */
export interface CycloneBudget {
  /**
   * Counts the corners of tracks and cones and also the forecast points.
   */
  positions: number;
  forecastPoints: number;
}

/**
 * 4,194,304 bytes. The parser gets a decoded value and doesn't measure it.
 */
export const CYCLONE_SNAPSHOT_MAX_BYTES = 4 * 1024 ** 2;
export const MAX_STORMS = 32;
export const CYCLONE_COVERAGE = 'Atlantic and eastern/central North Pacific; not worldwide cyclone coverage.';
/**
 * For all storms of a snapshot together, not for each: 32 storms could have about 15 apiece.
 */
const MAX_FORECAST_POINTS = 500;
const MAX_POSITIONS = 25_000;

/** Links may lead only to `site`, the hurricane centre's origin. */
export function parseCycloneSnapshot(value: unknown, site: string = PAGE_ADDRESSES.hurricaneSite.url): CycloneSnapshot {
  const { schemaVersion, stale, unavailable, ...given } = fieldsOf(value);
  check(schemaVersion === 1 && typeof stale === 'boolean' && typeof unavailable === 'boolean');
  const budget = { positions: 0, forecastPoints: 0 };
  const storms = listOf(given.storms, 0, unavailable ? 0 : MAX_STORMS).map((storm) => parseStorm(storm, budget, site));
  // Two storms with one id void the snapshot.
  check(new Set(storms.map(({ id }) => id)).size === storms.length);
  return {
    schemaVersion,
    source: cycloneText(given.source),
    attribution: cycloneText(given.attribution, 240),
    coverage: cycloneText(given.coverage, 240),
    fetchedAt: cycloneNumber(given.fetchedAt, 0, Number.MAX_SAFE_INTEGER),
    stale,
    unavailable,
    reason: given.reason === null ? null : cycloneText(given.reason, 240),
    storms,
  };
}

/**
 * Raises `budget` in place, so the caller must pass the same object for all storms of a snapshot
 * and a new one for the next.
 */
export function parseStorm(value: unknown, budget: CycloneBudget, site?: string): StormRecord {
  const { id, geometryStatus, ...given } = fieldsOf(value);
  check(typeof id === 'string' && /^(al|ep|cp)\d{6}$/.test(id));
  check(geometryStatus === 'current' || geometryStatus === 'pending' || geometryStatus === 'unavailable');
  const movement = fieldsOf(given.movement);
  const storm: StormRecord = {
    id,
    name: cycloneText(given.name, 80),
    classification: cycloneText(given.classification, 16),
    basin: id.slice(0, 2).toUpperCase(),
    position: cyclonePosition(given.position),
    positionAt: cycloneIsoTime(given.positionAt),
    advisoryNumber: cycloneAdvisoryNumber(given.advisoryNumber),
    issuedAt: cycloneIsoTime(given.issuedAt),
    windKt: cycloneNumber(given.windKt, 0, 300),
    pressureHpa: cycloneNumber(given.pressureHpa, 800, 1100),
    movement: {
      directionDegrees: cycloneNumber(movement.directionDegrees, 0, 360),
      speedKt: cycloneNumber(movement.speedKt, 0, 200),
    },
    advisoryUrl: cycloneAdvisoryUrl(given.advisoryUrl, false, site),
    outlookUrl: cycloneAdvisoryUrl(given.outlookUrl, true, site),
    geometryStatus,
    geometryAdvisoryNumber:
      given.geometryAdvisoryNumber === null ? null : cycloneAdvisoryNumber(given.geometryAdvisoryNumber),
    forecastPoints: parseForecastPoints(given.forecastPoints, budget),
    track: validateStormGeometry(given.track, 'track', budget),
    cone: validateStormGeometry(given.cone, 'cone', budget),
  };
  // The first forecast point stands for the list: it is undefined exactly when the list is empty.
  const parts = [storm.track, storm.cone, storm.forecastPoints[0]];
  check(given.basin === storm.basin);
  // All or nothing: "current" needs track, cone and at least one point, while the other states may
  // have none of them.
  check(geometryStatus === 'current' ? hasCurrentGeometry(storm) && parts.every(Boolean) : !parts.some(Boolean));
  return storm;
}

export function hasCurrentGeometry({
  geometryStatus,
  geometryAdvisoryNumber,
  advisoryNumber,
}: Pick<StormRecord, 'geometryStatus' | 'geometryAdvisoryNumber' | 'advisoryNumber'>): boolean {
  // With advisory 16A, geometry of 16A or 16 counts as current, and that of 15 doesn't. Null turns
  // into an empty text, which matches no checked advisory number.
  return geometryStatus === 'current' && forecastAdvisoriesOf(advisoryNumber).includes(geometryAdvisoryNumber ?? '');
}

/** The advisories whose forecast holds: between two full ones, 16A comes without a forecast, and that of 16 stands. */
export function forecastAdvisoriesOf(advisoryNumber: string): string[] {
  // "16A" gives 16A and 16. For "16" both entries are equal, and the set leaves one.
  return [...new Set([advisoryNumber, advisoryNumber.replace(/[A-Z]$/, '')])];
}

/**
 * The overloads tie `kind` to the result, so a track can't come back as a polygon.
 */
function validateStormGeometry(value: unknown, kind: 'track', budget: CycloneBudget): StormTrack | null;
function validateStormGeometry(value: unknown, kind: 'cone', budget: CycloneBudget): StormCone | null;
function validateStormGeometry(value: unknown, kind: 'track' | 'cone', budget: CycloneBudget) {
  if (value === null) return null;
  const position = (given: unknown): LonLat => {
    const [longitude, latitude] = listOf(given, 2, 2);
    // Counted before the numbers are looked at, so parsing stops at the first position over the
    // limit, even in the middle of a line.
    check(++budget.positions <= MAX_POSITIONS);
    return [requiredNumber(longitude, -180, 180), requiredNumber(latitude, -90, 90)];
  };
  const line = (given: unknown) => listOf(given, 2, 10_000).map(position);
  const ring = (given: unknown) => {
    const points = line(given);
    // A closed ring repeats its first corner at the end, so a triangle has four. The corners are
    // compared as text, such as "-80,25", because two arrays are never equal by `===`.
    check(points.length >= 4 && String(points[0]) === String(points.at(-1)));
    return points;
  };
  const polygon = (given: unknown) => listOf(given, 1, 128).map(ring);

  const { type, coordinates } = fieldsOf(value);
  // Picks the plain type and the parser of its coordinates; the `Multi` form is then a list of 1
  // to 128 such parts.
  const [single, part] = kind === 'track' ? ['LineString', line] : ['Polygon', polygon];
  if (type === single) return { type, coordinates: part(coordinates) };
  check(type === `Multi${single}`);
  return { type, coordinates: listOf(coordinates, 1, 128).map((given) => part(given)) };
}

function parseForecastPoints(value: unknown, budget: CycloneBudget): ForecastPoint[] {
  // Only what earlier storms left over: after 490 points, this list may hold ten.
  const points = listOf(value, 0, MAX_FORECAST_POINTS - budget.forecastPoints)
    .map(fieldsOf)
    .map((point) => ({
      position: cyclonePosition(point.position),
      tauHours: requiredNumber(point.tauHours, 0, 168),
      windKt: cycloneNumber(point.windKt, 0, 300),
      gustKt: cycloneNumber(point.gustKt, 0, 350),
    }));
  budget.forecastPoints += points.length;
  budget.positions += points.length;
  // Two points with the same lead time are refused.
  check(budget.positions <= MAX_POSITIONS && new Set(points.map(({ tauHours }) => tauHours)).size === points.length);
  return points;
}

function malformedCycloneSnapshot(): Error {
  return new Error('Malformed cyclone snapshot');
}

function cycloneText(value: unknown, max = 160): string {
  check(typeof value === 'string' && value.trim() !== '' && value.length <= max);
  // Refuses control characters, line breaks among them, and angle brackets. The text is otherwise
  // returned as it came, untrimmed.
  check([...value].every((letter) => letter >= ' ' && letter !== '<' && letter !== '>'));
  return value;
}

/**
 * Null means unknown and passes; a field that is absent is undefined and fails.
 */
function cycloneNumber(value: unknown, min: number, max: number): number | null {
  return value === null ? null : requiredNumber(value, min, max);
}

function cycloneIsoTime(value: unknown): string {
  check(isCanonicalTime(value));
  return value;
}

function cycloneAdvisoryNumber(value: unknown): string {
  // "0", "16" and "16A" pass; "016" and "16a" don't.
  check(typeof value === 'string' && /^(0|[1-9]\d{0,2})[A-Z]?$/.test(value));
  return value;
}

function cyclonePosition(value: unknown): StormPosition {
  const { longitude, latitude } = fieldsOf(value);
  return { longitude: requiredNumber(longitude, -180, 180), latitude: requiredNumber(latitude, -90, 90) };
}

/**
 * Compares the origin without regard to case and returns it in lower case. `site` must come
 * without a closing slash, since the path brings its own.
 */
export function cycloneAdvisoryUrl(
  value: unknown,
  outlook = false,
  site: string = PAGE_ADDRESSES.hurricaneSite.url,
): string | null {
  if (value === null) return null;
  const text = cycloneText(value, 256);
  const origin = site.toLowerCase();
  check(origin.startsWith('https://') && text.slice(0, origin.length).toLowerCase() === origin);
  // Whatever follows the origin must be the whole of a known path, which leaves no room for a user name or a fragment.
  const path = text.slice(origin.length);
  check((outlook ? /^\/gtwo\.php\?basin=(atlc|epac|cpac)&fdays=7$/ : /^\/text\/[A-Z0-9]+\.shtml$/).test(path));
  return origin + path;
}

function requiredNumber(value: unknown, min: number, max: number): number {
  // NaN fails both comparisons and is refused as well. The limits themselves are allowed.
  check(typeof value === 'number' && value >= min && value <= max);
  return value;
}

function fieldsOf(value: unknown): Record<string, unknown> {
  check(typeof value === 'object' && value !== null);
  return value as Record<string, unknown>;
}

function listOf(value: unknown, min: number, max: number): unknown[] {
  check(Array.isArray(value) && value.length >= min && value.length <= max);
  return value;
}

/**
 * `asserts` lets the compiler narrow the types after each call, which is why the helpers can
 * return an `unknown` value as a string or number without a cast.
 */
function check(holds: boolean): asserts holds {
  if (!holds) throw malformedCycloneSnapshot();
}
