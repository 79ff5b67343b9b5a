import type { WorldOverlayEntry } from '../worldOverlayEntry.ts';
import { MAX_COHORT_LIMIT } from './overlaySource.ts';

/** Beyond this distance ships go without cards. */
const VESSEL_CARD_MAX_DISTANCE_M = 5_000_000;
/** Room on the screen for one card. */
export const AMBIENT_CARD_CELL_PX = 118;

/** Gives a ship's card what all of them share. */
export function vesselOverlayCard(
  card: WorldOverlayEntry & { actionable?: boolean },
  maxDistance = VESSEL_CARD_MAX_DISTANCE_M,
): WorldOverlayEntry {
  const { actionable, ...entry } = card;
  const selected = card.selected === true;
  const gapPx = Math.max(selected ? 28 : 12, (card.gapPx || 10) + 8);
  return {
    ...entry,
    variant: selected ? 'selected' : 'card',
    protected: selected,
    collisionGroup: 'ambient-card',
    cardStyle: 'tactical',
    gapPx,
    leaderOffsetPx: Math.max(2, gapPx - 6),
    verticalOnly: !selected,
    viewportMargin: 4,
    maxDistance: selected ? Number.POSITIVE_INFINITY : maxDistance,
    // A card that faded earlier couldn't be read.
    distanceFadeStartRatio: 0.92,
    edgeFade: 'keyhole',
    horizonCull: true,
    terrainOcclusion: false,
    interactive: actionable === true,
  };
}

/** How many cards a window has room for. */
export function ambientCardCapacityForViewport(width: number, height: number, cap = MAX_COHORT_LIMIT): number {
  if (!(width > 0) || !(height > 0) || !(cap > 0)) return 0;
  const cells = Math.ceil(width / AMBIENT_CARD_CELL_PX) * Math.ceil(height / AMBIENT_CARD_CELL_PX);
  return Math.min(MAX_COHORT_LIMIT, Math.floor(cap), cells);
}
