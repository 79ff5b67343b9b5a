import { createHash } from 'node:crypto';
import { HttpError } from '../../http/httpError.ts';
import { busyPause } from '../../upstream/refusals.ts';
import { MINUTE_MS } from '../../upstream/upstream.ts';
import { UpstreamError } from '../../upstream/upstreamError.ts';
import { createDailyAllowance } from '../dailyAllowance.ts';
import type { Feed } from '../feed.ts';

/** Only the tags that are named come. */
const TAGS =
  '[road_type,traffic_level,traffic_road_coverage,left_hand_traffic,road_closure,road_category,road_subcategory]';
/** In a month less than the 200,000 that are free. */
const DEFAULT_DAILY_TILES = 6000;
/** A vector tile that holds anything begins with a layer: field 3, of a given length. */
const LAYER_FIELD = 0x1a;

/** How fast the traffic flows, as TomTom's vector tiles. */
export const tomTom: Feed = (services) => {
  const { settings, upstream } = services;
  const spendTile = createDailyAllowance(services, {
    record: 'tomtom-budget',
    limit: Number(settings.option('ZLM_TOMTOM_DAILY_TILES')?.match(/^\d+$/)?.[0] ?? DEFAULT_DAILY_TILES),
    refusal: "Today's budget of TomTom tiles is spent.",
  });
  const keysOf = (request: Request) =>
    [...new Set([settings.keys.TOMTOM_API_KEY, request.headers.get('x-tomtom-key')?.trim()])].filter(
      (key): key is string => Boolean(key),
    );

  const getTile = (tile: string, key: string) =>
    upstream.share({
      // Each key has its own entry, or a refused one would be remembered against the next.
      key: `tomtom ${tile} ${createHash('sha256').update(key).digest('hex')}`,
      freshMs: 2 * MINUTE_MS,
      async make(signal) {
        const { bytes } = await spendTile(() =>
          upstream.fetch({
            url: `${settings.addresses.tomTom}/traffic/map/4/tile/flow/relative/${tile}?${new URLSearchParams({ key, tags: TAGS })}`,
            maxBytes: 4 * 1024 ** 2,
            pauseAfter: busyPause,
            signal,
          }),
        );
        if (bytes.length === 0 || bytes[0] === LAYER_FIELD) return bytes;
        throw new UpstreamError('unreadable', 'TomTom sent something unexpected.');
      },
    });

  return [
    {
      method: 'GET',
      path: '/api/tomtom/status',
      handle: (request) => Response.json({ hasKey: keysOf(request).length > 0 }),
    },
    {
      method: 'GET',
      path: '/api/tomtom/flow/:z/:x/:file',
      async handle(request, { segments }) {
        const tile = readTile(`${segments.z}/${segments.x}/${segments.file}`);
        const keys = keysOf(request);
        for (const key of keys) {
          try {
            const { value } = await getTile(tile, key);
            return new Response(value, {
              headers: { 'content-type': 'application/x-protobuf', 'cache-control': 'private, max-age=60' },
            });
          } catch (error) {
            if (!(error instanceof UpstreamError && (error.status === 401 || error.status === 403))) throw error;
          }
        }
        if (keys.length === 0) throw new HttpError(503, 'Live traffic needs a TomTom key.');
        throw new HttpError(503, 'TomTom refuses the key.', { details: { keyRejected: true } });
      },
    },
  ];
};

function readTile(path: string): string {
  const [z = 0, x = 0, y = 0] = /^(\d+)\/(\d+)\/(\d+)\.pbf$/.exec(path)?.slice(1).map(Number) ?? [];
  if (z >= 9 && z <= 12 && x < 2 ** z && y < 2 ** z) return `${z}/${x}/${y}.pbf`;
  throw new HttpError(400, 'Flow tiles exist for the zoom levels 9 to 12.');
}
