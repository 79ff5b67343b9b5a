/** Asks NASA's Common Metadata Repository (CMR) which scenes touch a box. */

import * as v from 'valibot';
import type { Box, LonLat } from '../../../../../contract/geo.ts';
import { messageOf } from '../../../../../contract/messageOf.ts';
import { outsideAddress } from '../../../../app/clientEnvironment.ts';
import { fetchJson, goodRows } from '../../../../app/sources/fetchJson.ts';
import { LiveSourceError } from '../../../../app/sources/liveSource.ts';
import { validateImageryBox } from './imageryBox.ts';
import {
  DAY_MS,
  groupGranulesByDay,
  type ImageryDayCandidate,
  type ImageryGranule,
  mergeDayCandidates,
  toIsoDay,
  viirsDayCandidates,
} from './imageryDays.ts';
import { IMAGERY_PRODUCTS, type ImageryProductKey } from './imageryProducts.ts';

const IMAGERY_SEARCH_DAYS = 30;
const CMR_PAGE_SIZE = 200;
const CMR_MAX_RECORDS = 2000;
/** A page can weigh 6 MB. */
const PAGE_TIMEOUT_MS = 60_000;

export interface ImagerySearch {
  box: Box;
  days?: number;
  now?: number | string | Date;
  fetchImpl?: typeof fetch;
  signal?: AbortSignal | null;
}

export interface ImagerySearchResult {
  /** Newest first. */
  readonly candidates: readonly ImageryDayCandidate[];
  /** CMR knows more scenes than were fetched. */
  readonly truncated: boolean;
  readonly errors: readonly { readonly product: ImageryProductKey; readonly message: string }[];
}

/** The days with imagery of a box. A product whose search fails is named in `errors`, and the others still come. */
export async function searchHls({
  days = IMAGERY_SEARCH_DAYS,
  now = Date.now(),
  ...search
}: ImagerySearch): Promise<ImagerySearchResult> {
  const verdict = validateImageryBox(search.box);
  if (!verdict.ok) throw new TypeError(verdict.message);
  const { box } = verdict;
  const nowMs = new Date(now).getTime();
  if (Number.isNaN(nowMs)) throw new TypeError('A valid clock is required');
  const startIso = `${toIsoDay(nowMs - (days - 1) * DAY_MS)}T00:00:00Z`;
  const endIso = new Date(nowMs).toISOString();

  const outcomes = await Promise.all(
    (['S30', 'L30'] as const).map((product) =>
      fetchCmrGranules(cmrGranuleSearchUrl({ product, box, startIso, endIso }), product, search).then(
        (found) => ({ ...found, errors: [] }),
        (error: unknown) => ({ granules: [], truncated: false, errors: [{ product, message: messageOf(error) }] }),
      ),
    ),
  );
  const granules = outcomes.flatMap((outcome) => outcome.granules);
  return {
    candidates: mergeDayCandidates([groupGranulesByDay(granules, box), viirsDayCandidates(nowMs, days)]),
    truncated: outcomes.some(({ truncated }) => truncated),
    errors: outcomes.flatMap(({ errors }) => errors),
  };
}

function cmrGranuleSearchUrl(query: { product: 'S30' | 'L30'; box: Box; startIso: string; endIso: string }) {
  const { west, south, east, north } = query.box;
  return `${outsideAddress('cmrSearch')}/granules.umm_json?${new URLSearchParams({
    collection_concept_id: IMAGERY_PRODUCTS[query.product].cmrCollection!,
    bounding_box: `${west},${south},${east},${north}`,
    temporal: `${query.startIso},${query.endIso}`,
    sort_key: '-start_date',
    page_size: String(CMR_PAGE_SIZE),
  })}`;
}

