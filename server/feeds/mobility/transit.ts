import { randomUUID } from 'node:crypto';
import * as v from 'valibot';
import { isTransitVehicleExpired, isValidTransitVehicleId } from '../../../contract/transit.ts';
import { TRANSIT_FEEDS, type TransitFeed, transitFeedById } from '../../../contract/transitFeeds.ts';
import { answerError, HttpError } from '../../http/httpError.ts';
import { packedResponse, packJson } from '../../http/packedJson.ts';
import { userAgentOf } from '../../settings.ts';
import { SECOND_MS, STALE_MS } from '../../upstream/upstream.ts';
import { UpstreamError } from '../../upstream/upstreamError.ts';
import type { Feed, FeedServices } from '../feed.ts';
import type { TRANSIT_ADDRESSES } from './addresses.ts';
import { decodeVehiclePositions } from './gtfsRealtime.ts';
import { TransitTrails } from './transitTrails.ts';

/** The MBTA allows no more; the others renew about as often. */
const FRESH_MS = 10 * SECOND_MS;

/** Buses, trams, trains and ferries of the feeds in our table. */
export const transit: Feed = ({ settings, upstream, records, now }) => {
  const trails = new Map(
    TRANSIT_FEEDS.filter((feed) => feed.historyRetention).map((feed) => [feed.id, new TransitTrails(feed)]),
  );

  let ownName: Promise<string> | undefined;
  /** OVapi bans a name that calls from many places, as that of all our servers would. */
  async function headersFor(feed: TransitFeed) {
    if (feed.id !== 'ovapi-nl' || settings.contact) return feed.headers;
    ownName ??= findOwnName(records);
    return { 'user-agent': userAgentOf(`personal server ${await ownName}`) };
  }

  const getSnapshot = async (feed: TransitFeed) =>
    upstream.get({
      url: settings.addresses[feed.id as keyof typeof TRANSIT_ADDRESSES],
      headers: await headersFor(feed),
      freshMs: FRESH_MS,
      failureMs: FRESH_MS,
      staleMs: STALE_MS.moving,
      read({ bytes, receivedAt: fetchedAt }) {
        const vehicles = decodeVehiclePositions(bytes).filter(
          (report) => !isTransitVehicleExpired(report, fetchedAt, fetchedAt),
        );
        trails.get(feed.id)?.record({ fetchedAt, vehicles });
        return packJson({ fetchedAt, vehicles });
      },
    });

  return [
    {
      method: 'GET',
      path: '/api/transit/feeds',
      handle: () =>
        Response.json({
          feeds: TRANSIT_FEEDS.map(({ id, name, center, loadRadiusKm, operator, attribution, license }) => {
            return { id, name, center, loadRadiusKm, operator, attribution, license };
          }),
        }),
    },
    {
      method: 'GET',
      path: '/api/transit/vehicles/:feed',
      async handle(request, { segments }) {
        const feed = transitFeedById(segments.feed!);
        if (!feed) throw new HttpError(404, 'There is no such transit feed.');
        const { value, confirmedAt } = await getSnapshot(feed).catch(withRetryDelay);
        const headers = { 'x-transit-contact': String(confirmedAt), 'x-feed-age-ms': String(now() - confirmedAt) };
        return packedResponse(request, value, { headers });
      },
    },
    {
      method: 'GET',
      path: '/api/transit/trail/:feed/:vehicle',
      handle(_, { segments: { feed = '', vehicle = '' } }) {
        const kept = trails.get(feed);
        if (!kept) throw new HttpError(404, 'No trails are kept for this feed.');
        if (!isValidTransitVehicleId(vehicle)) throw new HttpError(400, 'This is not the id of a vehicle.');
        return Response.json(kept.read(vehicle, now()));
      },
    },
  ];
};

/** Drawn once for each installation. */
async function findOwnName(records: FeedServices['records']): Promise<string> {
  const known = v.safeParse(v.pipe(v.string(), v.regex(/^[0-9a-f]{8}$/)), await records.read('own-name'));
  if (known.success) return known.output;
  const name = randomUUID().slice(0, 8);
  await records.write('own-name', name);
  return name;
}

function withRetryDelay(error: unknown): never {
  if (!(error instanceof UpstreamError)) throw error;
  const retryInSec = Math.ceil(Math.max(error.retryAfterMs ?? 0, FRESH_MS) / SECOND_MS);
  throw new HttpError(answerError(error).status, error.message, {
    headers: { 'retry-after': String(retryInSec) },
    details: { retryInSec },
    cause: error,
  });
}
