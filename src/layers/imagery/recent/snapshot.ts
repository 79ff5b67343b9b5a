import { imageryBoxSizeKm } from './catalog/imageryBox.ts';
import { dayKey, dayLabel, formatImageryReadout, parseDayKey, toIsoDay } from './catalog/imageryDays.ts';
import { IMAGERY_PRODUCTS, sensorLabel } from './catalog/imageryProducts.ts';
import type { ImageryPlacement } from './placement.ts';
import { type RecentImageryState, SLOTS } from './recentImageryState.ts';

export type RecentImagerySnapshot = ReturnType<typeof buildSnapshot>;
export type SnapshotDay = RecentImagerySnapshot['candidates'][number];
export type ImagerySlotInfo = ReturnType<typeof slotInfo>;

/** All that the panel shows. */
export function buildSnapshot(state: RecentImageryState, placement: ImageryPlacement, nowMs: number) {
  const { enabled, box, boxError, searching, showUnavailable, mode, alpha, split, swapped, toolActive, notice } = state;
  const { preview: previewSlot, ...shown } = state.shown();
  const previewKey = previewSlot && shown[previewSlot];
  const pending = state.pending?.key ?? state.followingKey;
  const candidates = state.visibleDays().map((day, index) => ({
    ...day,
    index,
    pinned: SLOTS.find((slot) => state.pins[slot] === day.key) ?? null,
    preview: day.key === previewKey,
    pending: day.key === pending,
    drapable: state.isDrapable(day.key),
    thumbnail: state.thumbnails.get(day.key),
  }));
  const focus = candidates.find(({ key }) => key === state.focusKey) ?? null;
  const best = state.recommend();
  return {
    ...{ enabled, box, boxError, searching, showUnavailable, mode, alpha, split, swapped, toolActive, notice },
    boxSizeKm: box && imageryBoxSizeKm(box),
    zoomToFit: boxError !== null && state.fitTarget !== null,
    sources: { ...state.sources },
    hiddenCount: state.daysOn().length - candidates.length,
    candidates,
    focus,
    focusIndex: focus?.index ?? 0,
    readout: focus ? formatImageryReadout(focus, nowMs) : '',
    recommended: best.candidate ? { key: best.candidate.key, reason: best.reason } : null,
    pins: { a: slotInfo(state, state.pins.a), b: slotInfo(state, state.pins.b) },
    preview: { ...slotInfo(state, previewKey), slot: previewSlot, pending },
    shown,
    comparison: placement.comparison(),
    borrowedEsri: placement.borrowedEsri(),
    error: placement.error(),
    /** The catalog gave no answer, so nobody knows which days there are. */
    searchFailed: state.searchFailure() !== null,
    notes: notes(state, nowMs),
    auto: state.auto,
  };
}

function slotInfo(state: RecentImageryState, key: string | null) {
  const named = parseDayKey(key);
  return {
    key,
    candidate: state.candidate(key),
    label: named && `${dayLabel(named.day)} · ${sensorLabel(named.product)}`,
    sourceOff: named !== null && !state.isOn(named),
    drapable: state.isDrapable(key),
  };
}

function notes(state: RecentImageryState, nowMs: number): string[] {
  const { truncated, errors } = state.results;
  const showsToday = state.sources.viirs && state.candidate(dayKey('VIIRS', toIsoDay(nowMs)));
  return [
    ...(truncated ? ['Catalog truncated · a newer clear day may exist'] : []),
    ...errors.map(({ product, message }) => `${IMAGERY_PRODUCTS[product].label} catalog unavailable · ${message}`),
    ...(showsToday ? ['Daily overview for today may still be empty until the pass'] : []),
  ];
}
