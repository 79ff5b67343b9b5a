import { readRange } from '../../http/byteRange.ts';
import { busyPause } from '../../upstream/refusals.ts';
import { MINUTE_MS } from '../../upstream/upstream.ts';
import { UpstreamError } from '../../upstream/upstreamError.ts';
import type { FeedServices } from '../feed.ts';
import type { OperatedCamera } from './catalog.ts';
import { SEGMENT_TIME_LIMIT_MS } from './streams.ts';

/**
 * Hands on a film of some seconds, which the page plays in a loop. Browsers ask for it piece by piece; the operator is
 * asked once.
 */
export async function serveFilm(
  { upstream }: Pick<FeedServices, 'upstream'>,
  { videoUrl, operator }: OperatedCamera,
  request: Request,
): Promise<Response> {
  const { value, fetchedAt } = await upstream.get({
    url: videoUrl!,
    headers: operator.headers,
    freshMs: MINUTE_MS,
    timeLimitMs: SEGMENT_TIME_LIMIT_MS,
    pauseAfter: busyPause,
    read: ({ bytes }) => ({ bytes, type: filmType(bytes) }),
  });
  const { bytes, type } = value;
  const etag = `"${fetchedAt.toString(36)}"`;
  const headers = { 'content-type': type, 'accept-ranges': 'bytes', 'cache-control': 'private, max-age=60', etag };
  const range = readRange(request, bytes.length, etag);
  if (!range) return new Response(bytes, { headers });
  if (range === 'none') {
    return new Response(null, { status: 416, headers: { ...headers, 'content-range': `bytes */${bytes.length}` } });
  }
  const { start, end } = range;
  return new Response(bytes.subarray(start, end + 1), {
    status: 206,
    headers: { ...headers, 'content-range': `bytes ${start}-${end}/${bytes.length}` },
  });
}

/** By the first bytes, as with pictures. */
function filmType(bytes: Uint8Array): string {
  const start = Buffer.from(bytes.subarray(0, 8)).toString('latin1');
  if (start.endsWith('ftyp')) return 'video/mp4';
  if (start.startsWith('\x1a\x45\xdf\xa3')) return 'video/webm';
  throw new UpstreamError('unreadable', 'The camera sent no video.');
}
