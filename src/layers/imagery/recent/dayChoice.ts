import { clamp } from '../../../lib/clamp.ts';
import { parseDayKey } from './catalog/imageryDays.ts';
import type { ImageryPlacement } from './placement.ts';
import {
  type CompareMode,
  IMAGERY_COMPARE_MODES,
  type ImageryOutlets,
  type RecentImageryState,
  SLOTS,
  type Slot,
} from './recentImageryState.ts';
import { thumbnailRequestOrder } from './thumbnails.ts';

/** Stepping through the days with the arrow keys must not load tiles of each. */
const PREVIEW_DELAY_MS = 250;

/** Which day is focused, previewed and pinned. */
export function createDayChoice(state: RecentImageryState, placement: ImageryPlacement, outlets: ImageryOutlets) {
  const { notify, publish } = outlets;
  let onScreen = { first: 0, last: 5 };
  let previewTimer: ReturnType<typeof setTimeout> | undefined;

  /** Draws what is chosen, and asks for the thumbnails that it needs. */
  function display(): void {
    dropEmptyDays();
    placement.apply();
    requestThumbnails();
  }

  function requestThumbnails(): void {
    const { box, thumbnails } = state;
    if (!state.enabled || !box) return;
    state.keepFocusValid();
    const days = state.visibleDays();
    const focus = days.findIndex(({ key }) => key === state.focusKey);
    const order = thumbnailRequestOrder(focus, onScreen.first, onScreen.last, days.length);
    for (const [priority, index] of order.entries()) thumbnails.request(days[index]!, box, priority);
    for (const key of [state.pins.a, state.pins.b, state.previewKey, state.followingKey]) {
      const candidate = state.candidate(key);
      if (candidate && state.isOn(candidate)) thumbnails.request(candidate, box);
    }
  }

  function cancelWaitingPreview(): void {
    clearTimeout(previewTimer);
    state.pending = null;
    state.followingKey = null;
  }

  function forgetPreview(): void {
    cancelWaitingPreview();
    state.previewKey = null;
    state.auto = null;
  }

  function setPreviewKey(key: string | null): void {
    cancelWaitingPreview();
    if (key === state.previewKey) return;
    if (state.auto?.key !== key) state.auto = null;
    state.previewKey = key;
    display();
  }

  function autoPick(): void {
    const { candidate, reason, certain } = state.recommend();
    if (!candidate) return;
    const { key } = candidate;
    state.focusKey ??= key;
    if (!state.freeSlot() || state.slotOf(key)) return;
    state.auto = { key, reason, certain };
    state[state.isDrapable(key) ? 'previewKey' : 'followingKey'] = key;
  }

  /** True when a day was dropped. */
  function dropEmptyDays(): boolean {
    const pins = SLOTS.filter((slot) => state.isEmpty(state.pins[slot]));
    for (const slot of pins) state.pins[slot] = null;
    const previews = (['previewKey', 'followingKey'] as const).filter((name) => state.isEmpty(state[name]));
    for (const name of previews) state[name] = null;
    if (state.auto && state.isEmpty(state.auto.key)) {
      state.auto = null;
      autoPick();
    }
    return pins.length + previews.length > 0;
  }

  function focusIfVisible(key: string): void {
    if (state.visibleDays().some((day) => day.key === key)) state.focusKey = key;
  }

  function scheduleFocusPreview(focusKey: string): void {
    cancelWaitingPreview();
    const key = state.slotOf(focusKey) ? null : focusKey;
    if (!state.enabled || !state.freeSlot() || key === state.previewKey) return;
    if (key && !state.isDrapable(key)) {
      state.followingKey = key;
      return;
    }
    state.pending = { key };
    previewTimer = setTimeout(() => {
      state.pending = null;
      if (!key || state.isDrapable(key)) setPreviewKey(key);
      notify();
    }, PREVIEW_DELAY_MS);
  }

  function setAssignment(slot: Slot, key: string | null): boolean {
    if (key !== null) {
      const candidate = state.candidate(key);
      if (!candidate || !state.isOn(candidate) || state.isEmpty(key)) return false;
      focusIfVisible(key);
    }
    if (state.pins[slot] === key) return false;
    for (const other of SLOTS) if (state.pins[other] === key) state.pins[other] = null;
    state.pins[slot] = key;
    forgetPreview();
    display();
    publish('a', 'b');
    notify();
    return true;
  }

  /** What the panel calls. */
  const operations = {
    /** By its place among the visible days. */
    focus(index: number): void {
      const days = state.visibleDays();
      const key = days[clamp(Math.trunc(index) || 0, 0, days.length - 1)]?.key;
      if (!key || key === state.focusKey) return;
      state.focusKey = key;
      scheduleFocusPreview(key);
      requestThumbnails();
      notify();
    },
    setVisibleRange(first: number, last: number): void {
      if (first === onScreen.first && last === onScreen.last) return;
      onScreen = { first, last };
      requestThumbnails();
    },
    /** True when the day is now previewed. */
    preview(key: string): boolean {
      const candidate = state.candidate(key);
      if (!candidate || !state.isOn(candidate)) return false;
      focusIfVisible(key);
      cancelWaitingPreview();
      const hasRoom = state.enabled && state.freeSlot() !== null;
      if (hasRoom) {
        if (state.slotOf(key)) setPreviewKey(null);
        else if (state.isDrapable(key)) setPreviewKey(key);
        else if (!state.isEmpty(key)) state.followingKey = key;
      }
      notify();
      return hasRoom && state.previewKey === key;
    },
    /** True when there was a preview, or one on its way. */
    clearPreview(): boolean {
      if (!state.pending && !state.followingKey && !state.shown().preview) return false;
      forgetPreview();
      display();
      notify();
      return true;
    },
    setAssignment,
    toggleAssignment: (slot: Slot, key: string) => setAssignment(slot, state.pins[slot] === key ? null : key),
    /** By name or by index. */
    setMode(wanted: CompareMode | number | string): boolean {
      const mode = IMAGERY_COMPARE_MODES.find((name, index) => name === wanted || String(index) === String(wanted));
      if (!mode || mode === state.mode) return false;
      state.mode = mode;
      cancelWaitingPreview();
      display();
      publish('mode');
      notify();
      return true;
    },
    setSources(wanted: { hls?: unknown; viirs?: unknown }): boolean {
      const changed = (['hls', 'viirs'] as const).filter(
        (name) => wanted[name] != null && Boolean(wanted[name]) !== state.sources[name],
      );
      if (changed.length === 0) return false;
      for (const name of changed) state.sources[name] = Boolean(wanted[name]);
      if (state.pending?.key && !state.isDrapable(state.pending.key)) cancelWaitingPreview();
      display();
      notify();
      return true;
    },
    setShowUnavailable(show: boolean): void {
      if (show === state.showUnavailable) return;
      state.showUnavailable = show;
      requestThumbnails();
      notify();
    },
  };

  return {
    operations,
    display,
    forgetPreview,
    /** Pins from a link, which may name days that no search has found yet. */
    restorePins(pins: Partial<Record<Slot, unknown>>): void {
      forgetPreview();
      for (const slot of SLOTS) if (slot in pins) state.pins[slot] = parseDayKey(pins[slot]) && String(pins[slot]);
      if (state.pins.a === state.pins.b) state.pins.b = null;
      state.focusKey = state.candidate(state.pins.a ?? state.pins.b)?.key ?? state.focusKey;
    },
    onResults(): void {
      for (const slot of SLOTS) {
        const key = state.pins[slot];
        // A search that failed doesn't prove that the day is gone.
        const hasFailed = state.results.errors.some(({ product }) => product === parseDayKey(key)?.product);
        if (!hasFailed && !state.candidate(key)) state.pins[slot] = null;
      }
      forgetPreview();
      state.focusKey = state.pins.a ?? (state.mode === 'ab' ? state.pins.b : null);
      if (!state.focusKey) autoPick();
    },
    onThumbnail(key: string): void {
      const hasDropped = dropEmptyDays();
      state.keepFocusValid();
      const { followingKey } = state;
      const isDue = followingKey === state.focusKey && state.isDrapable(followingKey);
      if (isDue) setPreviewKey(followingKey);
      const hasChanged = hasDropped || isDue || !placement.isUpToDate();
      if (hasChanged) display();
      // An empty day leaves the strip, and another one moves into view.
      else if (state.isEmpty(key)) requestThumbnails();
      notify('thumbnail');
      if (hasChanged) notify();
    },
  };
}
