import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from './writeFileAtomically.ts';

/** Small JSON records that outlive a restart: a day's budget, heights once learnt. Never keys, never a user's data. */
export interface Records {
  /** Undefined when there is none, or it is damaged. Check its shape: an older version may have written it. */
  read(name: string): Promise<unknown>;
  /** Failures are left aside: a record that can't be kept is learnt again. Writes of one name keep their order. */
  write(name: string, value: unknown): Promise<void>;
}

export function createRecords(folder: string): Records {
  const writing = new Map<string, Promise<void>>();
  const pathOf = (name: string) => join(folder, `${encodeURIComponent(name)}.json`);
  return {
    async read(name) {
      await writing.get(name);
      try {
        return JSON.parse(await readFile(pathOf(name), 'utf8'));
      } catch {
        return undefined;
      }
    },
    write(name, value) {
      const text = JSON.stringify(value);
      const written = (writing.get(name) ?? Promise.resolve())
        .then(() => writeFileAtomically(pathOf(name), text))
        .catch(() => {})
        .finally(() => {
          if (writing.get(name) === written) writing.delete(name);
        });
      writing.set(name, written);
      return written;
    },
  };
}
