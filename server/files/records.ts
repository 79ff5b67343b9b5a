import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { DiskCache } from '../upstream/diskCache.ts';
import { writeFileAtomically } from './writeFileAtomically.ts';

/** Small JSON records that outlive a restart: a day's budget, heights once learnt. Never keys, never a user's data. */
export interface Records {
  /** Undefined when there is none, or it is damaged. Check its shape: an older version may have written it. */
  read(name: string): Promise<unknown>;
  /** Never fails: a record that can't be kept is learnt again. Writes of one name keep their order. */
  write(name: string, value: unknown): Promise<void>;
}

/** One file for each name, kept for good. */
export function createRecords(folder: string, onWriteFailure?: (cause: unknown) => void): Records {
  const pathOf = (name: string) => join(folder, `${encodeURIComponent(name)}.json`);
  return asRecords(
    (name) => readFile(pathOf(name), 'utf8'),
    (name, text) => writeFileAtomically(pathOf(name), text).catch((cause) => onWriteFailure?.(cause)),
  );
}

/** For records without a natural limit: when the cache is full, the longest unused ones go. */
export function createCappedRecords(disk: DiskCache): Records {
  return asRecords(
    async (name) => new TextDecoder().decode((await disk.read(name))?.bytes),
    (name, text) => disk.write(name, { status: 200, headers: new Headers(), receivedAt: 0, bytes: Buffer.from(text) }),
  );
}

function asRecords(
  readText: (name: string) => Promise<string>,
  writeText: (name: string, text: string) => Promise<void>,
): Records {
  const writing = new Map<string, Promise<void>>();
  return {
    async read(name) {
      await writing.get(name);
      try {
        return JSON.parse(await readText(name));
      } catch {
        return undefined;
      }
    },
    write(name, value) {
      const text = JSON.stringify(value);
      const written = (writing.get(name) ?? Promise.resolve())
        .then(() => writeText(name, text))
        .finally(() => {
          if (writing.get(name) === written) writing.delete(name);
        });
      writing.set(name, written);
      return written;
    },
  };
}
