import * as v from 'valibot';
import { CYCLONE_COVERAGE, type CycloneSnapshot } from '../../../contract/cyclones.ts';
import { PAGE_ADDRESSES } from '../../../contract/pageAddresses.ts';
import { MINUTE_MS, SECOND_MS, STALE_MS } from '../../upstream/upstream.ts';
import type { UpstreamError } from '../../upstream/upstreamError.ts';
import type { Feed, FeedServices } from '../feed.ts';
import { readFeatures } from './arcGis.ts';
import { readStorms, type StormLayers } from './stormReader.ts';

const StormList = v.object({ activeStorms: v.array(v.unknown()) });
const KEEPING = { timeLimitMs: 6 * SECOND_MS, freshMs: 5 * MINUTE_MS, staleMs: STALE_MS.weather };

const ABOUT = {
  schemaVersion: 1,
  source: 'NOAA NHC / CPHC',
  attribution: 'NOAA National Hurricane Center and Central Pacific Hurricane Center',
  coverage: CYCLONE_COVERAGE,
} as const;

/** The advisories of the hurricane centres, with the track and cone from their map service. */
export const cyclones: Feed = (services) => [
  {
    method: 'GET',
    path: '/api/cyclones',
    timeLimitMs: 14 * SECOND_MS,
    handle: async () => Response.json(await loadSnapshot(services)),
  },
];

async function loadSnapshot(services: FeedServices): Promise<CycloneSnapshot> {
  const { settings, upstream } = services;
  const list = await upstream
    .get({
      ...KEEPING,
      url: `${settings.addresses.hurricaneCentre}/CurrentStorms.json`,
      read: (answer) => v.parse(StormList, answer.json()).activeStorms,
    })
    .catch((error: UpstreamError) => error);
  if (list instanceof Error) {
    return { ...ABOUT, fetchedAt: null, stale: false, unavailable: true, reason: list.message, storms: [] };
  }
  const layers = list.value.length > 0 ? await loadLayers(services).catch(() => null) : null;
  const site = settings.pageAddresses.hurricaneSite ?? PAGE_ADDRESSES.hurricaneSite.url;
  const storms = readStorms(list.value, layers, { site, nowMs: services.now() });
  // "No active systems" would be a lie.
  const unavailable = storms.length === 0 && list.value.length > 0;
  const reason = unavailable ? "The hurricane centre's advisories can't be read." : null;
  return { ...ABOUT, fetchedAt: list.fetchedAt, stale: list.stale, unavailable, reason, storms };
}

async function loadLayers({ settings, upstream }: FeedServices): Promise<StormLayers> {
  const load = async (layer: number) => {
    const query = 'where=1%3D1&outFields=*&outSR=4326&geometryPrecision=4&f=geojson';
    const url = `${settings.addresses.hurricaneMaps}/${layer}/query?${query}`;
    return (await upstream.get({ ...KEEPING, url, read: (answer) => readFeatures(answer.json()) })).value;
  };
  const [points, tracks, cones] = await Promise.all([load(5), load(6), load(7)]);
  return { points, tracks, cones };
}
