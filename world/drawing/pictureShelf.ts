import { createHash, randomUUID } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

const WORLD = join(import.meta.dirname, '..');
let folder: string | undefined;

/** A picture that was painted once is kept on disk, for as long as the code that painted it stays the same. */
export async function fromShelf(
  key: string,
  paint: () => Promise<Uint8Array<ArrayBuffer>>,
): Promise<Uint8Array<ArrayBuffer>> {
  folder ??= join(WORLD, '../.zlm-cache/world', fingerprintOfPainters());
  const path = join(folder, key);
  const kept = await readFile(path).catch(() => null);
  if (kept) return new Uint8Array(kept);
  const bytes = await paint();
  await keep(path, bytes).catch(() => {}); // it can be painted again
  return bytes;
}

/** Whole or not at all, since several worlds may share the shelf. */
async function keep(path: string, bytes: Uint8Array): Promise<void> {
  const unfinished = `${path}.${randomUUID()}`;
  await mkdir(dirname(path), { recursive: true });
  await writeFile(unfinished, bytes);
  await rename(unfinished, path);
}

function fingerprintOfPainters(): string {
  const hash = createHash('sha256');
  const packs = join(WORLD, 'earth/packs');
  for (const name of readdirSync(packs).sort()) hash.update(readFileSync(join(packs, name)));
  const files = new Set([join(WORLD, 'drawing/earthWorker.ts')]);
  for (const file of files) {
    const code = readFileSync(file, 'utf8');
    hash.update(code);
    for (const [, target] of code.matchAll(/ from '(\.[^']+\.ts)'/g)) files.add(join(dirname(file), target!));
  }
  return hash.digest('hex').slice(0, 16);
}
