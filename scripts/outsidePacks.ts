/*
 * Downloads two Natural Earth files, one after the other, and boils them down to small packs of
 * named outer rings. Each is read under a time and a size limit, checked against a schema,
 * filtered and simplified, and written only when enough features are left. A failure throws and
 * ends the run, so an earlier pack may already be new while the later one stays old.
 */
import { join } from 'node:path';
import * as v from 'valibot';
import type { PlainRingPack } from '../contract/boundaryPacks.ts';
import type { LonLat } from '../contract/geo.ts';
import { ringAreaKm2 } from '../contract/rings.ts';
import { writeFileAtomically } from '../server/files/writeFileAtomically.ts';

const SOURCE = 'https://raw.githubusercontent.com/nvkelso/natural-earth-vector/master/geojson';

/**
 * `leastFeatures` is compared with what is left after curation, not with the count in the source;
 * stricter curation may need a lower number here.
 */
const PACKS = [
  { name: 'marine', title: 'seas', file: 'ne_10m_geography_marine_polys.geojson', leastFeatures: 200 },
  { name: 'regions', title: 'physical regions', file: 'ne_10m_geography_regions_polys.geojson', leastFeatures: 700 },
];

const TIME_LIMIT_MS = 3 * 60_000;
const MAX_BYTES = 200 * 1024 ** 2;

export interface OutsidePacksOptions {
  fetchImpl?: typeof fetch;
  /** `ZLM_NATURAL_EARTH_URL`: another copy of the folder that holds the source files. */
  source?: string;
  report?: (line: string) => void;
}

/** Fetches and writes each pack. A source that doesn't hold what it should leaves the old pack as it is. */
export async function makeOutsidePacks(
  folder: string,
  {
    fetchImpl = fetch,
    source = process.env.ZLM_NATURAL_EARTH_URL || SOURCE,
    report = console.log,
  }: OutsidePacksOptions = {},
): Promise<void> {
  for (const { name, title, file, leastFeatures } of PACKS) {
    const url = `${source}/${file}`;
    const pack = plainRingPack(await fetchJson(url, fetchImpl), url);
    const count = pack.features.length;
    if (count < leastFeatures) throw new Error(`${url} holds only ${count} ${title}; nothing was written.`);
    await writeFileAtomically(join(folder, `${name}.json`), JSON.stringify(pack));
    report(`${name}.json: ${count} ${title}`);
  }
}

async function fetchJson(url: string, fetchImpl: typeof fetch): Promise<unknown> {
  try {
    // The signal also covers reading the body, so the three minutes are for the whole download.
    const response = await fetchImpl(url, { signal: AbortSignal.timeout(TIME_LIMIT_MS) });
    if (!response.ok) throw new Error(`the answer was ${response.status}`);
    const chunks: Uint8Array[] = [];
    let length = 0;
    // Counted as the chunks arrive, so that an oversized answer is given up before it is held in
    // full.
    for await (const chunk of response.body ?? []) {
      length += chunk.byteLength;
      if (length > MAX_BYTES) throw new Error('it is too large');
      chunks.push(chunk);
    }
    return JSON.parse(Buffer.concat(chunks).toString('utf8'));
  } catch (cause) {
    // Gives a bad status, a timeout, an excess of bytes and broken JSON the same form, with the
    // address in front.
    throw new Error(`${url} can't be read: ${(cause as Error).message}`, { cause });
  }
}

/**
 * Drops whatever follows longitude and latitude: `[10, 50, 7]` becomes `[10, 50]`.
 */
const Position = v.pipe(
  v.array(v.number()),
  v.minLength(2),
  v.transform(([lon, lat]): LonLat => [lon!, lat!]),
);
const Polygon = v.array(v.array(Position));
/**
 * A geometry of another type fails the whole pack; a null one passes and its feature is left out
 * later.
 */
const Collection = v.object({
  features: v.array(
    v.object({
      // Their letter case has changed over the years.
      properties: v.pipe(
        v.record(v.string(), v.unknown()),
        v.transform((tags) =>
          Object.fromEntries(Object.entries(tags).map(([key, value]) => [key.toLowerCase(), value])),
        ),
      ),
      geometry: v.nullable(
        v.variant('type', [
          v.object({ type: v.literal('Polygon'), coordinates: Polygon }),
          v.object({ type: v.literal('MultiPolygon'), coordinates: v.array(Polygon) }),
        ]),
      ),
    }),
  ),
});

