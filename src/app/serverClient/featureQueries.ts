import { type LatLon, METRES_PER_DEGREE, radians } from '../../../contract/geo.ts';
import { joinSignals, raceWithAbort } from '../../lib/abort.ts';
import { type AreaFeature, toAreaFeatures } from './areaFeatures.ts';
import {
  type FeatureSourceOutcome,
  type FeatureSourceUnavailable,
  featureSourceUnavailable,
  isFeatureSourceUnavailable,
  type OsmElement,
} from './featureOutcome.ts';
import type { CallOptions, RequestServices } from './requestServices.ts';

export const FEATURE_QUERY_METHODS = [
  'getAdministrativeAreas',
  'getAreaGeometry',
  'getNeighborhoodAreas',
  'getStreetAreas',
  'getStreetLines',
  'getFootprints',
  'getEnclosingAreas',
  'getMonuments',
  'getFocusFootprints',
] as const;

type FeatureQueryMethod = (typeof FEATURE_QUERY_METHODS)[number];

type PointQuery = (point: LatLon, options?: CallOptions) => Promise<FeatureSourceOutcome<AreaFeature>>;
type AreaQuery = (areaId: number, options?: CallOptions) => Promise<FeatureSourceOutcome<AreaFeature>>;

/** What OpenStreetMap knows around a point. Wrong arguments throw at once; after that every outcome resolves. */
export type FeatureQueries = {
  readonly [Method in FeatureQueryMethod]: Method extends 'getAreaGeometry' ? AreaQuery : PointQuery;
};

export interface FeatureQueriesOptions {
  boundarySource: RequestServices['boundaries'];
  signal?: AbortSignal | null;
}

export function createFeatureQueries({ boundarySource, signal: lifetime }: FeatureQueriesOptions): FeatureQueries {
  if (typeof boundarySource?.query !== 'function') throw new TypeError('A boundary query transport is required');
  let unavailable: FeatureSourceUnavailable | null = null;

  async function run(
    { text, deadlineMs, select, focus }: Query,
    { signal: call }: CallOptions = {},
  ): Promise<FeatureSourceOutcome<AreaFeature>> {
    if (unavailable) return unavailable;
    const deadline = new AbortController();
    const timer = setTimeout(() => deadline.abort(), deadlineMs);
    try {
      const signal = joinSignals(deadline.signal, lifetime, call);
      const answer = await raceWithAbort(boundarySource.query(text, { signal }), signal);
      if (isFeatureSourceUnavailable(answer)) return refuseFromNowOn(answer);
      return isElementList(answer) ? toAreaFeatures(select ? answer.filter(select) : answer, { focus }) : answer;
    } catch (error) {
      return isFeatureSourceUnavailable(error) ? refuseFromNowOn(error) : null;
    } finally {
      clearTimeout(timer);
    }
  }

  function refuseFromNowOn(reason: unknown): FeatureSourceUnavailable {
    unavailable = featureSourceUnavailable((reason as { code?: string }).code);
    return unavailable;
  }

  const around =
    (describe: (point: LatLon) => Query): PointQuery =>
    (point, options) => {
      if (!(Math.abs(point?.lat) <= 90 && Math.abs(point?.lon) <= 180)) {
        throw new TypeError('Valid feature coordinates are required');
      }
      return run(describe(point), options);
    };

  return Object.freeze({
    getAdministrativeAreas: around(administrativeAreas),
    getAreaGeometry(areaId: number, options?: CallOptions) {
      if (!Number.isSafeInteger(areaId) || areaId <= 0) throw new TypeError('Invalid feature geometry reference');
      return run(areaGeometry(areaId), options);
    },
    getNeighborhoodAreas: around(neighborhoodAreas),
    getStreetAreas: around(streetAreas),
    getStreetLines: around(streetLines),
    getFootprints: around(footprints),
    getEnclosingAreas: around(enclosingAreas),
    getMonuments: around(monuments),
    getFocusFootprints: around(focusFootprints),
  });
}

function isElementList(outcome: FeatureSourceOutcome): outcome is readonly OsmElement[] {
  return Array.isArray(outcome);
}

interface Query {
  /** Overpass QL; its time limit is the interpreter's own. */
  readonly text: string;
  /** When the caller stops waiting. */
  readonly deadlineMs: number;
  readonly select?: (element: OsmElement) => boolean;
  readonly focus?: boolean;
}

function administrativeAreas({ lat, lon }: LatLon): Query {
  const area = 'area.a["boundary"="administrative"]["admin_level"]';
  return {
    text: `[out:json][timeout:25];is_in(${decimal(lat)},${decimal(lon)})->.a;${area};out tags;`,
    deadlineMs: 14_000,
  };
}

