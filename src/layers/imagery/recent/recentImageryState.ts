import type { Box, LatLon } from '../../../../contract/geo.ts';
import type { ImagerySearchResult } from './catalog/granuleSearch.ts';
import {
  type ImageryDayCandidate,
  parseDayKey,
  type RecommendationReason,
  recommendImageryCandidate,
} from './catalog/imageryDays.ts';
import { IMAGERY_PRODUCTS } from './catalog/imageryProducts.ts';
import type { RecentImageryThumbnails } from './thumbnails.ts';

export const RECENT_IMAGERY_LAYER_ID = 'recent-imagery';
export const RECENT_IMAGERY_NAME = 'Recent Imagery';
export const DEFAULT_SPLIT = 0.5;
export const SLOTS = ['a', 'b'] as const;
export type Slot = (typeof SLOTS)[number];
/** Links carry the index. */
export const IMAGERY_COMPARE_MODES = ['image', 'basemap', 'ab'] as const;
export type CompareMode = (typeof IMAGERY_COMPARE_MODES)[number];

export type ChangeKind = 'state' | 'split' | 'alpha' | 'thumbnail';
export type LinkField = 'west' | 'south' | 'east' | 'north' | 'a' | 'b' | 'mode' | 'split' | 'viirs';

/** How the layer's parts tell the panel and the share link of a change. */
export interface ImageryOutlets {
  notify(kind?: ChangeKind): void;
  publish(...fields: LinkField[]): void;
}

/** What belongs on the globe. */
export interface ShownDays {
  readonly a: string | null;
  readonly b: string | null;
  /** The slot that holds the preview. */
  readonly preview: Slot | null;
  readonly swipe: 'none' | 'basemap' | 'ab';
}

const NO_RESULTS: ImagerySearchResult = { candidates: [], truncated: false, errors: [] };

/** What the user chose and the search found, and what follows from it. Days are named by their keys. */
export class RecentImageryState {
  enabled = false;
  box: Box | null = null;
  boxError: string | null = null;
  /** Where ZOOM IN flies after a box was refused as too large. */
  fitTarget: LatLon | null = null;
  results = NO_RESULTS;
  searchError: string | null = null;
  searching = false;
  lastUpdate: number | null = null;
  readonly sources = { hls: true, viirs: false };
  showUnavailable = false;
  mode: CompareMode = 'image';
  pins: Record<Slot, string | null> = { a: null, b: null };
  focusKey: string | null = null;
  previewKey: string | null = null;
  /** Becomes the preview after a short delay. A null key ends the preview. */
  pending: { readonly key: string | null } | null = null;
  /** Becomes the preview once its thumbnail shows that it has imagery. */
  followingKey: string | null = null;
  auto: { readonly key: string; readonly reason: RecommendationReason; readonly certain: boolean } | null = null;
  notice: string | null = null;
  split = DEFAULT_SPLIT;
  /** The next swipe starts where the link said, and not in the middle. */
  splitFromLink = false;
  swapped = false;
  alpha = 1;
  toolActive = false;
  readonly thumbnails: RecentImageryThumbnails;

  constructor(thumbnails: RecentImageryThumbnails) {
    this.thumbnails = thumbnails;
  }

  resetResults(): void {
    this.results = NO_RESULTS;
    this.searchError = null;
    this.auto = null;
  }

  /** A product's failure counts where it would pass for "no imagery": no day is left, or a pinned one is missing. */
  searchFailure(): string | null {
    const pinned = this.#usedSlots().map((slot) => parseDayKey(this.pins[slot])?.product);
    const failed = this.results.errors.find(
      (error) => this.isOn(error) && (pinned.includes(error.product) || this.daysOn().length === 0),
    );
    if (this.searchError) return this.searchError;
    if (failed) return `Imagery catalog unavailable · ${failed.message}`;
    return null;
  }

  failure(): string | null {
    return this.searchFailure() ?? (this.thumbnails.haveAllFailed() ? 'Pictures unavailable' : null);
  }

  candidate(key: string | null): ImageryDayCandidate | null {
    return this.results.candidates.find((candidate) => candidate.key === key) ?? null;
  }

  isOn({ product }: Pick<ImageryDayCandidate, 'product'>): boolean {
    return this.sources[IMAGERY_PRODUCTS[product].source];
  }

  /** The thumbnail knows better than the catalog. */
  availability(key: string | null): ImageryDayCandidate['availability'] {
    const candidate = this.candidate(key);
    if (!candidate) return 'unknown';
    const { status } = this.thumbnails.get(candidate.key);
    return status === 'present' || status === 'empty' ? status : candidate.availability;
  }

  isEmpty(key: string | null): boolean {
    return this.availability(key) === 'empty';
  }

  isDrapable(key: string | null): boolean {
    return this.availability(key) === 'present' && this.isOn(this.candidate(key)!);
  }

  daysOn(): ImageryDayCandidate[] {
    return this.results.candidates.filter((candidate) => this.isOn(candidate));
  }

  visibleDays(): ImageryDayCandidate[] {
    return this.daysOn().filter(({ key }) => this.showUnavailable || !this.isEmpty(key));
  }

  recommend() {
    const days = this.daysOn().map((day) => ({ ...day, availability: this.availability(day.key) }));
    return recommendImageryCandidate(days, { truncated: this.results.truncated });
  }

  /** Outside the A/B mode pin B is kept, but shows nowhere. */
  #usedSlots(): readonly Slot[] {
    return this.mode === 'ab' ? SLOTS : ['a'];
  }

  slotOf(key: string): Slot | null {
    return this.#usedSlots().find((slot) => this.pins[slot] === key) ?? null;
  }

  freeSlot(): Slot | null {
    return this.#usedSlots().find((slot) => this.pins[slot] === null) ?? null;
  }

  shown(): ShownDays {
    if (!this.enabled || !this.box) return { a: null, b: null, preview: null, swipe: 'none' };
    const { previewKey, pins, mode } = this;
    const preview = previewKey && !this.slotOf(previewKey) && this.isDrapable(previewKey) ? this.freeSlot() : null;
    const keyIn = (slot: Slot) => (slot === preview ? previewKey : this.isDrapable(pins[slot]) ? pins[slot] : null);
    const a = keyIn('a');
    const b = mode === 'ab' ? keyIn('b') : null;
    return { a, b, preview, swipe: a && mode === 'basemap' ? 'basemap' : a && b ? 'ab' : 'none' };
  }

  /** A focused day that got hidden hands the focus to its nearest neighbour, the older one if both are as near. */
  keepFocusValid(): void {
    const keys = this.results.candidates.map(({ key }) => key);
    const from = keys.indexOf(this.focusKey ?? '');
    const distance = (key: string) => Math.abs(keys.indexOf(key) - from);
    let nearest: string | null = null;
    for (const { key } of this.visibleDays()) if (!nearest || distance(key) <= distance(nearest)) nearest = key;
    this.focusKey = nearest;
  }
}
