import { createHash } from 'node:crypto';
import { HttpError } from '../../http/httpError.ts';
import { busyPause } from '../../upstream/refusals.ts';
import { DAY_MS, HOUR_MS, SECOND_MS } from '../../upstream/upstream.ts';
import { UpstreamError } from '../../upstream/upstreamError.ts';
import type { FeedServices } from '../feed.ts';
import { explainRefusedGoogleKey, googleServerKey } from '../googleKey.ts';
import type { Operator } from './operators.ts';

const MAX_STILL_BYTES = 3 * 1024 * 1024;
const STILL_TIME_LIMIT_MS = 7.5 * SECOND_MS;
/** SHA-256 of the picture that Austin serves, with status 200, for a dead camera. */
const AUSTIN_PLACEHOLDER = '58da0d53512030c5748d6ecf8337419586ab95d91e1ca2f9d6347cb8879ea960';

type Services = Pick<FeedServices, 'settings' | 'upstream'>;
type Picture = Uint8Array<ArrayBuffer>;

/** `browser` is the user agent that the picture is for. */
export async function fetchStill(
  { upstream }: Services,
  url: string,
  operator: Operator,
  browser: string | null,
): Promise<Picture> {
  const { value } = await upstream.get({
    url,
    headers: { ...operator.headers, ...(operator.asksForBrowser && browser && { 'user-agent': browser }) },
    freshMs: operator.stillFreshMs ?? 10 * SECOND_MS,
    timeLimitMs: STILL_TIME_LIMIT_MS,
    maxBytes: MAX_STILL_BYTES,
    // Object stores answer 403 for one missing picture, which says nothing about the others.
    pauseAfter: busyPause,
    read: ({ bytes }) => checkPicture(operator.unwrapStill ? new Uint8Array(operator.unwrapStill(bytes)) : bytes),
  });
  return value;
}

/** Cuts the next picture out of a stream of JPEGs that never ends. */
export async function fetchLivePicture({ upstream }: Services, url: string, operator: Operator): Promise<Picture> {
  const { value } = await upstream.share({
    key: `live picture ${url}`,
    freshMs: operator.stillFreshMs ?? 10 * SECOND_MS,
    timeLimitMs: STILL_TIME_LIMIT_MS,
    async make(signal) {
      const { body } = await upstream.stream({ url, headers: operator.headers, pauseAfter: busyPause, signal });
      const reader = (body as ReadableStream<Uint8Array>).getReader();
      const leave = () => void reader.cancel().catch(() => {});
      signal.addEventListener('abort', leave, { once: true });
      try {
        let received = '';
        while (received.length < MAX_STILL_BYTES) {
          const { value: chunk, done } = await reader.read();
          if (done) break;
          received += Buffer.from(chunk).toString('latin1');
          // The mark of the next part follows the end of the picture.
          const [picture] = /\xff\xd8\xff.*?\xff\xd9(?=\r?\n?--)/s.exec(received) ?? [];
          if (picture) return checkPicture(new Uint8Array(Buffer.from(picture, 'latin1')));
        }
      } finally {
        leave();
      }
      throw new UpstreamError('unreadable', 'The camera sent no picture.');
    },
  });
  return value;
}

export interface StreetViewPose {
  readonly lat: number;
  readonly lon: number;
  readonly headingDeg?: number;
  readonly fovDeg?: number;
  readonly pitchDeg?: number;
}

/** Stands in for a camera that has no still. Each picture costs money, so the pose must be one from our own tables. */
export async function fetchStreetView({ settings, upstream }: Services, pose: StreetViewPose): Promise<Picture> {
  const key = googleServerKey(settings);
  if (!key) throw new HttpError(404, 'This camera has no still picture.');
  const query = new URLSearchParams({
    size: '640x360',
    location: `${pose.lat.toFixed(6)},${pose.lon.toFixed(6)}`,
    fov: String(pose.fovDeg ?? 74),
    pitch: String(pose.pitchDeg ?? -10),
    ...(pose.headingDeg !== undefined && { heading: String(pose.headingDeg) }),
    return_error_code: 'true',
    key,
  });
  const { value } = await upstream
    .get({
      url: `${settings.addresses.streetView}?${query}`,
      freshMs: DAY_MS,
      failureMs: HOUR_MS / 12,
      timeLimitMs: STILL_TIME_LIMIT_MS,
      maxBytes: MAX_STILL_BYTES,
      pauseAfter: busyPause,
      read: ({ bytes }) => checkPicture(bytes),
    })
    .catch(explainRefusedGoogleKey);
  return value;
}

/** By the first bytes: some operators send an HTML page with status 200 and a picture's type. */
export function pictureType(bytes: Uint8Array): string | undefined {
  const start = Buffer.from(bytes.subarray(0, 12)).toString('latin1');
  if (start.startsWith('\xff\xd8\xff')) return 'image/jpeg';
  if (start.startsWith('\x89PNG\r\n\x1a\n')) return 'image/png';
  return start.startsWith('RIFF') && start.slice(8) === 'WEBP' ? 'image/webp' : undefined;
}

function checkPicture(bytes: Picture): Picture {
  if (!pictureType(bytes)) throw new UpstreamError('unreadable', 'The camera sent no picture.');
  if (createHash('sha256').update(bytes).digest('hex') === AUSTIN_PLACEHOLDER) {
    throw new UpstreamError('failed', 'The camera is out of service.');
  }
  return bytes;
}
