import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { FeedServices } from '../feeds/feed.ts';
import { writeFileAtomically } from '../files/writeFileAtomically.ts';
import { HOUR_MS, MINUTE_MS } from '../upstream/upstream.ts';
import { fetchedPacksFolder, hasFetchedPack } from './packFiles.ts';

/** A data file that the server makes from a public source. */
export interface OutsidePack {
  /** Served at `/packs/<file>`. A file of this name in `packs/` is served until this one is fetched. */
  readonly file: string;
  /** What it holds, for the log. */
  readonly title: string;
  /** A further path at which it is served. */
  readonly address?: string;
  /** Fetched only by `npm run packs -- <this>`. */
  readonly onRequest?: string;
  /** The file's content. Throws when the source doesn't hold what it should. Heavy work belongs in a worker. */
  make(services: FeedServices): Promise<string | Uint8Array>;
}

/** Fetches the missing packs one at a time, until all are there or the signal ends. Never rejects. */
export async function fetchMissingPacks(
  packs: readonly OutsidePack[],
  services: FeedServices,
  { retryMs = HOUR_MS } = {},
): Promise<void> {
  const { settings, log, signal } = services;
  if (/^(off|no|false|0)$/i.test(settings.option('ZLM_FETCH_PACKS') ?? '')) return;
  const missing = () => packs.filter(({ file, onRequest }) => !onRequest && !hasFetchedPack(settings, file));
  while (!signal.aborted) {
    for (const pack of missing()) {
      await fetchPack(pack, services).catch((error) => {
        if (!signal.aborted) log.problem(`The pack of ${pack.title} could not be fetched`, error);
      });
      if (signal.aborted) return;
    }
    if (missing().length === 0) return;
    await wait(retryMs, undefined, { signal, ref: false }).catch(() => {});
  }
}

/** After a failure the old file stays. */
export async function fetchPack(pack: OutsidePack, services: FeedServices): Promise<void> {
  const content = await pack.make(services);
  services.signal.throwIfAborted();
  await writeFileAtomically(join(fetchedPacksFolder(services.settings), pack.file), content, { flush: true });
}

/** One large file of an outside service, whose address is `base`. */
export async function download({ upstream, signal }: FeedServices, base: string, path: string): Promise<Uint8Array> {
  if (!base) throw new Error('Its source is switched off.');
  const limits = { timeLimitMs: 3 * MINUTE_MS, maxBytes: 200 * 1024 ** 2 };
  return (await upstream.fetch({ url: base + path, signal, ...limits })).bytes;
}
