import * as v from 'valibot';
import type { LatLon } from '../../../../../contract/geo.ts';
import { outsideAddress } from '../../../../app/clientEnvironment.ts';
import { fetchAndRead, fetchJson, goodRows } from '../../../../app/sources/fetchJson.ts';
import { clamp } from '../../../../lib/clamp.ts';
import { NEAREST_IMAGE_RADIUS_M } from '../streetProvider.ts';

const MAPILLARY_SEQUENCE_IMAGE_FIELDS = 'id,captured_at,compass_angle,geometry,is_pano,computed_altitude';
const MAPILLARY_NEAREST_IMAGE_FIELDS =
  'id,captured_at,compass_angle,computed_compass_angle,geometry,computed_geometry,computed_altitude,is_pano,' +
  'sequence,thumb_256_url,creator,quality_score';
const DEFAULT_RETRY_AFTER_S = 60;

const Point = v.fallback(v.nullable(v.object({ coordinates: v.looseTuple([v.number(), v.number()]) })), null);

const Image = v.object({
  id: v.pipe(v.union([v.string(), v.number()]), v.transform(String)),
  captured_at: v.fallback(v.number(), 0),
  compass_angle: v.fallback(v.number(), 0),
  is_pano: v.fallback(v.boolean(), false),
  geometry: Point,
  /** Corrected by matching the pictures; not every image has it. */
  computed_geometry: Point,
});

/** From our own server, or from the graph. */
const Refusal = v.fallback(
  v.object({
    error: v.optional(v.union([v.string(), v.object({ message: v.string() })])),
    keyRequired: v.nullish(v.boolean()),
    keyRejected: v.nullish(v.boolean()),
    retryAfter: v.optional(v.unknown()),
  }),
  {},
);

export type MapillaryImage = v.InferOutput<typeof Image>;
type Cancellable = { signal?: AbortSignal };

export class MapillarySourceError extends Error {
  override readonly name = 'MapillarySourceError';
  readonly status: number;
  readonly keyRequired: boolean;
  readonly keyRejected: boolean;
  /** Set when Mapillary asks for a pause. */
  readonly retryAfterSec: number | null;

  constructor(message: string, status: number, payload: v.InferOutput<typeof Refusal>) {
    super(message);
    const retryAfter = Number(payload.retryAfter);
    this.status = status;
    this.keyRequired = payload.keyRequired ?? payload.error === 'no_key';
    this.keyRejected = payload.keyRejected === true;
    this.retryAfterSec = status !== 429 ? null : retryAfter > 0 ? retryAfter : DEFAULT_RETRY_AFTER_S;
  }
}

export type MapillarySource = ReturnType<typeof createMapillarySource>;

/** Coverage tiles come through our server. The page asks the graph by itself, with the token in the address. */
export function createMapillarySource({ token = '', fetchImpl }: { token?: string; fetchImpl?: typeof fetch } = {}) {
  const call = (label: string, signal?: AbortSignal) => ({
    label,
    signal,
    fetchImpl,
    httpError: (response: Response) => readRefusal(response, label),
  });

  async function getImages(query: Record<string, string>, signal?: AbortSignal): Promise<MapillaryImage[]> {
    if (!token) throw new MapillarySourceError('Mapillary token not configured', 503, { keyRequired: true });
    const url = `${outsideAddress('mapillaryGraph')}/images?${new URLSearchParams({ access_token: token, ...query })}`;
    const schema = v.object({ data: v.optional(goodRows(Image), []) });
    return (await fetchJson(url, { ...call('Mapillary graph', signal), schema })).data.data;
  }

  return {
    token,
    hasToken: () => token !== '',
    async getStatus({ signal }: Cancellable = {}): Promise<{ configured: boolean }> {
      const options = { ...call('Mapillary status', signal), schema: v.object({ configured: v.boolean() }) };
      return (await fetchJson('/api/mapillary/status', { ...options, cache: 'no-store' })).data;
    },
    /** No bytes where there is no coverage. */
    getTile: (kind: 'coverage', z: number, x: number, y: number, { signal }: Cancellable = {}) =>
      fetchAndRead(
        `/api/mapillary/tiles/${kind}/${z}/${x}/${y}`,
        call('Tile', signal),
        async (response) => new Uint8Array(await response.arrayBuffer()),
      ),
    getSequenceImages: (sequenceId: string, { signal, limit = 2000 }: Cancellable & { limit?: number } = {}) =>
      getImages({ sequence_ids: sequenceId, fields: MAPILLARY_SEQUENCE_IMAGE_FIELDS, limit: String(limit) }, signal),
    nearestImages: (
      { lat, lon, radius = NEAREST_IMAGE_RADIUS_M, limit = 8 }: LatLon & { radius?: number; limit?: number },
      { signal }: Cancellable = {},
    ) =>
      getImages(
        {
          lat: String(lat),
          lng: String(lon),
          radius: String(clamp(radius, 1, 50)),
          limit: String(clamp(limit, 1, 100)),
          fields: MAPILLARY_NEAREST_IMAGE_FIELDS,
        },
        signal,
      ),
  };
}

async function readRefusal(response: Response, label: string): Promise<MapillarySourceError> {
  const payload = v.parse(Refusal, await response.json().catch(() => null));
  const { error = `${label} HTTP ${response.status}` } = payload;
  const retryAfter = response.headers.get('retry-after') ?? payload.retryAfter;
  const message = typeof error === 'string' ? error : error.message;
  return new MapillarySourceError(message, response.status, { ...payload, retryAfter });
}
