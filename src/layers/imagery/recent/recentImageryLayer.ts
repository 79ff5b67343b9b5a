import type { Cesium3DTileset } from '@cesium/engine';
import type { Box, LatLon } from '../../../../contract/geo.ts';
import { messageOf } from '../../../../contract/messageOf.ts';
import type { DataLayer, LayerParams } from '../../../data/dataLayer.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { DataManager } from '../../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { clamp } from '../../../lib/clamp.ts';
import { Listeners } from '../../../lib/listeners.ts';
import { NewestRequest } from '../../../lib/newestRequest.ts';
import {
  boxAroundPoint,
  boxCentre,
  isSameBox,
  largerSideKm,
  MAX_IMAGERY_BOX_KM,
  tooLargeText,
  validateImageryBox,
} from './catalog/imageryBox.ts';
import { createDayChoice } from './dayChoice.ts';
import { ImageryPlacement } from './placement.ts';
import type { RecentImagerySource } from './recentImagerySource.ts';
import {
  type ChangeKind,
  DEFAULT_SPLIT,
  IMAGERY_COMPARE_MODES,
  type LinkField,
  RECENT_IMAGERY_LAYER_ID,
  RECENT_IMAGERY_NAME,
  RecentImageryState,
} from './recentImageryState.ts';
import { createRecentImageryRenderer } from './renderer.ts';
import { buildSnapshot, type RecentImagerySnapshot } from './snapshot.ts';
import { createRecentImageryThumbnails } from './thumbnails.ts';
import { boxOfView, flyToFit, viewCenterOnGround } from './viewBox.ts';

const PIN_BOX_KM = 10;
/** Links carry the edges as whole numbers. */
const BOX_PARAM_SCALE = 100_000;
const EDGES = ['west', 'south', 'east', 'north'] as const;

const SOURCE_CHIPS = [
  { id: 'hls', label: 'MORE DETAIL · 30 m', title: 'Sentinel-2 and Landsat via HLS, 30 m, every 2–6 days' },
  {
    id: 'viirs',
    label: 'DAILY OVERVIEW · 250 m',
    title: 'VIIRS daily mosaic, 250 m, follows broad changes; little detail under 25 km',
  },
] as const;

export interface RecentImageryLayerOptions extends Pick<LayerServices, 'render' | 'navigation'> {
  source: RecentImagerySource;
  now?: () => number;
}

export type RecentImageryLayer = ReturnType<typeof createRecentImageryLayer>;

