import { type FileHandle, open, readFile, realpath } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { Readable } from 'node:stream';
import type { Pages } from './application.ts';
import { readRange } from './byteRange.ts';
import { HttpError } from './httpError.ts';
import { completePage } from './pageText.ts';
import { decodeSegment } from './router.ts';

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.xml': 'application/xml',
  '.json': 'application/json',
  '.map': 'application/json',
  '.geojson': 'application/geo+json',
  '.geojsonl': 'application/x-ndjson',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.ktx2': 'image/ktx2',
  '.glb': 'model/gltf-binary',
  '.wasm': 'application/wasm',
  '.woff2': 'font/woff2',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.wav': 'audio/wav',
  '.weba': 'audio/webm',
};

// The page asks for these by fixed names, whatever they hold.
const FIXED_NAMES = new Set(['names-DA56NpEe.json', 'cable-geo-i2PzBJi6.json', 'landing-point-geo-CiAWPhfe.json']);

/** Serves the built page, and nothing outside its folder. */
export function createStaticPages(folder: string): Pages {
  return async (request, context) => {
    if (request.method !== 'GET' && request.method !== 'HEAD') {
      throw new HttpError(405, 'Files can only be read.', { headers: { allow: 'GET, HEAD' } });
    }
    const { pathname } = new URL(request.url);
    if (isPagePath(pathname)) {
      const html = await readFile(join(folder, 'index.html'), 'utf8').catch((cause) => {
        throw new HttpError(500, 'The page is not built yet: run "npm start".', { cause });
      });
      return answerPage(html, context);
    }
    const file = await openFile(folder, pathname);
    if (!file) throw new HttpError(404, 'There is no such file.');
    try {
      return await answerFile(request, pathname, file);
    } catch (error) {
      await file.close();
      throw error;
    }
  };
}

export const isPagePath = (pathname: string) => pathname === '/' || pathname === '/index.html';

export function answerPage(html: string, context: Parameters<typeof completePage>[1]): Response {
  return new Response(completePage(html, context), { headers: { 'content-type': TYPES['.html']! } });
}

async function openFile(folder: string, pathname: string): Promise<FileHandle | undefined> {
  const segments = pathname.slice(1).split('/').map(decodeSegment);
  if (!segments.every((segment) => segment && /^[^./\\\0][^/\\\0]*$/.test(segment))) return undefined;
  const root = await realpath(folder).catch(() => folder);
  const path = join(root, ...(segments as string[]));
  // Also rejects symbolic links, and names that differ only in case on a file system that ignores it.
  if ((await realpath(path).catch(() => undefined)) !== path) return undefined;
  const file = await open(path);
  if ((await file.stat()).isFile()) return file;
  await file.close();
  return undefined;
}

async function answerFile(request: Request, pathname: string, file: FileHandle): Promise<Response> {
  const { size, mtimeMs } = await file.stat();
  const etag = `"${size.toString(36)}-${Math.round(mtimeMs).toString(36)}"`;
  const headers = new Headers({
    'content-type': TYPES[extname(pathname).toLowerCase()] ?? 'application/octet-stream',
    'cache-control': cacheControl(pathname),
    'accept-ranges': 'bytes',
    etag,
  });
  if (matchesTag(request.headers.get('if-none-match'), etag)) {
    await file.close();
    return new Response(null, { status: 304, headers });
  }

  const range = readRange(request, size, etag);
  if (range === 'none') {
    await file.close();
    headers.set('content-range', `bytes */${size}`);
    return new Response(null, { status: 416, headers });
  }
  const { start, end } = range ?? { start: 0, end: size - 1 };
  headers.set('content-length', String(end - start + 1));
  if (range) headers.set('content-range', `bytes ${start}-${end}/${size}`);
  if (request.method === 'HEAD' || size === 0) {
    await file.close();
    return new Response(null, { status: range ? 206 : 200, headers });
  }
  const body = Readable.toWeb(file.createReadStream({ start, end })) as ReadableStream<Uint8Array>;
  return new Response(body, { status: range ? 206 : 200, headers });
}

function cacheControl(pathname: string): string {
  const [, hashedName] = /^\/assets\/(?:.+\/)?([^/]+-[\w-]{8}\.\w+)$/.exec(pathname) ?? [];
  return hashedName && !FIXED_NAMES.has(hashedName) ? 'public, max-age=31536000, immutable' : 'no-cache';
}

function matchesTag(header: string | null, etag: string): boolean {
  return header?.split(',').some((tag) => tag.trim() === '*' || tag.trim().replace(/^W\//, '') === etag) ?? false;
}
