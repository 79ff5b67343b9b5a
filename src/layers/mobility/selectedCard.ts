import type { WorldOverlayEntry } from '../../overlay/worldOverlayEntry.ts';

/** For an overlay source that holds nothing but such a card. */
export const SINGLE_CARD = { cohortLimit: 1, collisionCapacity: 0, moving: false } as const;

/** The card above a selected station, vehicle or turn. The first line is its title. */
export function selectedCard(
  id: string,
  position: WorldOverlayEntry['position'],
  [title, ...details]: readonly string[],
  accent: string,
): WorldOverlayEntry {
  return {
    id,
    position,
    title,
    details,
    accent,
    variant: 'selected',
    selected: true,
    protected: true,
    paintLane: 'selected',
    collisionGroup: 'ambient-card',
    priority: Number.MAX_SAFE_INTEGER,
    interactive: false,
    anchorRadiusPx: 9,
    minAnchorGapPx: 11,
    verticalOnly: true,
    placement: 'above',
    edgeFade: 'keyhole',
    horizonCull: true,
    terrainOcclusion: false,
  };
}
