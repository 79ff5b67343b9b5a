import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { createFeedServices } from '../feedServices.ts';
import type { Feed } from '../feeds/feed.ts';
import { createApplication } from '../http/application.ts';
import { createLog } from '../log.ts';
import { readSettings } from '../settings.ts';

export interface ServeFeedOptions {
  /** The outside world. */
  fetchImpl: typeof fetch;
  /** Settings and keys. */
  env?: Readonly<Record<string, string>>;
  now?: () => number;
  writeLog?: (line: string) => void;
}

/** Runs feeds inside the real application, with an empty cache; call the result like `fetch('/api/…')`. */
export function serveFeed(
  feed: Feed | readonly Feed[],
  { fetchImpl, env = {}, now = () => Date.now(), writeLog = () => {} }: ServeFeedOptions,
): (path: string, init?: RequestInit) => Promise<Response> {
  const folder = join(tmpdir(), `zelmora-${randomUUID()}`);
  const settings = readSettings(env, join(folder, '.env'));
  const ending = new AbortController();
  const log = createLog(writeLog);
  const application = createApplication({
    settings,
    feeds: [feed].flat(),
    services: createFeedServices(settings, { fetchImpl, now, log, signal: ending.signal }),
    pages: async () => new Response(null, { status: 404 }),
    log,
  });
  onTestFinished(async () => {
    application.close();
    ending.abort();
    await rm(folder, { recursive: true, force: true, maxRetries: 3 });
  });
  return (path, init) => application.handle(new Request(new URL(path, 'http://localhost'), init));
}
