import * as v from 'valibot';
import { busyPause, usualPause } from '../upstream/refusals.ts';
import { DAY_MS, MINUTE_MS, SECOND_MS, STALE_MS } from '../upstream/upstream.ts';
import type { Feed, FeedServices } from './feed.ts';

const WINDOW_MS = 30 * DAY_MS;
const PAGE_SIZE = 100;
/** A month has some thirty launches, and every page costs one of 15 calls an hour. */
const MAX_PAGES = 3;

/** The orbital launches of the last 30 days from Launch Library 2: each once, and each with a pad position. */
export const launches: Feed = (services) => [
  {
    method: 'GET',
    path: '/api/launches',
    timeLimitMs: MINUTE_MS,
    async handle() {
      const byId = new Map<string, Launch>();
      for (let page = 0; page < MAX_PAGES; page++) {
        const { value } = await readPage(services, page);
        for (const launch of value.launches) if (!byId.has(launch.id)) byId.set(launch.id, launch);
        if (!value.hasNext) break;
      }
      const results = [...byId.values()].filter(({ net }) => {
        const ageMs = services.now() - Date.parse(net);
        return ageMs >= 0 && ageMs <= WINDOW_MS;
      });
      return Response.json({ results });
    },
  },
];

function readPage({ settings, upstream, now }: FeedServices, page: number) {
  const token = settings.keys.LL2_API_TOKEN;
  const query = new URLSearchParams({
    mode: 'detailed',
    limit: String(PAGE_SIZE),
    offset: String(page * PAGE_SIZE),
    ordering: '-net',
    net__gte: new Date(now() - WINDOW_MS).toISOString(),
    net__lte: new Date(now()).toISOString(),
    include_suborbital: 'false',
  });
  return upstream.get({
    url: `${settings.addresses.launchLibrary}/launches/?${query}`,
    // The address changes with the time.
    key: `launches ${settings.addresses.launchLibrary} ${page}`,
    headers: token ? { authorization: `Token ${token}` } : {},
    pauseAfter: token ? busyPause : usualPause,
    freshMs: 30 * MINUTE_MS,
    staleMs: STALE_MS.steady,
    failureMs: 4.5 * MINUTE_MS,
    timeLimitMs: 40 * SECOND_MS,
    disk: true,
    read(answer) {
      const { next, results } = v.parse(Page, answer.json());
      return { hasNext: Boolean(next), launches: results };
    },
  });
}

// One launch is tens of KB. These shapes keep what the page reads; a field of another type is dropped.
const maybe = <Schema extends v.GenericSchema>(schema: Schema) => v.fallback(v.optional(schema), undefined);
const listOf = <Schema extends v.GenericSchema>(schema: Schema) =>
  v.pipe(
    v.array(maybe(schema)),
    v.transform((items) => items.filter((item) => item !== undefined)),
  );
const text = maybe(v.string());
const flag = maybe(v.boolean());
const Numeric = v.pipe(v.union([v.number(), v.pipe(v.string(), v.decimal())]), v.transform(Number));
const number = maybe(Numeric);
const named = maybe(v.object({ name: text }));
const degrees = (limit: number) => v.pipe(Numeric, v.minValue(-limit), v.maxValue(limit));

const landing = maybe(
  v.object({
    attempt: flag,
    success: flag,
    type: named,
    description: text,
    downrange_distance: number,
    landing_location: maybe(v.object({ name: text, latitude: maybe(degrees(90)), longitude: maybe(degrees(180)) })),
  }),
);
const vehicle = maybe(v.object({ serial_number: text, status: named }));
const Stage = v.object({
  id: number,
  type: maybe(v.union([v.string(), v.object({ name: text })])),
  reused: flag,
  launcher_flight_number: number,
  landing,
  launcher: vehicle,
  spacecraft: vehicle,
});
const Payload = v.object({
  id: number,
  amount: number,
  destination: text,
  landing,
  payload: maybe(v.object({ name: text, type: named, manufacturer: named, operator: named, mass: number })),
});
const Launch = v.object({
  id: v.string(),
  slug: text,
  name: text,
  net: v.string(),
  window_start: text,
  status: named,
  launch_service_provider: named,
  mission: maybe(v.object({ name: text, description: text, orbit: named })),
  pad: v.object({ name: text, latitude: degrees(90), longitude: degrees(180), location: named }),
  rocket: maybe(
    v.object({
      configuration: maybe(v.object({ name: text, full_name: text })),
      launcher_stage: maybe(listOf(Stage)),
      spacecraft_stage: maybe(listOf(Stage)),
      payloads: maybe(listOf(Payload)),
    }),
  ),
  timeline: maybe(listOf(v.object({ type: maybe(v.object({ abbrev: text, name: text })), relative_time: text }))),
});
type Launch = v.InferOutput<typeof Launch>;

const Page = v.object({ next: text, results: listOf(Launch) });