/**
 * Steers the steps below and is also written into the pack's `meta`. The tolerance of 0.01° is
 * about 1.1 km from north to south.
 */
const CURATION = { toleranceDeg: 0.01, coordDecimals: 3, minPartKm2: 20, outerRingsOnly: true };

export function plainRingPack(collection: unknown, url: string): PlainRingPack {
  const features = v.parse(Collection, collection).features.flatMap(({ properties, geometry }) => {
    const name = readName(properties.name);
    const namealt = readName(properties.namealt);
    const featurecla = String(properties.featurecla ?? '');
    // Wraps a single polygon so that both types become a list of polygons.
    const parts = geometry?.type === 'Polygon' ? [geometry.coordinates] : (geometry?.coordinates ?? []);
    // Taking just the first ring of each polygon is what drops the holes. The area is measured
    // before simplifying, which may leave too few corners for a ring.
    const polygons = parts
      .flatMap(([outline]) => (outline && ringAreaKm2(outline) >= CURATION.minPartKm2 ? [simplified(outline)] : []))
      .filter((ring) => ring.length >= 3);
    return name && polygons.length > 0 ? [{ name, ...(namealt && { namealt }), featurecla, polygons }] : [];
  });
  const meta = {
    source: 'Natural Earth 10m',
    url,
    license: 'public domain',
    fetched: new Date().toISOString(),
    curation: CURATION,
    featureCount: features.length,
  };
  return { meta, features };
}

/** Many names are written in capitals throughout. */
function readName(value: unknown): string {
  const name = typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : '';
  // A name with any lower-case letter is kept as it is. `GULF OF ALASKA` goes on to become `Gulf
  // Of Alaska`, then `Gulf of Alaska`.
  if (name !== name.toUpperCase()) return name;
  return name
    .toLowerCase()
    .replace(/(^|[\s\-(/.])(\p{L})/gu, (_, before, letter) => before + letter.toUpperCase())
    .replace(/ (?:Of|The|And|De|Da|Do|Du|Des|Del) /g, (word) => word.toLowerCase());
}

/** Douglas and Peucker's, for a closed ring; the result doesn't repeat its first corner. */
function simplified(ring: readonly LonLat[]): LonLat[] {
  const last = ring.length - 1;
  const kept = new Set([0, last]);
  // The ring's two ends are the same place, so they span no line. The corner farthest from them
  // gives a second anchor and splits the ring into two open lines.
  const middle = farthest(ring, 0, last).index;
  const open: [from: number, to: number][] = [
    [0, middle],
    [middle, last],
  ];
  while (open.length > 0) {
    const [from, to] = open.pop()!;
    kept.add(from);
    const { index, distance } = farthest(ring, from, to);
    // Either half is looked at again, and its `from` is kept when its turn comes; a stretch within
    // the tolerance loses its inner corners.
    if (distance > CURATION.toleranceDeg) open.push([from, index], [index, to]);
  }
  const scale = 10 ** CURATION.coordDecimals;
  // The set holds the corners in the order they were found, so they are put back into ring order.
  const corners = [...kept].sort((a, b) => a - b).map((i) => ring[i]!);
  return corners.slice(0, -1).map(([lon, lat]) => [Math.round(lon * scale) / scale, Math.round(lat * scale) / scale]);
}

/** The corner between two others that lies farthest from the line between them. */
function farthest(ring: readonly LonLat[], from: number, to: number): { index: number; distance: number } {
  const [ax, ay] = ring[from]!;
  const [dx, dy] = [ring[to]![0] - ax, ring[to]![1] - ay];
  const length2 = dx * dx + dy * dy;
  let index = from;
  let distance = 0;
  for (let i = from + 1; i < to; i++) {
    const [px, py] = [ring[i]![0] - ax, ring[i]![1] - ay];
    // Held between 0 and 1 to measure to the stretch itself, not to its endless line. From (0, 0)
    // to (4, 0), the point (5, 1) gives 1.25, cut to 1, and is 1.41 away. A stretch without length
    // measures from its start.
    const t = length2 ? Math.max(0, Math.min(1, (px * dx + py * dy) / length2)) : 0;
    const away = Math.hypot(px - t * dx, py - t * dy);
    if (away > distance) [index, distance] = [i, away];
  }
  return { index, distance };
}
