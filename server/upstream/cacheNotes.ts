import { AsyncLocalStorage } from 'node:async_hooks';
import type { UpstreamError } from './upstreamError.ts';

/** What a cache gave while some work was done. */
export interface CacheNote {
  readonly state: 'HIT' | 'MISS' | 'STALE-ERROR';
  readonly fetchedAt: number;
  readonly failure?: UpstreamError;
}

const notebook = new AsyncLocalStorage<CacheNote[]>();

/** Does some work and tells what the caches gave for it, so that nobody has to pass that along by hand. */
export async function withCacheNotes<T>(work: () => T | Promise<T>): Promise<{ result: T; notes: CacheNote[] }> {
  const notes: CacheNote[] = [];
  return { result: await notebook.run(notes, work), notes };
}

export function noteCache(note: CacheNote): void {
  notebook.getStore()?.push(note);
}

/** The least fresh part speaks for the whole. */
export function worstState(notes: readonly CacheNote[]): CacheNote['state'] | undefined {
  return (['STALE-ERROR', 'MISS', 'HIT'] as const).find((state) => notes.some((note) => note.state === state));
}
