import type { LayerRow } from '../../data/manager/managerEvents.ts';

/** How long a finished sync stays readable. */
const CONFIRM_MS = 1500;

/** What the chip of the road traffic says. */
export interface RoadSyncChip {
  readonly isBusy: boolean;
  readonly isVisible: boolean;
  readonly label: string;
  /** Until then a finished label stays. */
  readonly confirmedUntil: number;
}

export const HIDDEN_ROAD_SYNC_CHIP: RoadSyncChip = { isBusy: false, isVisible: false, label: '', confirmedUntil: 0 };

/** `confirm` shows the roads' state even when nobody saw them load, as after a jump to another city. */
export function stepRoadSyncChip(
  previous: RoadSyncChip,
  traffic: Pick<LayerRow, 'enabled' | 'stats'> | undefined,
  now: number,
  confirm = false,
): RoadSyncChip {
  if (!traffic?.enabled) return HIDDEN_ROAD_SYNC_CHIP;
  const text = traffic.stats.loadingLabel;
  const label = typeof text === 'string' ? text.trim() : '';
  if (traffic.stats.loading) {
    return { isBusy: true, isVisible: true, label: label || 'syncing road network', confirmedUntil: 0 };
  }
  const confirmedUntil =
    previous.confirmedUntil > now ? previous.confirmedUntil : previous.isBusy || confirm ? now + CONFIRM_MS : 0;
  return confirmedUntil && label ? { isBusy: false, isVisible: true, label, confirmedUntil } : HIDDEN_ROAD_SYNC_CHIP;
}
