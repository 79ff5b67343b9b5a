import type { WorldOverlayEntry } from '../../overlay/worldOverlayEntry.ts';

const SITE_CARD_MAX_DISTANCE_M = 14_000_000;
/** Not before: a faded card can't be read. */
const SITE_CARD_FADE_START_M = 13_000_000;

export const SITE_DISTANCE_SCALE = Object.freeze({ near: 250_000, nearValue: 1, far: 9_000_000, farValue: 0.62 });

/** The card over something that stands still. */
export function siteOverlayCard(
  site: Pick<WorldOverlayEntry, 'id' | 'position' | 'title' | 'details' | 'accent' | 'priority'>,
): WorldOverlayEntry {
  return {
    ...site,
    variant: 'card',
    zIndex: 30,
    maxDistance: SITE_CARD_MAX_DISTANCE_M,
    distanceFadeStartRatio: SITE_CARD_FADE_START_M / SITE_CARD_MAX_DISTANCE_M,
    distanceScale: SITE_DISTANCE_SCALE,
    gapPx: 15,
    placement: 'above',
  };
}

export function cutText(text: string, maxLength: number): string {
  return text.length > maxLength ? `${text.slice(0, maxLength - 3)}...` : text;
}
