import { join } from 'node:path';
import type { FeedServices } from './feeds/feed.ts';
import { createCappedRecords, createRecords } from './files/records.ts';
import type { Log } from './log.ts';
import { OUTSIDE_ADDRESSES, type OutsideService, type OutsideServiceName } from './outsideAddresses.ts';
import { type Settings, userAgentOf } from './settings.ts';
import { createUpstream } from './upstream/createUpstream.ts';
import { createDiskCache } from './upstream/diskCache.ts';
import { createPauseBook } from './upstream/pauseBook.ts';

/** The services that last as long as the server. They are kept when the feeds are rebuilt after a change of keys. */
export type LastingServices = Omit<FeedServices, 'settings' | 'signal'>;

export interface LastingServicesOptions {
  fetchImpl?: typeof fetch;
  now: () => number;
  log: Log;
  signal?: AbortSignal;
}

const MAX_HEIGHTS_BYTES = 128 * 1024 ** 2;

export function createFeedServices(
  { addresses, contact, cacheFolder }: Settings,
  { fetchImpl, now, log, signal }: LastingServicesOptions,
): LastingServices {
  let hasWarned = false;
  function onWriteFailure(cause: unknown): void {
    if (!hasWarned)
      log.problem('The cache folder is not writable, so every start fetches all anew. Set ZLM_CACHE_FOLDER', cause);
    hasWarned = true;
  }

  const upstream = createUpstream({
    services: Object.entries<OutsideService>(OUTSIDE_ADDRESSES).map(([name, service]) => ({
      ...service,
      url: addresses[name as OutsideServiceName],
    })),
    userAgent: userAgentOf(contact ? `+${contact}` : 'personal server'),
    disk: createDiskCache({ folder: join(cacheFolder, 'answers'), onWriteFailure }),
    pauseBook: createPauseBook(join(cacheFolder, 'pauses.json')),
    fetchImpl,
    now,
    signal,
  });
  const heights = createDiskCache({
    folder: join(cacheFolder, 'heights'),
    maxBytes: MAX_HEIGHTS_BYTES,
    onWriteFailure,
  });
  return {
    upstream,
    records: createRecords(join(cacheFolder, 'records'), onWriteFailure),
    heightRecords: createCappedRecords(heights),
    log,
    now,
    serverSignal: signal ?? new AbortController().signal,
  };
}