async function fetchCmrGranules(url: string, product: ImageryProductKey, { fetchImpl, signal }: ImagerySearch) {
  const granules: ImageryGranule[] = [];
  let hits = 0;
  let after: string | null = null;
  do {
    const { data, headers }: { data: v.InferOutput<typeof Page>; headers: Headers } = await fetchJson(url, {
      label: 'CMR',
      schema: Page,
      headers: after ? { 'CMR-Search-After': after } : {},
      timeoutMs: PAGE_TIMEOUT_MS,
      httpError: ({ status }) => new LiveSourceError('unavailable', `HTTP ${status} from CMR`, { source: 'CMR' }),
      fetchImpl,
      signal,
    });
    granules.push(...data.items.map((item) => toGranule(item, product)));
    hits = Math.max(hits, data.hits ?? data.items.length);
    // The paging header comes with the last page too.
    after = data.items.length < CMR_PAGE_SIZE ? null : headers.get('CMR-Search-After');
  } while (after && granules.length < Math.min(hits, CMR_MAX_RECORDS));
  return { granules, truncated: hits > granules.length };
}

const maybe = <Schema extends v.GenericSchema>(schema: Schema) => v.fallback(v.nullable(schema), null);
const Time = v.pipe(
  v.string(),
  v.check((text) => !Number.isNaN(Date.parse(text))),
);
const Figure = v.pipe(v.union([v.number(), v.pipe(v.string(), v.nonEmpty())]), v.transform(Number), v.finite());

const Geometry = v.object({
  GPolygons: maybe(
    v.array(v.object({ Boundary: v.object({ Points: goodRows(v.object({ Longitude: Figure, Latitude: Figure })) }) })),
  ),
  BoundingRectangles: maybe(
    v.array(
      v.object({
        WestBoundingCoordinate: Figure,
        SouthBoundingCoordinate: Figure,
        EastBoundingCoordinate: Figure,
        NorthBoundingCoordinate: Figure,
      }),
    ),
  ),
});

const Item = v.object({
  meta: maybe(v.object({ 'concept-id': maybe(v.string()), 'native-id': maybe(v.string()) })),
  umm: v.object({
    GranuleUR: maybe(v.string()),
    TemporalExtent: v.object({ RangeDateTime: v.object({ BeginningDateTime: Time, EndingDateTime: maybe(Time) }) }),
    AdditionalAttributes: maybe(
      goodRows(v.object({ Name: v.literal('CLOUD_COVERAGE'), Values: v.looseTuple([Figure]) })),
    ),
    SpatialExtent: maybe(v.object({ HorizontalSpatialDomain: v.object({ Geometry }) })),
  }),
});

const Page = v.object({ hits: maybe(Figure), items: v.fallback(goodRows(Item), () => []) });

function toGranule({ meta, umm }: v.InferOutput<typeof Item>, product: ImageryProductKey): ImageryGranule {
  const { BeginningDateTime, EndingDateTime } = umm.TemporalExtent.RangeDateTime;
  return {
    id: meta?.['concept-id'] ?? umm.GranuleUR ?? meta?.['native-id'] ?? '',
    product,
    timeStart: BeginningDateTime,
    timeEnd: EndingDateTime ?? BeginningDateTime,
    cloud: umm.AdditionalAttributes?.[0]?.Values[0] ?? null,
    footprint: granuleFootprint(umm.SpatialExtent?.HorizontalSpatialDomain.Geometry),
  };
}

function granuleFootprint(geometry: v.InferOutput<typeof Geometry> | undefined): LonLat[] | null {
  const points = geometry?.GPolygons?.[0]?.Boundary.Points ?? [];
  if (points.length >= 3) return points.map(({ Longitude, Latitude }) => [Longitude, Latitude]);
  const sides = geometry?.BoundingRectangles?.[0];
  if (!sides) return null;
  return [
    [sides.WestBoundingCoordinate, sides.SouthBoundingCoordinate],
    [sides.EastBoundingCoordinate, sides.SouthBoundingCoordinate],
    [sides.EastBoundingCoordinate, sides.NorthBoundingCoordinate],
    [sides.WestBoundingCoordinate, sides.NorthBoundingCoordinate],
  ];
}
