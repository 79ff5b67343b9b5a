import { largerSideKm, wholeKm } from '../../layers/imagery/recent/catalog/imageryBox.ts';
import { utcTimeLabel } from '../../layers/imagery/recent/catalog/imageryDays.ts';
import type { Slot } from '../../layers/imagery/recent/recentImageryState.ts';
import type { ImagerySlotInfo, RecentImagerySnapshot, SnapshotDay } from '../../layers/imagery/recent/snapshot.ts';
import type { RailLine } from '../railCards/railCardBlocks.ts';

export const SMALL_BOX_KM = 25;

export const START_HERE = {
  clear: { detail: 'newest clear day', title: 'Newest low-cloud day for this box · scene cloud, not box cloud' },
  cloudy: { detail: 'newest day (cloudy)', title: 'Newest day covering this box · cloudier than 20%' },
  partial: {
    detail: 'newest day (partial coverage)',
    title: 'Newest day with imagery for this box · partial coverage',
  },
  overview: { detail: 'newest overview', title: 'Newest daily overview for this box' },
};

export function countText(snapshot: RecentImagerySnapshot): string {
  const { length } = snapshot.candidates;
  if (!snapshot.enabled) return '';
  if (!snapshot.box) return 'NO BOX';
  if (snapshot.searching) return 'SEARCHING';
  if (length === 0 && snapshot.searchFailed) return 'UNAVAILABLE';
  return `${length} ${length === 1 ? 'DAY' : 'DAYS'}`;
}

export function emptyStripText(snapshot: RecentImagerySnapshot): string {
  const { box, searching, searchFailed, hiddenCount, sources } = snapshot;
  if (!box) return 'No box';
  if (searching) return 'Searching';
  if (searchFailed) return 'Catalog unavailable';
  if (hiddenCount > 0) return 'Every day is empty here';
  return sources.hls || sources.viirs ? 'No imagery' : 'Sources off';
}

export function recentImageryHint(snapshot: RecentImagerySnapshot): string {
  const { mode, pins } = snapshot;
  if (snapshot.zoomToFit) return 'Zoom in or draw a smaller box';
  if (!snapshot.box) return 'Select a box or use the view';
  if (snapshot.searching) return 'Searching the last 30 days';
  if (snapshot.candidates.length === 0) {
    return snapshot.searchFailed ? 'The image catalog gives no answer · trying again' : 'No days to show for this box';
  }
  if (snapshot.shown.swipe !== 'none') return 'Drag the divider · SWAP trades sides';
  if (mode !== 'ab')
    return pins.a.key ? 'S on another day replaces it · × unpins' : '← → preview · S shows the focused day';
  return pins.a.key || pins.b.key
    ? '← → preview the other side · A or B pins it'
    : '← → preview · A or B pins the focused day';
}

/** The pinned day of a slot, else the preview that sits in it. */
export function dayInSlot({ mode, pins, preview }: RecentImagerySnapshot, slot: Slot): ImagerySlotInfo | null {
  if (slot === 'b' && mode !== 'ab') return null;
  return pins[slot].key ? pins[slot] : preview.slot === slot ? preview : null;
}

export function slotText(day: ImagerySlotInfo | null, isPreview: boolean): string {
  if (!day) return 'Not set';
  if (day.sourceOff) return `Source off · ${day.label}`;
  return `${day.label}${isPreview ? ' · preview' : day.candidate && !day.drapable ? ' · loading' : ''}`;
}

export function detailLines(snapshot: RecentImagerySnapshot): RailLine[] {
  const { box, boxSizeKm, focus, recommended } = snapshot;
  const isTooSmall = snapshot.sources.viirs && box && largerSideKm(box) < SMALL_BOX_KM;
  const lines: RailLine[] = [];
  const add = (text: string, muted = false) => lines.push({ id: String(lines.length), text, muted });
  if (boxSizeKm) add(`Box ${kmText(boxSizeKm.width)} × ${kmText(boxSizeKm.height)} km`);
  if (focus) {
    add(snapshot.readout);
    add(acquisitionText(focus));
    for (const { id, product, timeStart, cloud } of focus.granules) {
      add(
        `${id || product} · ${utcTimeLabel(timeStart)}Z${cloud === null ? '' : ` · ${Math.round(cloud)}% cloud`}`,
        true,
      );
    }
  }
  if (recommended) add(`START HERE · ${START_HERE[recommended.reason].detail}`);
  for (const note of snapshot.notes) add(note, true);
  if (isTooSmall) add('Daily overview shows little detail in a box this small', true);
  add('Imagery: NASA GIBS and Worldview · HLS (Sentinel-2, Landsat 8/9) and VIIRS', true);
  return lines;
}

function acquisitionText({ timeRange, thumbnail, coverage }: SnapshotDay): string {
  const times = timeRange ? [timeRange.start, timeRange.end] : [thumbnail.acquisitionTime ?? ''];
  const labels = [...new Set(times.map(utcTimeLabel))].filter(Boolean).map((label) => `${label}Z`);
  return `${labels.length > 0 ? `Acquired ${labels.join('–')} · ` : ''}Coverage ${coverage}`;
}

const kmText = (km: number) => (km >= 100 ? wholeKm(km) : km.toFixed(1));
