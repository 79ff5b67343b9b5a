import type { Feed } from './feed.ts';

/** Every feed of the server, one line each. */
export const FEEDS: readonly Feed[] = [];
