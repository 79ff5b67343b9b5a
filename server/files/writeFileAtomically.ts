import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Replaces a file as a whole, readable by its owner only; whoever reads it meanwhile gets the old one. */
export async function writeFileAtomically(
  path: string,
  data: string | Uint8Array,
  /** Waits until the disk holds it, for what can't be fetched again. */
  { flush = false } = {},
): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  const draft = `${path}.${randomUUID()}.tmp`;
  try {
    await writeFile(draft, data, { mode: 0o600, flush });
    await rename(draft, path);
  } catch (cause) {
    await rm(draft, { force: true }).catch(() => {});
    throw cause;
  }
}

const DRAFT = /\.[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}\.tmp$/;
const MAX_WRITING_MS = 60_000;

/** Removes the drafts that a killed server left behind: one of `.env` holds every key. Never fails. */
export async function removeOldDrafts(folder: string, { recursive = false } = {}): Promise<void> {
  const names = await readdir(folder, { recursive }).catch(() => []);
  for (const path of names.filter((name) => DRAFT.test(name)).map((name) => join(folder, name))) {
    const changedMs = await stat(path).then(
      ({ mtimeMs }) => mtimeMs,
      () => Number.NaN,
    );
    if (Date.now() - changedMs > MAX_WRITING_MS) await rm(path, { force: true }).catch(() => {});
  }
}
