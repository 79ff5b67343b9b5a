import * as v from 'valibot';
import { fetchAndRead, readImage } from '../../../app/sources/fetchJson.ts';
import type { CctvPose } from './model/pose.ts';

const DEFAULT_FRAME_BUCKET_MS = 10_000;
const MEDIA_BUCKET_MS = 15_000;

const Catalog = v.looseObject({
  sources: v.array(v.unknown()),
  missingProviders: v.fallback(v.optional(v.array(v.string())), undefined),
});
const Health = v.looseObject({ cameras: v.array(v.unknown()) });

export type FramedCamera = {
  readonly id: string;
  readonly name?: string;
  readonly city?: string;
} & Partial<CctvPose>;

interface Asking {
  signal?: AbortSignal | null;
}

export type CctvSource = ReturnType<typeof createCctvSource>;

/** The only code of the camera layer that talks to the server. Rows are checked by `model/catalog.ts`. */
export function createCctvSource({
  fetchImpl,
  now = () => Date.now(),
}: {
  fetchImpl?: typeof fetch;
  now?: () => number;
} = {}) {
  async function getList<Schema extends v.GenericSchema>(path: string, schema: Schema, member: string, asking: Asking) {
    const options = { ...asking, label: 'Camera source', cache: 'no-store', fetchImpl } as const;
    const answer = v.safeParse(schema, await fetchAndRead(path, options, (response) => response.json()));
    if (!answer.success) throw new Error(`Malformed camera ${member} snapshot`);
    return answer.output;
  }

  /** The address stays the same for `refreshMs`, so that caches can answer. */
  function getFrameUrl(camera: FramedCamera, refreshMs = DEFAULT_FRAME_BUCKET_MS): string {
    const { id, name = '', city = '', lat = 0, lon = 0, headingDeg = 0, fovDeg = 74, pitchDeg } = camera;
    const query = new URLSearchParams({
      label: name,
      city,
      lat: lat.toFixed(6),
      lon: lon.toFixed(6),
      heading: String(Math.round(headingDeg)),
      fov: String(Math.round(fovDeg)),
      pitch: String(Math.round(pitchDeg || -10)),
      ts: String(Math.floor(now() / Math.max(1000, refreshMs))),
    });
    return `/api/cctv/frame/${encodeURIComponent(id)}?${query}`;
  }

  return {
    getCatalog: (asking: Asking = {}) => getList('/api/cctv/sources', Catalog, 'sources', asking),
    getHealth: (asking: Asking = {}) => getList('/api/cctv/health', Health, 'cameras', asking),
    getFrameUrl,
    getMediaUrl: ({ id }: FramedCamera) =>
      `/api/cctv/media/${encodeURIComponent(id)}?ts=${Math.floor(now() / MEDIA_BUCKET_MS)}`,
    getFrame: (camera: FramedCamera, asking: Asking = {}) =>
      fetchAndRead(getFrameUrl(camera), { ...asking, label: 'Camera frame', cache: 'no-store', fetchImpl }, readImage),
  };
}
