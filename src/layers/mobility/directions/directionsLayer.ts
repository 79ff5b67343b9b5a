import { type Cartesian2, Cartographic, ScreenSpaceEventHandler, ScreenSpaceEventType } from '@cesium/engine';
import type { LatLon } from '../../../../contract/geo.ts';
import { messageOf } from '../../../../contract/messageOf.ts';
import type { DataLayer, LayerParams } from '../../../data/dataLayer.ts';
import type { LayerShellServices } from '../../../data/layerHooks.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { DataManager } from '../../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { latLonOf } from '../../../engine/inDegrees.ts';
import { pickDrawnPosition } from '../../../engine/scenePicks.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { NewestRequest } from '../../../lib/newestRequest.ts';
import type { PointerLease } from '../../../overlay/picking/pointerOwnership.ts';
import { scenePointAt } from '../../../overlay/styleLens.ts';
import { isPickedWorldPosition } from '../../../places/view/screenPicks.ts';
import { type DirectionsSnapshot, directionsRowControls, directionsStats, type RouteEnd } from './directionsRow.ts';
import { drawMarker, RouteDrawing, type RouteDrawingServices, STEP_ID_PREFIX } from './routeDrawing.ts';
import { normalizeRoute, type RouteMode, type RouteRecord, type RouteSource } from './routeSource.ts';
import { pointerBlockedMessage, ROUTE_MODES } from './routeTexts.ts';
import { flyDirectionsRoute } from './routeTour.ts';

const DIRECTIONS_ID = 'directions';
const DIRECTIONS_NAME = 'Directions';
const ROUTE_TIMEOUT_MS = 15_000;

export interface DirectionsLayerOptions
  extends RouteDrawingServices,
    Pick<LayerServices, 'clicks' | 'pointer' | 'navigation'> {
  source: RouteSource;
}

