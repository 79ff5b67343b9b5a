import { Readable } from 'node:stream';
import { constants, crc32, createGunzip, deflateRawSync } from 'node:zlib';
import { acceptsGzip } from './compress.ts';

/** A large JSON object, serialised and compressed once for all callers. Its closing brace is added per response. */
export interface PackedJson {
  readonly deflated: Uint8Array;
  /** Checksum and length of the text so far, which the gzip trailer needs. */
  readonly crc: number;
  readonly length: number;
  readonly isEmpty: boolean;
}

export interface PackedResponseOptions {
  /** Small fields that differ from one response to the next, such as `stale`. */
  fields?: Readonly<Record<string, unknown>>;
  headers?: Readonly<Record<string, string>>;
}

const GZIP_HEADER = Uint8Array.of(0x1f, 0x8b, 8, 0, 0, 0, 0, 0, 0, 0xff);

/** Blocks for about a second per 30 MiB: call it in a worker thread. */
export function packJson(value: Readonly<Record<string, unknown>>): PackedJson {
  const text = Buffer.from(JSON.stringify(value)).subarray(0, -1);
  // A sync flush ends on a whole byte without ending the stream, so another block can follow.
  const deflated = deflateRawSync(text, { level: constants.Z_BEST_SPEED, finishFlush: constants.Z_SYNC_FLUSH });
  return { deflated, crc: crc32(text), length: text.byteLength, isEmpty: text.byteLength === 1 };
}

/** Sends the compressed bytes as they are; decompresses them only for a client that doesn't accept gzip. */
export function packedResponse(
  request: Request,
  packed: PackedJson,
  { fields = {}, headers }: PackedResponseOptions = {},
): Response {
  const members = JSON.stringify(fields).slice(1);
  const end = Buffer.from(packed.isEmpty || members === '}' ? members : `,${members}`);
  const trailer = Buffer.alloc(8);
  trailer.writeUInt32LE(crc32(end, packed.crc), 0);
  trailer.writeUInt32LE((packed.length + end.byteLength) % 2 ** 32, 4);
  const gzip = Buffer.concat([GZIP_HEADER, packed.deflated, deflateRawSync(end), trailer]);

  const common = { ...headers, 'content-type': 'application/json' };
  if (!acceptsGzip(request)) {
    return new Response(Readable.toWeb(createGunzip().end(gzip)) as ReadableStream, { headers: common });
  }
  return new Response(gzip, {
    headers: { ...common, 'content-encoding': 'gzip', 'content-length': `${gzip.byteLength}`, vary: 'accept-encoding' },
  });
}
