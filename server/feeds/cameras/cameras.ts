import type { CameraHealth, CameraHealthList, CameraSource } from '../../../contract/cameras.ts';
import { CCTV_SEED_CAMERAS } from '../../../contract/seedCameras.ts';
import { HttpError } from '../../http/httpError.ts';
import { SECOND_MS } from '../../upstream/upstream.ts';
import { UpstreamError } from '../../upstream/upstreamError.ts';
import type { Feed, FeedServices } from '../feed.ts';
import { groundElevations, MAX_PLACES_IN_CALL } from '../groundElevations.ts';
import { findCamera, loadCatalog } from './catalog.ts';
import { serveFilm } from './films.ts';
import { fetchLivePicture, fetchStill, fetchStreetView, pictureType } from './stills.ts';
import { createStreams, SEGMENT_TIME_LIMIT_MS } from './streams.ts';

const MAX_HEALTH_ENTRIES = 500;

/** Public cameras: their list, their pictures, their live streams, and what became of our last call to each. */
export const cameras: Feed = (services) => {
  const streams = createStreams(services);
  const health = new Map<string, CameraHealth>();
  let isResolvingHeights = false;

  /** Notes how the work went. */
  async function watched<T>(camera: Omit<CameraHealth, 'status' | 'message' | 'updatedAt'>, work: Promise<T>) {
    const note = (status: string, message: string) => {
      health.delete(camera.id);
      health.set(camera.id, { ...camera, status, message, updatedAt: services.now() });
      if (health.size > MAX_HEALTH_ENTRIES) health.delete(health.keys().next().value!);
    };
    try {
      const result = await work;
      note('ok', '');
      return result;
    } catch (error) {
      if (error instanceof UpstreamError) note('degraded', error.message);
      throw error;
    }
  }

  async function pictureOf(id: string, browser: string | null) {
    const seed = CCTV_SEED_CAMERAS.find((camera) => camera.id === id);
    const camera = seed ? undefined : await findCamera(services, id);
    const { provider = 'Google Street View' } = camera?.source ?? {};
    if (camera?.stillUrl) {
      const still = fetchStill(services, camera.stillUrl, camera.operator, browser);
      return watched({ id, provider, label: provider, sourceKind: 'snapshot', feedType: 'image' }, still);
    }
    if (camera?.source.feedType === 'mjpeg') {
      const picture = fetchLivePicture(services, camera.videoUrl!, camera.operator);
      return watched({ id, provider, label: provider, sourceKind: 'stream', feedType: 'mjpeg' }, picture);
    }
    const standIn = fetchStreetView(services, seed ?? camera!.source);
    return watched({ id, provider, label: 'Google Street View', sourceKind: 'streetview', feedType: 'image' }, standIn);
  }

  return [
    {
      method: 'GET',
      path: '/api/cctv/sources',
      async handle() {
        const catalog = await loadCatalog(services);
        if (!isResolvingHeights) {
          isResolvingHeights = true;
          void resolveHeights(services, catalog.sources).then(() => {
            isResolvingHeights = false;
          });
        }
        return Response.json(catalog);
      },
    },
    {
      method: 'GET',
      path: '/api/cctv/health',
      handle: () => Response.json({ cameras: [...health.values()] } satisfies CameraHealthList),
    },
    {
      method: 'GET',
      path: '/api/cctv/frame/:id',
      async handle(request, { segments }) {
        const bytes = await pictureOf(segments.id!, request.headers.get('user-agent'));
        const headers = { 'content-type': pictureType(bytes)!, 'cache-control': 'private, max-age=60' };
        return new Response(bytes, { headers });
      },
    },
    {
      method: 'GET',
      path: '/api/cctv/media/:id',
      timeLimitMs: SEGMENT_TIME_LIMIT_MS + 3 * SECOND_MS,
      async handle(request, { segments }) {
        const camera = await findCamera(services, segments.id!);
        const { id, provider, feedType } = camera.source;
        if (!camera.videoUrl || feedType === 'mjpeg') throw new HttpError(404, 'This camera has no video.');
        const entry = { id, provider, label: provider, sourceKind: 'stream', feedType };
        return watched(
          entry,
          feedType === 'hls' ? streams.serve(camera, request) : serveFilm(services, camera, request),
        );
      },
    },
    {
      method: 'DELETE',
      path: '/api/cctv/media/:id',
      handle(request, { segments }) {
        streams.release(segments.id!, request);
        return new Response(null, { status: 204 });
      },
    },
  ];
};

/** The page is about to ask how high the ground under each camera is. One call at a time leaves room for others. */
async function resolveHeights(services: FeedServices, sources: readonly CameraSource[]): Promise<void> {
  try {
    for (let start = 0; start < sources.length && !services.signal.aborted; start += MAX_PLACES_IN_CALL) {
      await groundElevations(services).find(sources.slice(start, start + MAX_PLACES_IN_CALL));
    }
  } catch {
    // The page's own request will meet the same failure, and falls back to the geoid.
  }
}
