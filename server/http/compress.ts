import { promisify } from 'node:util';
import { constants, gzip } from 'node:zlib';

const MIN_BYTES = 1024;
const COMPRESSIBLE = /^(text\/|application\/(.+\+)?(json|xml|wasm|javascript)\b|image\/svg|model\/)|ndjson/;

/** Compresses longer texts for clients that accept gzip. */
export async function compress(request: Request, response: Response): Promise<Response> {
  const { status, headers } = response;
  if (status !== 200 || !response.body || headers.has('content-encoding')) return response;
  if (!COMPRESSIBLE.test(headers.get('content-type') ?? '')) return response;
  headers.append('vary', 'accept-encoding');
  if (!acceptsGzip(request)) return response;

  const bytes = new Uint8Array(await response.arrayBuffer());
  if (bytes.byteLength < MIN_BYTES) return new Response(bytes, { status, headers });
  // Most clients are on this machine, so fast compression matters more than small size.
  const packed = await promisify(gzip)(bytes, { level: constants.Z_BEST_SPEED });
  headers.set('content-encoding', 'gzip');
  headers.set('content-length', String(packed.byteLength));
  const etag = headers.get('etag');
  if (etag && !etag.startsWith('W/')) headers.set('etag', `W/${etag}`);
  return new Response(packed, { status, headers });
}

export function acceptsGzip(request: Request): boolean {
  return /\bgzip\b(?!\s*;\s*q=0(\.0*)?\s*(,|$))/.test(request.headers.get('accept-encoding') ?? '');
}
