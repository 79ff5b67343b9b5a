import { createHash } from 'node:crypto';
import Pbf from 'pbf';
import { HttpError } from '../http/httpError.ts';
import { busyPause } from '../upstream/refusals.ts';
import { DAY_MS, MINUTE_MS, type Refusal, SECOND_MS, STALE_MS, type UpstreamAnswer } from '../upstream/upstream.ts';
import { UpstreamError } from '../upstream/upstreamError.ts';
import type { Feed } from './feed.ts';

/** The field of a vector tile that holds a layer, and the field of a layer that holds its name. */
const LAYER_FIELD = 3;
const NAME_FIELD = 1;
const DRAWN_LAYERS = ['overview', 'sequence'];

/** In the body of an error. The status doesn't tell them apart: a spent allowance can come as 403, a bad token as 500. */
const ERROR_CODES = { spentAllowance: 4, badToken: 190 };
/** Nobody says when the day's allowance comes back, and who goes on asking may be shut out. */
const SPENT_PAUSE_MS = 15 * MINUTE_MS;

/** Where Mapillary has street-level photographs, as vector tiles. Its daily allowance is small, so they are kept. */
export const mapillary: Feed = ({ settings, upstream }) => [
  {
    method: 'GET',
    path: '/api/mapillary/status',
    handle: () => Response.json({ configured: Boolean(settings.keys.MAPILLARY_CLIENT_TOKEN) }),
  },
  {
    method: 'GET',
    path: '/api/mapillary/tiles/coverage/:z/:x/:y',
    timeLimitMs: 28 * SECOND_MS,
    async handle(_, { segments }) {
      const tile = readTile(`${segments.z}/${segments.x}/${segments.y}`);
      const token = settings.keys.MAPILLARY_CLIENT_TOKEN;
      if (!token) throw new HttpError(503, 'no_key', { details: { keyRequired: true } });
      const { value } = await upstream
        .get({
          url: `${settings.addresses.mapillaryTiles}/${tile}?${new URLSearchParams({ access_token: token })}`,
          key: `mapillary ${tile} ${createHash('sha256').update(token).digest('hex')}`,
          // The centre of a large city takes long and weighs many megabytes.
          timeLimitMs: 25 * SECOND_MS,
          maxBytes: 32 * 1024 ** 2,
          accept: [400, 401, 403, 404, 500],
          pauseAfter,
          freshMs: DAY_MS,
          staleMs: STALE_MS.steady,
          disk: true,
          read: readCoverage,
        })
        .catch(explainRefusal);
      const headers = { 'content-type': 'application/x-protobuf', 'cache-control': 'private, max-age=86400' };
      return value.length > 0 ? new Response(value, { headers }) : new Response(null, { status: 204, headers });
    },
  },
];

function readTile(path: string): string {
  const [z = -1, x = 0, y = 0] = /^(\d+)\/(\d+)\/(\d+)$/.exec(path)?.slice(1).map(Number) ?? [];
  if (((z >= 0 && z <= 5) || (z >= 11 && z <= 14)) && x < 2 ** z && y < 2 ** z) return `${z}/${x}/${y}`;
  throw new HttpError(400, 'Coverage tiles exist for the zoom levels 0 to 5 and 11 to 14.');
}

function pauseAfter(refusal: Refusal): number {
  return refusal.status === 429 ? (refusal.retryAfterMs ?? SPENT_PAUSE_MS) : busyPause(refusal);
}

function readCoverage({ status, bytes, text }: UpstreamAnswer): Uint8Array<ArrayBuffer> {
  if (status === 404) return new Uint8Array();
  if (status < 400) return keepDrawnLayers(bytes);
  const code = Number(/"code":\s*(\d+)/.exec(text())?.[1]);
  if (code === ERROR_CODES.spentAllowance) {
    const refusal = { status: 429, retryAfterMs: SPENT_PAUSE_MS };
    throw new UpstreamError('refused', 'The allowance for Mapillary is spent for now.', refusal);
  }
  throw new UpstreamError('failed', `Mapillary answered ${status}.`, {
    status: code === ERROR_CODES.badToken ? 401 : status,
  });
}

function explainRefusal(error: unknown): never {
  if (!(error instanceof UpstreamError)) throw error;
  const { status, message } = error;
  // The page may come back sooner than we ask Mapillary: it also gets the tiles that we keep.
  if (status === 429) throw new UpstreamError('refused', message, { status, retryAfterMs: MINUTE_MS });
  if (status === 401 || status === 403) {
    throw new HttpError(503, 'Mapillary refuses the token.', { details: { keyRejected: true } });
  }
  throw error;
}

/** Leaves out the point for each single image, which is most of a tile. No feature is decoded. */
function keepDrawnLayers(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  const tile = new Pbf(bytes);
  const kept = new Pbf();
  while (tile.pos < tile.length) {
    if (tile.readVarint() >> 3 !== LAYER_FIELD) throw new Error('Not a vector tile');
    const layer = tile.readBytes();
    const { name } = new Pbf(layer).readFields(
      (field, found, reader) => {
        if (field === NAME_FIELD) found.name = reader.readString();
      },
      { name: '' },
    );
    if (DRAWN_LAYERS.includes(name)) kept.writeBytesField(LAYER_FIELD, layer);
  }
  return new Uint8Array(kept.finish());
}