/** A route from A to B, with its turns. All of it is driven from the layer's row in the data panel. */
export function createDirectionsLayer({ source, clicks, pointer, ...services }: DirectionsLayerOptions) {
  const state: DirectionsSnapshot = {
    mode: 'car',
    armed: null,
    a: null,
    b: null,
    status: 'idle',
    error: null,
    route: null,
    lastUpdate: null,
    selectedStep: null,
    flightStep: null,
    pointerBlocked: false,
  };
  let shown: { viewer: GlobeViewer; on: Lifetime } | null = null;
  const request = new NewestRequest();
  let drawing: RouteDrawing | null = null;
  let stopFlight: ((reason: string) => void) | null = null;
  let lease: PointerLease | null = null;
  let shell: LayerShellServices | null = null;
  let dataManager: DataManager | null = null;
  let rowListener: (() => void) | null = null;

  function notify(): void {
    rowListener?.();
    dataManager?.refreshLayerStats();
    services.render.governorRequestRender('directions-params');
  }

  function armEndpoint(end: RouteEnd | null): void {
    state.armed = null;
    state.pointerBlocked = false;
    if (!end || !shown) return void pointer.releasePointer(lease);
    if (!pointer.isLeaseCurrent(lease)) lease = pointer.claimPointer(DIRECTIONS_ID, DIRECTIONS_NAME);
    if (lease) {
      state.armed = end;
      selectStep(null);
    } else {
      state.pointerBlocked = true;
      shell?.showToast?.(pointerBlockedMessage(pointer.pointerOwner(), pointer.pointerOwnerName(), end));
    }
  }

  function placeEndpoint(end: RouteEnd, place: LatLon): boolean {
    if (!shown || !Number.isFinite(place.lat + place.lon)) return false;
    state.armed = null;
    state.pointerBlocked = false;
    // The other listeners of this click must still find the pointer taken.
    shown.on.timeout(() => state.armed || pointer.releasePointer(lease), 0);
    setEnd(end, { lat: place.lat, lon: place.lon });
    void reroute();
    notify();
    return true;
  }

  function setEnd(end: RouteEnd, place: LatLon | null): void {
    state[end] = place;
    if (shown) drawMarker(shown.viewer, end, place);
  }

  function selectStep(index: number | null): void {
    state.selectedStep = drawing?.selectStep(index) ?? null;
  }

  function showRoute(route: RouteRecord | null, error: string | null = null): void {
    drawing?.destroy();
    drawing = route && shown && new RouteDrawing(shown.viewer, route, services);
    Object.assign(state, { route, error, selectedStep: null, status: route ? 'ready' : error ? 'error' : 'idle' });
    if (route) state.lastUpdate = Date.now();
  }

  async function reroute(): Promise<void> {
    const { mode, a, b } = state;
    if (!a || !b) return;
    stopFlight?.('directions-reroute');
    const { signal } = request.start();
    Object.assign(state, { status: 'routing', error: null });
    const withinLimit = AbortSignal.any([signal, AbortSignal.timeout(ROUTE_TIMEOUT_MS)]);
    const [route, error] = await findRoute(source, { mode, a, b }, withinLimit);
    if (signal.aborted) return;
    showRoute(route, error);
    notify();
  }

  function fly(): void {
    if (!shown || !state.route) return;
    stopFlight?.('directions-refly');
    stopFlight = flyDirectionsRoute(shown.viewer, state.route, {
      ...services,
      onStep(step) {
        if (step === null) stopFlight = null;
        if (step === state.flightStep) return;
        state.flightStep = step;
        notify();
      },
    });
  }

  function clearDirections(): void {
    request.cancel();
    stopFlight?.('directions-clear');
    armEndpoint(null);
    setEnd('a', null);
    setEnd('b', null);
    showRoute(null);
    services.render.governorRequestRender('directions-clear');
  }

  function setParams(params: LayerParams = {}): boolean {
    const mode = 'mode' in params ? String(params.mode).toLowerCase() : state.mode;
    if (!Object.hasOwn(ROUTE_MODES, mode)) return false;
    const { a, b } = params.clear === true ? { a: null, b: null } : state;
    const isSwapped = params.swap === true && a !== null && b !== null;
    // After a failure the chosen mode is the user's way to try again.
    const isChanged = isSwapped || mode !== state.mode || ('mode' in params && state.status === 'error');
    if (params.clear === true) clearDirections();
    state.mode = mode as RouteMode;
    if ('arm' in params) armEndpoint(params.arm === 'a' || params.arm === 'b' ? params.arm : null);
    if (isSwapped) {
      setEnd('a', b);
      setEnd('b', a);
    }
    if (isChanged) void reroute();
    if ('step' in params) selectStep(typeof params.step === 'number' ? params.step : null);
    if (params.fly === true) fly();
    else if (params.fly === false) stopFlight?.('directions-stop');
    notify();
    return true;
  }

  function enable(viewer: GlobeViewer): void {
    disable();
    const on = new Lifetime();
    shown = { viewer, on };

    // The shared click listener is silent while anybody holds the pointer, as we do while an end is armed.
    const placing = new ScreenSpaceEventHandler(viewer.scene.canvas);
    placing.setInputAction(({ position }: ScreenSpaceEventHandler.PositionedEvent) => {
      const place = state.armed && pointer.isLeaseCurrent(lease) && pickGlobePoint(viewer, position);
      if (place) placeEndpoint(state.armed!, place);
    }, ScreenSpaceEventType.LEFT_CLICK);
    on.add(() => placing.destroy());

    const deselect = () => state.selectedStep !== null && setParams({ step: null });
    on.add(
      clicks.listenForGlobeClicks(viewer, {
        layerId: DIRECTIONS_ID,
        owns: (id) => id.startsWith('directions:'),
        onClick: ({ id }) =>
          id?.startsWith(STEP_ID_PREFIX) ? setParams({ step: Number(id.slice(STEP_ID_PREFIX.length)) }) : deselect(),
        onGroundClick: deselect,
        onOtherClick: deselect,
      }),
    );
    on.listen(document, 'keydown', ({ key }) => key === 'Escape' && deselect());
    // Heard before the panel that holds the focus, which would close and keep the key to itself.
    on.listen(
      document,
      'keydown',
      (event) => {
        if (event.key !== 'Escape' || !(stopFlight || state.armed)) return;
        event.preventDefault();
        event.stopImmediatePropagation();
        setParams(stopFlight ? { fly: false } : { arm: null });
      },
      { capture: true },
    );
  }

  function disable(): void {
    if (!shown) return;
    clearDirections();
    shown.on.destroy();
    shown = null;
  }

  const layer = {
    id: DIRECTIONS_ID,
    name: DIRECTIONS_NAME,
    icon: '🧭',
    source: 'OSM routing',
    updateInterval: 0,

    init: () => console.info('[Data:Directions] Initialized'),
    enable,
    disable,
    destroy: disable,
    setParams,
    getParams: () => ({ mode: state.mode }),
    getStats: () => directionsStats(state),
    getRowControls: () => directionsRowControls(state),
    setRowControlsListener(listener) {
      rowListener = listener;
    },
    attachDataManager(manager) {
      dataManager = manager;
    },
    attachShellServices(next) {
      shell = next;
    },
  } satisfies DataLayer;
  return { ...layer, placeEndpoint };
}

async function findRoute(
  source: RouteSource,
  ends: Parameters<RouteSource['getRoute']>[0],
  signal: AbortSignal,
): Promise<[route: RouteRecord | null, error: string | null]> {
  try {
    const answer = await source.getRoute(ends, { signal });
    const route = normalizeRoute(answer, ends.mode);
    if (route) return [route, null];
    const hasNoWay = !answer.error || answer.error === 'no route found';
    return [null, hasNoWay ? 'No route found between A and B' : `Routing failed: ${answer.error}`];
  } catch (error) {
    if (signal.aborted) return [null, 'Routing timed out'];
    // That is how `fetch` reports a failed connection.
    if (error instanceof TypeError) return [null, 'Routing unavailable — no response from the routing service'];
    return [null, messageOf(error) || 'Routing unavailable'];
  }
}

function pickGlobePoint({ scene, camera }: GlobeViewer, seen: Cartesian2): LatLon | null {
  const point = scenePointAt(scene, seen);
  const position = [pickDrawnPosition(scene, point), camera.pickEllipsoid(point)].find(isPickedWorldPosition);
  return position ? latLonOf(Cartographic.fromCartesian(position)) : null;
}
