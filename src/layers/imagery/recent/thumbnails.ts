import type { Box } from '../../../../contract/geo.ts';
import { clamp } from '../../../lib/clamp.ts';
import { Listeners } from '../../../lib/listeners.ts';
import type { ImageryDayCandidate } from './catalog/imageryDays.ts';
import type { RecentImagerySource } from './recentImagerySource.ts';

const MAX_IN_FLIGHT = 3;
const MAX_DECODED = 16;

export interface Thumbnail {
  readonly status: 'unknown' | 'present' | 'empty' | 'error';
  readonly objectUrl: string | null;
  readonly acquisitionTime: string | null;
  readonly loading: boolean;
}

interface Entry {
  readonly candidate: ImageryDayCandidate;
  readonly box: Box;
  thumbnail: Thumbnail;
  /** Lower goes first. */
  priority: number;
  touched: number;
}

const NOT_ASKED: Thumbnail = { status: 'unknown', objectUrl: null, acquisitionTime: null, loading: false };

export type RecentImageryThumbnails = ReturnType<typeof createRecentImageryThumbnails>;

/** One small picture for each day. Its answer also tells whether the day has any imagery in the box. */
export function createRecentImageryThumbnails(requestThumbnail: RecentImagerySource['getThumbnail']) {
  const entries = new Map<string, Entry>();
  const queue = new Set<Entry>();
  const listeners = new Listeners<string>('[Data:RecentImagery] thumbnail listener');
  let loads = new AbortController();
  let inFlight = 0;
  let uses = 0;

  /** A day that failed or is empty is not asked for again until `clear`. */
  function request(candidate: ImageryDayCandidate, box: Box, priority = 0): void {
    const entry = entries.get(candidate.key) ?? { candidate, box, thumbnail: NOT_ASKED, priority, touched: 0 };
    entries.set(candidate.key, entry);
    entry.touched = ++uses;
    const { status, objectUrl, loading } = entry.thumbnail;
    if (loading || objectUrl || status === 'empty' || status === 'error') return;
    entry.priority = priority;
    queue.add(entry);
    pump();
  }

  function pump(): void {
    const waiting = [...queue].sort((a, b) => a.priority - b.priority);
    for (const entry of waiting.slice(0, MAX_IN_FLIGHT - inFlight)) {
      queue.delete(entry);
      void load(entry, loads.signal);
    }
  }

  async function load(entry: Entry, signal: AbortSignal): Promise<void> {
    const before = entry.thumbnail;
    entry.thumbnail = { ...before, loading: true };
    inFlight++;
    const answer = await fetchPicture(entry, signal).catch(() => null);
    inFlight--;
    if (!signal.aborted) {
      // A picture that was evicted and fails to come again still proves that the day has imagery.
      const failed: Thumbnail = before.status === 'present' ? before : { ...NOT_ASKED, status: 'error' };
      entry.thumbnail = answer
        ? {
            status: answer.picture ? 'present' : 'empty',
            objectUrl: answer.picture && URL.createObjectURL(answer.picture),
            acquisitionTime: answer.acquisitionTime,
            loading: false,
          }
        : failed;
      entry.touched = ++uses;
      evict();
      listeners.publish(entry.candidate.key);
    }
    pump();
  }

  async function fetchPicture({ candidate, box }: Entry, signal: AbortSignal) {
    const response = await requestThumbnail(candidate, box, { signal });
    if (!response.ok) return null;
    const isEmpty = response.headers.get('Data-Present')?.toLowerCase() === 'false';
    return {
      picture: isEmpty ? null : await response.blob(),
      acquisitionTime: response.headers.get('Acquisition-Time'),
    };
  }

  const decoded = () => [...entries.values()].filter(({ thumbnail }) => thumbnail.objectUrl);

  function evict(): void {
    const newestFirst = decoded().sort((a, b) => b.touched - a.touched);
    for (const entry of newestFirst.slice(MAX_DECODED)) {
      URL.revokeObjectURL(entry.thumbnail.objectUrl!);
      entry.thumbnail = { ...entry.thumbnail, objectUrl: null };
      listeners.publish(entry.candidate.key);
    }
  }

  return {
    request,
    get: (key: string): Thumbnail => entries.get(key)?.thumbnail ?? NOT_ASKED,
    /** The listener gets the key of the day that changed. */
    subscribe: (listener: (key: string) => void) => listeners.add(listener),
    /** As in an outage; a day of which no picture can be made fails alone. */
    haveAllFailed(): boolean {
      const tried = [...entries.values()].filter(({ thumbnail }) => thumbnail.status !== 'unknown');
      return tried.length > 0 && inFlight === 0 && tried.every(({ thumbnail }) => thumbnail.status === 'error');
    },
    stats: () => ({ inFlight, queued: queue.size, decoded: decoded().length, tracked: entries.size }),
    clear(): void {
      loads.abort();
      loads = new AbortController();
      queue.clear();
      for (const { thumbnail } of decoded()) URL.revokeObjectURL(thumbnail.objectUrl!);
      entries.clear();
    },
  };
}

/** From the focused card outwards through those on screen, then a few beyond each end. */
export function thumbnailRequestOrder(focus: number, first: number, last: number, count: number, extra = 2): number[] {
  const low = clamp(first, 0, count - 1);
  const high = clamp(last, low, count - 1);
  const centre = clamp(focus, low, high);
  const order = [centre];
  for (let step = 1; step <= high - low; step++) {
    order.push(...[centre + step, centre - step].filter((index) => index >= low && index <= high));
  }
  for (let step = 1; step <= extra; step++) order.push(high + step, low - step);
  return order.filter((index) => index >= 0 && index < count);
}
