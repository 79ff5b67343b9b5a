import { createHash } from 'node:crypto';
import { readdir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { crc32 } from 'node:zlib';
import { writeFileAtomically } from '../files/writeFileAtomically.ts';
import { HOUR_MS, type UpstreamAnswer } from './upstream.ts';

/** Raw responses of outside services, each with the time it was received. */
export interface DiskCache {
  read(key: string): Promise<StoredAnswer | undefined>;
  /** Never fails: what can't be written is fetched again. */
  write(key: string, answer: StoredAnswer): Promise<void>;
}

type StoredAnswer = Omit<UpstreamAnswer, 'text' | 'json'>;

export interface DiskCacheOptions {
  folder: string;
  maxBytes?: number;
  onWriteFailure?: (cause: unknown) => void;
}

const ANSWER_FILE = /^[0-9a-f]{64}$/;

/** File: length of the head (4 bytes), checksum of the rest (4 bytes), head as JSON, answer. */
export function createDiskCache({ folder, maxBytes = 1024 ** 3, onWriteFailure }: DiskCacheOptions): DiskCache {
  /** Sizes by file name, the longest unused first. */
  let sizes: Promise<Map<string, number>> | undefined;
  let total = 0;

  async function scan(): Promise<Map<string, number>> {
    const found: { name: string; size: number; mtimeMs: number }[] = [];
    for (const name of await readdir(folder).catch(() => [])) {
      const { size, mtimeMs } = await stat(join(folder, name)).catch(() => ({ size: 0, mtimeMs: 0 }));
      if (ANSWER_FILE.test(name)) found.push({ name, size, mtimeMs });
      else if (name.endsWith('.tmp') && mtimeMs < Date.now() - HOUR_MS) await remove(name); // left by a crash
    }
    found.sort((a, b) => a.mtimeMs - b.mtimeMs);
    total = found.reduce((sum, { size }) => sum + size, 0);
    return new Map(found.map(({ name, size }) => [name, size]));
  }

  const files = () => {
    sizes ??= scan();
    return sizes;
  };

  const remove = (name: string) => rm(join(folder, name), { force: true }).catch(() => {});

  async function forget(name: string): Promise<void> {
    const known = await files();
    total -= known.get(name) ?? 0;
    known.delete(name);
    await remove(name);
  }

  return {
    async read(key) {
      const name = fileName(key);
      const file = await readFile(join(folder, name)).catch(() => undefined);
      if (!file) return undefined;
      try {
        const answer = unpack(file);
        // Not awaited: listing all files can take seconds.
        void files().then((known) => known.delete(name) && known.set(name, file.byteLength));
        return answer;
      } catch {
        await forget(name);
        return undefined;
      }
    },
    async write(key, answer) {
      const name = fileName(key);
      const known = await files();
      const data = pack(answer);
      if (data.byteLength > maxBytes) return;
      try {
        await writeFileAtomically(join(folder, name), data);
      } catch (cause) {
        onWriteFailure?.(cause);
        return;
      }
      total += data.byteLength - (known.get(name) ?? 0);
      known.delete(name);
      known.set(name, data.byteLength);
      for (const oldest of known.keys()) {
        if (total <= maxBytes) break;
        await forget(oldest);
      }
    },
  };
}

/** A cache key may contain a URL with a secret, so the file name is its hash. */
const fileName = (key: string) => createHash('sha256').update(key).digest('hex');

function pack({ status, headers, receivedAt, bytes }: StoredAnswer): Uint8Array {
  const kept = [...headers].filter(([name]) => name !== 'set-cookie');
  const head = Buffer.from(JSON.stringify({ status, headers: kept, receivedAt }));
  const start = Buffer.alloc(8);
  start.writeUInt32LE(head.byteLength, 0);
  start.writeUInt32LE(crc32(bytes, crc32(head)), 4);
  return Buffer.concat([start, head, bytes]);
}

function unpack(file: Buffer): StoredAnswer {
  const headLength = file.readUInt32LE(0);
  const rest = file.subarray(8);
  if (crc32(rest) !== file.readUInt32LE(4)) throw new Error('damaged');
  const { status, headers, receivedAt } = JSON.parse(rest.toString('utf8', 0, headLength));
  return { status, headers: new Headers(headers), receivedAt, bytes: new Uint8Array(rest.subarray(headLength)) };
}
