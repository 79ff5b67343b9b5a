import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Pages } from '../http/application.ts';
import { createStaticPages } from '../http/staticFiles.ts';
import type { Settings } from '../settings.ts';

const COMMITTED_FOLDER = join(import.meta.dirname, '..', '..', 'packs');

export function fetchedPacksFolder({ cacheFolder }: Settings): string {
  return join(cacheFolder, 'packs');
}

/** An empty or cut file counts as missing. Its last bytes show that; parsing it would take seconds. */
export function hasFetchedPack(settings: Settings, file: string): boolean {
  const end = Buffer.alloc(2);
  try {
    const descriptor = openSync(join(fetchedPacksFolder(settings), file), 'r');
    try {
      readSync(descriptor, end, 0, 2, Math.max(0, fstatSync(descriptor).size - 2));
    } finally {
      closeSync(descriptor);
    }
  } catch {
    return false;
  }
  return /[}\]]\n?$/.test(end.toString('latin1'));
}

/** Undefined when the pack is missing or damaged. */
export async function readPack<Pack>(settings: Settings, file: string): Promise<Pack | undefined> {
  try {
    return JSON.parse(await readFile(join(folderOf(settings, file), file), 'utf8'));
  } catch {
    return undefined;
  }
}

/** Serves the packs at `/packs/<file>` and at their own addresses, and leaves every other path to `pages`. */
export function withPacks(
  pages: Pages,
  settings: Settings,
  packs: readonly { file: string; address?: string }[],
): Pages {
  return (request, context) => {
    const { pathname } = new URL(request.url);
    const file =
      /^\/packs\/([\w-]+\.(?:json|geojsonl?))$/.exec(pathname)?.[1] ??
      packs.find(({ address }) => address === pathname)?.file;
    if (!file) return pages(request, context);
    const { method, headers, url } = request;
    const serve = createStaticPages(folderOf(settings, file));
    return serve(new Request(new URL(`/${file}`, url), { method, headers }), context);
  };
}

/** A fetched pack goes before the one of the repository. */
function folderOf(settings: Settings, file: string): string {
  if (hasFetchedPack(settings, file)) return fetchedPacksFolder(settings);
  return settings.option('ZLM_PACKS_FOLDER') || COMMITTED_FOLDER;
}
