import { AsyncLocalStorage } from 'node:async_hooks';
import type { UpstreamError } from './upstreamError.ts';

/** Records one use of a cache during a request. */
export interface CacheNote {
  readonly state: 'HIT' | 'MISS' | 'STALE-ERROR';
  readonly fetchedAt: number;
  readonly failure?: UpstreamError;
}

const notebook = new AsyncLocalStorage<CacheNote[]>();

/** Runs `work` and collects its uses of the caches, so that feeds don't have to pass them along. */
export async function withCacheNotes<T>(work: () => T | Promise<T>): Promise<{ result: T; notes: CacheNote[] }> {
  const notes: CacheNote[] = [];
  return { result: await notebook.run(notes, work), notes };
}

export function noteCache(note: CacheNote): void {
  notebook.getStore()?.push(note);
}

/** The least fresh state among the notes. */
export function worstState(notes: readonly CacheNote[]): CacheNote['state'] | undefined {
  return (['STALE-ERROR', 'MISS', 'HIT'] as const).find((state) => notes.some((note) => note.state === state));
}