function areaGeometry(areaId: number): Query {
  return {
    text: `[out:json][timeout:25];area(${areaId})->.x;rel(pivot.x);out geom;`,
    deadlineMs: 28_000,
    select: ({ type }) => type === 'relation',
  };
}

function neighborhoodAreas(point: LatLon): Query {
  const near = within(point, 1500);
  const text = union(
    20,
    [
      near('way', '["place"~"neighbourhood|suburb|quarter|borough"]["name"]'),
      near('relation', '["place"~"neighbourhood|suburb|quarter|borough"]["name"]'),
      near('relation', '["boundary"="place"]["name"]'),
    ],
    `geom${box(point, 6000)}`,
  );
  return { text, deadlineMs: 14_000 };
}

function streetAreas(point: LatLon): Query {
  const near = within(point, 450);
  const text = union(
    20,
    [
      near('way', '["place"~"quarter|neighbourhood|suburb|city_block"]'),
      near('relation', '["place"~"quarter|neighbourhood|suburb"]'),
      near('way', '["landuse"~"commercial|retail"]["name"]'),
      near('relation', '["landuse"~"commercial|retail"]["name"]["type"="multipolygon"]'),
    ],
    `geom${box(point, 3000)}`,
  );
  return { text, deadlineMs: 14_000 };
}

function streetLines(point: LatLon): Query {
  const lines = within(point, 320)('way', '["highway"]["name"]');
  return { text: `[out:json][timeout:20];${lines}out geom;`, deadlineMs: 14_000 };
}

function footprints(point: LatLon): Query {
  const near = within(point, 320);
  const around = within(point, 1800);
  const text = union(
    25,
    [
      near('way', '["building"]'),
      near('relation', '["building"]'),
      around('way', '["landuse"]'),
      around('relation', '["landuse"]'),
      around('way', '["leisure"]'),
      around('relation', '["leisure"]'),
      around('way', '["aeroway"="aerodrome"]'),
      around('relation', '["aeroway"="aerodrome"]'),
      around('way', '["natural"="water"]["name"]'),
      around('relation', '["natural"="water"]["name"]["type"="multipolygon"]'),
      within(point, 1200)('way', '["shop"="mall"]'),
      within(point, 1200)('relation', '["shop"="mall"]'),
      within(point, 800)('way', '["amenity"]'),
      within(point, 800)('way', '["tourism"]'),
    ],
    'geom',
  );
  return { text, deadlineMs: 12_000 };
}

function enclosingAreas(point: LatLon): Query {
  const near = within(point, 600);
  const kinds = ['"leisure"', '"landuse"', '"boundary"', '"amenity"', '"natural"="water"'];
  const statements = kinds.flatMap((kind) => [
    near('way', `[${kind}]["name"]`),
    near('relation', `[${kind}]["name"]${kind === '"boundary"' ? '' : '["type"="multipolygon"]'}`),
  ]);
  return { text: union(25, statements, 'geom'), deadlineMs: 12_000 };
}

function monuments(point: LatLon): Query {
  const near = within(point, 2500);
  const text = union(
    20,
    [
      near('nwr', '["historic"~"memorial|monument|statue|tomb"]'),
      near('nwr', '["tourism"="artwork"]["name"]'),
      near('nwr', '["memorial"]["name"]'),
    ],
    'center tags',
  );
  return { text, deadlineMs: 6_000 };
}

function focusFootprints(point: LatLon): Query {
  const near = within(point, 180);
  const filters = ['["building"]', '["man_made"]', '["tourism"="attraction"]'];
  const statements = filters.flatMap((filter) => [near('way', filter), near('relation', filter)]);
  return { text: union(10, statements, `center geom${box(point, 1500)}`), deadlineMs: 6_000, focus: true };
}

function union(timeoutS: number, statements: readonly string[], output: string): string {
  return `[out:json][timeout:${timeoutS}];(${statements.join('')});out ${output};`;
}

function within({ lat, lon }: LatLon, radiusM: number) {
  return (element: 'way' | 'relation' | 'nwr', filter: string) =>
    `${element}(around:${radiusM},${decimal(lat)},${decimal(lon)})${filter};`;
}

/** Cuts the answer's geometry off at a box around the point. */
function box({ lat, lon }: LatLon, reachM: number): string {
  const north = reachM / METRES_PER_DEGREE;
  const east = north / Math.max(0.01, Math.cos(radians(lat)));
  const sides = [
    Math.max(-90, lat - north),
    Math.max(-180, lon - east),
    Math.min(90, lat + north),
    Math.min(180, lon + east),
  ];
  return `(${sides.map((side) => Number(side.toFixed(5))).join(',')})`;
}

/** The interpreter can't read an exponent, which JavaScript writes for the smallest numbers. */
function decimal(degrees: number): string {
  return String(Math.abs(degrees) < 1e-6 ? 0 : degrees);
}
