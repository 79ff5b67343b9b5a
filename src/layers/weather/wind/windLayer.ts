import type { LatLon } from '../../../../contract/geo.ts';
import { messageOf } from '../../../../contract/messageOf.ts';
import { isWindModel, isWindScalar } from '../../../../contract/wind.ts';
import type { DataLayer, LayerParams } from '../../../data/dataLayer.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { NewestRequest } from '../../../lib/newestRequest.ts';
import { LayerLinks } from '../layerLinks.ts';
import type { WeatherClock } from '../weatherClock.ts';
import { mapCentre } from '../weatherView.ts';
import { formatForecastTime, TOO_LOW_TEXT, type WindParams, type WindState, windRowControls } from './windCard.ts';
import { isWindSpeedUnits, type WindSnapshot } from './windField.ts';
import { showWindInspectionMarker, windReadingAt } from './windReading.ts';
import { createWindRenderer, type WindRenderer } from './windRenderer.ts';
import type { WindSource } from './windSource.ts';

export interface WindLayerOptions {
  source: WindSource;
  /** Only to say that the forecast doesn't follow it. */
  clock?: WeatherClock;
  createRendering?: typeof createWindRenderer;
}

/** The surface wind of one forecast, with temperature or pressure beneath it on request. */
export function createWindLayer({ source, clock, createRendering = createWindRenderer }: WindLayerOptions) {
  const params: WindParams = { model: 'gfs', overlay: 'none', units: 'km/h', paused: false };
  const links = new LayerLinks();
  const request = new NewestRequest();
  let on: { viewer: GlobeViewer; renderer: WindRenderer; unsubscribe?: () => void } | null = null;
  let snapshot: WindSnapshot | null = null;
  let error: string | null = null;
  /** Where the user asked for a reading. It is worked out afresh for each card, so it follows forecast and units. */
  let inspected: { place: LatLon | null; removeMarker?: () => void } | null = null;

  /** Speed is computed from the wind, and needs no field of its own. */
  const sourceOverlay = () => (isWindScalar(params.overlay) ? params.overlay : 'none');

  async function update(caller?: AbortSignal | null): Promise<boolean> {
    if (!on) return false;
    const { renderer } = on;
    const { signal, finish } = request.start(caller);
    renderer.rehome();
    links.notify();
    try {
      const answer = await source.getSnapshot({ model: params.model, overlay: sourceOverlay(), signal });
      signal.throwIfAborted();
      error = answer.reason ?? (answer.unavailable ? 'Wind unavailable' : null);
      if (!answer.unavailable) {
        snapshot = answer;
        renderer.setField(snapshot);
      }
    } catch (cause) {
      if (!signal.aborted) error = messageOf(cause) || 'Wind source unavailable';
    }
    finish();
    links.notify();
    return !signal.aborted;
  }

  function setParams({ model, overlay, units, paused, inspect }: LayerParams): void {
    const before = { ...params, sourceOverlay: sourceOverlay() };
    if (isWindModel(model)) params.model = model;
    if (overlay === 'none' || overlay === 'speed' || isWindScalar(overlay)) params.overlay = overlay;
    if (isWindSpeedUnits(units)) params.units = units;
    if (typeof paused === 'boolean') params.paused = paused;

    const isNewModel = params.model !== before.model;
    if (isNewModel) forgetForecast();
    on?.renderer.setOptions(params);
    if (sourceOverlay() !== before.sourceOverlay) request.cancel();
    const lacksData = !snapshot || (sourceOverlay() !== 'none' && snapshot.scalar?.kind !== params.overlay);
    if ((isNewModel || params.overlay !== before.overlay) && lacksData && !request.isRunning) {
      links.refresh('wind', update);
    }
    if (typeof inspect === 'boolean') setInspected(inspect);
    links.notify();
  }

  function setInspected(isWanted: boolean): void {
    inspected?.removeMarker?.();
    inspected = null;
    if (!isWanted || !on) return;
    const place = mapCentre(on.viewer);
    inspected = { place, removeMarker: place ? showWindInspectionMarker(on.viewer, place.position) : undefined };
  }

  function forgetForecast(): void {
    request.cancel();
    on?.renderer.clear();
    [snapshot, error] = [null, null];
  }

  function disable(): void {
    forgetForecast();
    setInspected(false);
    on?.renderer.destroy();
    on?.unsubscribe?.();
    on = null;
  }

  function getState(): WindState {
    const drawn = on?.renderer.getDiagnostics();
    return {
      ...params,
      snapshot,
      error,
      reading: inspected && windReadingAt(snapshot, inspected.place, params),
      loading: request.isRunning,
      preparing: drawn?.gpu.ready === false,
      isTooLow: drawn?.isTooLow ?? false,
      imageError: request.isRunning ? null : (drawn?.imageryError ?? null),
      isOnCanvas: drawn?.renderMode === 'canvas-fallback',
      reducedMotion: drawn?.reducedMotion ?? false,
      isInHistory: clock?.getState().mode === 'history',
    };
  }

  return {
    id: 'wind',
    name: 'Wind',
    icon: '🌬',
    source: 'GFS / ECMWF IFS · FORECAST',
    updateInterval: 3_600_000,

    enable(viewer) {
      disable();
      const renderer = createRendering({
        viewer,
        getHost: () => links.imageryHost(viewer),
        onStatusChange() {
          links.notify();
          links.dataManager?.refreshLayerStats();
        },
      });
      renderer.setOptions(params);
      on = { viewer, renderer, unsubscribe: clock?.subscribe(links.notify) };
    },
    update: (_viewer, { signal }) => update(signal),
    disable,
    destroy: disable,

    attachDataManager(manager) {
      links.dataManager = manager;
    },
    attachShellServices(services) {
      links.shell = services;
      on?.renderer.rehome();
    },
    setParams,
    getParams: () => ({ ...params }),
    getRowControls: () => windRowControls(getState()),
    setRowControlsListener: links.setRowControlsListener,
    getStats() {
      const { loading, preparing, isTooLow, imageError, model, overlay, paused } = getState();
      const problem = error ?? (snapshot?.overlay === overlay ? snapshot.scalarError : null) ?? imageError;
      return {
        count: snapshot?.u.length ?? 0,
        countLabel: 'Forecast',
        lastUpdate: snapshot && Date.parse(snapshot.cycle.runIso),
        loading: loading || preparing,
        ...(isTooLow && !loading && !problem && { status: 'empty', statusMessage: TOO_LOW_TEXT }),
        model: model.toUpperCase(),
        overlay,
        paused,
        stale: snapshot?.stale ?? false,
        source: model === 'ifs' ? 'ECMWF IFS' : 'NOAA GFS',
        validTime: formatForecastTime(snapshot?.cycle.validIso),
        error: problem,
      };
    },
    getDiagnostics: () => ({ ...on?.renderer.getDiagnostics() }),
    getParticleCount: () => on?.renderer.getDiagnostics().particleCount ?? 0,
  } satisfies DataLayer & Record<'getDiagnostics' | 'getParticleCount', unknown>;
}
