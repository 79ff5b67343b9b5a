import { randomUUID } from 'node:crypto';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';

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