/** Satellite pictures of the last 30 days for a box that the user chooses: one day alone, or two under a swipe. */
export function createRecentImageryLayer({
  source,
  render,
  navigation,
  now = () => Date.now(),
}: RecentImageryLayerOptions) {
  const thumbnails = createRecentImageryThumbnails((...request) => source.getThumbnail(...request));
  const state = new RecentImageryState(thumbnails);
  const renderer = createRecentImageryRenderer({ source, requestRender: render.governorRequestRender });
  const placement = new ImageryPlacement(state, renderer, { notify, publish });
  const days = createDayChoice(state, placement, { notify, publish });
  const listeners = new Listeners<[RecentImagerySnapshot, ChangeKind]>('[Data:RecentImagery] listener');
  let dataManager: DataManager | null = null;
  let rowListener: (() => void) | null = null;
  let stopTool: (() => void) | null = null;
  const search = new NewestRequest();
  let applyingParams = false;
  thumbnails.subscribe(days.onThumbnail);

  function getSnapshot(): RecentImagerySnapshot {
    state.keepFocusValid();
    return buildSnapshot(state, placement, now());
  }

  function notify(kind: ChangeKind = 'state'): void {
    state.keepFocusValid();
    if (listeners.size > 0) listeners.publish([getSnapshot(), kind]);
    if (kind === 'state') rowListener?.();
  }

  function publish(...fields: LinkField[]): void {
    if (applyingParams) return;
    const params = getParams();
    const changed = Object.fromEntries(fields.map((field) => [field, params[field]]));
    dataManager?.adoptLayerParams(RECENT_IMAGERY_LAYER_ID, changed, { origin: 'user' });
  }

  function getParams(): Record<LinkField, string | number | boolean | null> {
    const edge = (name: keyof Box) => state.box && Math.round(state.box[name] * BOX_PARAM_SCALE);
    return {
      west: edge('west'),
      south: edge('south'),
      east: edge('east'),
      north: edge('north'),
      ...state.pins,
      mode: IMAGERY_COMPARE_MODES.indexOf(state.mode),
      split: Math.round(state.split * 100),
      viirs: state.sources.viirs,
    };
  }

  function applyParams(params: LayerParams): void {
    // First, since any of the steps below may start the swipe.
    if (typeof params.split === 'number') {
      state.split = clamp(params.split / 100, 0, 1);
      state.splitFromLink = state.split !== DEFAULT_SPLIT;
    }
    days.operations.setSources(params);
    if (EDGES.every((name) => params[name] != null)) {
      const edge = (name: keyof Box) => Number(params[name]) / BOX_PARAM_SCALE;
      setBox({ west: edge('west'), south: edge('south'), east: edge('east'), north: edge('north') });
    }
    days.operations.setMode(String(params.mode));
    if ('a' in params || 'b' in params) days.restorePins(params);
    days.display();
  }

  /** Lets go of the days of the box, and of all work for them. */
  function forgetDays(): void {
    search.cancel();
    state.searching = false;
    days.forgetPreview();
    thumbnails.clear();
    state.resetResults();
  }

  async function searchDays(box: Box): Promise<void> {
    const { signal, finish } = search.start();
    state.searching = true;
    notify();
    try {
      const results = await source.searchHls({ box, now: now(), signal });
      if (signal.aborted) return;
      Object.assign(state, { results, searchError: null });
      if (results.errors.length === 0) state.lastUpdate = now();
      days.onResults();
    } catch (error) {
      if (signal.aborted) return;
      state.searchError = messageOf(error) || 'Imagery catalog unavailable';
    }
    finish();
    state.searching = false;
    days.display();
    notify();
  }

  function refuseBox(message: string, fitTarget: LatLon | null = null): false {
    state.boxError = message;
    state.fitTarget = fitTarget;
    notify();
    return false;
  }

  /** A refused box leaves the present one as it is. */
  function setBox(given: Box): boolean {
    const verdict = validateImageryBox(given);
    if (!verdict.ok) return refuseBox(verdict.message, fitTargetOf(given));
    const { box } = verdict;
    Object.assign(state, { boxError: null, fitTarget: null, notice: null });
    // After a failed search, the same box is how the user tries again.
    const hasAllDays = state.results.candidates.length > 0 && state.results.errors.length === 0;
    const isKnown = state.box && isSameBox(box, state.box) && (state.searching || hasAllDays);
    if (!isKnown) {
      forgetDays();
      state.box = box;
      days.display();
      if (state.enabled) void searchDays(box);
    }
    publish(...EDGES);
    notify();
    return true;
  }

  function disable(): void {
    state.enabled = false;
    forgetDays();
    stopTool?.();
    state.toolActive = false;
    placement.apply();
    notify();
  }

  const layer = {
    id: RECENT_IMAGERY_LAYER_ID,
    name: RECENT_IMAGERY_NAME,
    icon: '🛰',
    source: 'NASA GIBS · HLS + VIIRS',
    updateInterval: 0,
    maxRetryInterval: 60_000,
    init(viewer) {
      placement.viewer = viewer;
    },
    enable(viewer) {
      placement.viewer = viewer;
      state.enabled = true;
      days.display();
      if (state.box) void searchDays(state.box);
      else notify();
    },
    /** Only after an outage: the data manager calls it until there is no error any more. */
    async update() {
      if (!state.enabled || !state.box || state.searching) return;
      if (thumbnails.haveAllFailed()) {
        thumbnails.clear();
        days.display();
      }
      if (state.searchFailure()) await searchDays(state.box);
    },
    disable,
    destroy() {
      disable();
      listeners.clear();
      placement.destroy();
      dataManager = null;
    },
    getParams,
    setParams(params: LayerParams) {
      applyingParams = true;
      try {
        applyParams(params);
      } finally {
        applyingParams = false;
      }
      notify();
      return true;
    },
    getStats() {
      const error = placement.error();
      return {
        count: state.visibleDays().length,
        lastUpdate: state.lastUpdate,
        loading: state.searching,
        error,
        ...(!state.box && !error && { status: 'idle', statusMessage: 'Select a box or use the view' }),
      };
    },
    getRowControls: () => ({
      chips: SOURCE_CHIPS.map((chip) => {
        const active = state.sources[chip.id];
        return { ...chip, active, params: { [chip.id]: !active } };
      }),
    }),
    setRowControlsListener(listener) {
      rowListener = listener;
    },
    attachDataManager(manager) {
      dataManager = manager;
    },
    attachMapStackController: (controller) => placement.attachMapStackController(controller),
  } satisfies DataLayer;

  return {
    ...layer,
    ...days.operations,
    attachTileset: (tileset: Cesium3DTileset | null) => placement.attachTileset(tileset),
    setSplit: (value: number) => placement.setSplit(value),
    swapSides: () => placement.swapSides(),
    setAlpha: (value: number) => placement.setAlpha(value),
    /** The handler stops the box tool. */
    setToolHandler(handler: (() => void) | null): void {
      stopTool = handler;
    },
    setToolActive(active: boolean): void {
      if (active === state.toolActive) return;
      state.toolActive = active;
      // A refusal without a box to zoom to, such as that the pointer was busy, is out of date now.
      if (active && !state.fitTarget) state.boxError = null;
      notify();
    },
    setBox,
    reportBoxRefusal(message: string, box?: Box): void {
      refuseBox(message, box && fitTargetOf(box));
    },
    useCurrentView(viewer: GlobeViewer | null = placement.viewer): boolean {
      const box = viewer && boxOfView(viewer);
      if (!box) return refuseBox('Point the camera at the ground to use the view');
      // Its size comes first: a view from far out also takes in a pole or the date line.
      const unwrapped = { ...box, east: box.east < box.west ? box.east + 360 : box.east };
      if (largerSideKm(unwrapped) <= MAX_IMAGERY_BOX_KM) return setBox(box);
      return refuseBox(tooLargeText('View', unwrapped), viewCenterOnGround(viewer) ?? boxCentre(unwrapped));
    },
    boxFromPinAt(lon: number, lat: number): boolean {
      const box = boxAroundPoint(lon, lat, PIN_BOX_KM);
      return box ? setBox(box) : refuseBox('That point cannot anchor a box');
    },
    /** The height of the flight in metres, if there is a refused box to fly to. */
    zoomToFit(): number | null {
      const [{ fitTarget }, { viewer }] = [state, placement];
      return (fitTarget && viewer && navigation.order('location', () => flyToFit(viewer, fitTarget))) || null;
    },
    clear(): void {
      forgetDays();
      stopTool?.();
      Object.assign(state, { box: null, boxError: null, fitTarget: null, pins: { a: null, b: null } });
      Object.assign(state, { split: DEFAULT_SPLIT, swapped: false, alpha: 1, notice: 'Box and images cleared' });
      placement.apply();
      publish(...EDGES, 'a', 'b', 'split');
      notify();
    },
    getSnapshot,
    subscribe: (listener: (snapshot: RecentImagerySnapshot, kind: ChangeKind) => void) =>
      listeners.add((change) => listener(...change)),
    diagnostics: () => ({
      ...placement.diagnostics(),
      mode: state.mode,
      pins: { ...state.pins },
      preview: state.previewKey,
      shown: state.shown(),
      pending: state.pending?.key,
      following: state.followingKey,
      splitFromLink: state.splitFromLink,
      thumbnails: thumbnails.stats(),
    }),
  };
}

/** Only a box that is too large can be helped by zooming in. */
function fitTargetOf(box: Box): LatLon | null {
  const verdict = validateImageryBox(box);
  return !verdict.ok && verdict.reason === 'too-large' ? boxCentre(box) : null;
}
