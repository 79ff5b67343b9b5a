import type { ChangeOrigin, DataLayer, LayerParams, LayerStats } from '../../../data/dataLayer.ts';
import type { DetectableObject, DetectionRequest } from '../../../data/layerHooks.ts';
import { isExplicitLayerStateOrigin } from '../../../data/layerState/registry.ts';
import { clamp } from '../../../lib/clamp.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { evenSample } from '../evenSample.ts';
import { watchVisualStyle } from '../visualStyle.ts';
import { RoadCache } from './loading/roadCache.ts';
import { normalizeRoadMode } from './roads/trafficRoad.ts';
import { trafficRowControls, trafficStats } from './trafficRow.ts';
import { TrafficSession, type TrafficSessionOptions } from './trafficSession.ts';
import type { TrafficParams, TrafficState } from './trafficState.ts';

export interface TrafficLayerOptions extends Omit<TrafficSessionOptions, 'state' | 'cache'> {
  /** The page's query, whose `trafficRoads` fixes the road mode until somebody chooses another. */
  search?: string;
  /** Tells when the user's keys have changed. */
  eventTarget?: EventTarget;
}

/** Dots that drive along the roads in view, at the pace of TomTom's live flow where there is a key. */
export function createTrafficLayer({
  search = globalThis.location?.search,
  eventTarget = globalThis.window,
  ...options
}: TrafficLayerOptions) {
  const { source } = options;
  let roadModeOfUrl = normalizeRoadMode(new URLSearchParams(search).get('trafficRoads'));
  const params: TrafficParams = {
    roadMode: roadModeOfUrl,
    densityScale: 1,
    speedScale: 1,
    uncoveredRoads: 'sim',
    jamViz: 'density',
    presetDots: 'on',
  };
  const state: TrafficState = { params, stylePreset: 'normal', flowStatus: 'unknown' };
  const cache = new RoadCache();
  let initialised: Lifetime | null = null;
  let session: TrafficSession | null = null;

  function setParams(next: LayerParams, { origin }: { origin?: ChangeOrigin } = {}): void {
    const before = { ...params };
    if (next.roadMode === null || normalizeRoadMode(next.roadMode)) {
      if (isExplicitLayerStateOrigin(origin)) roadModeOfUrl = null;
      params.roadMode = roadModeOfUrl ?? normalizeRoadMode(next.roadMode);
    }
    const oneOf = <Value>(given: unknown, ...values: Value[]) => values.find((value) => value === given);
    if (Number.isFinite(next.densityScale)) params.densityScale = clamp(Number(next.densityScale), 0.2, 2.5);
    if (Number.isFinite(next.speedScale)) params.speedScale = clamp(Number(next.speedScale), 0.3, 3);
    params.uncoveredRoads = oneOf(next.uncoveredRoads, 'sim', 'hide') ?? params.uncoveredRoads;
    params.jamViz = oneOf(next.jamViz, 'none', 'density', 'heatline', 'both') ?? params.jamViz;
    params.presetDots = oneOf(next.presetDots, 'on', 'off') ?? params.presetDots;

    if (params.roadMode !== before.roadMode) {
      session?.painter.clear();
      session?.reload();
    } else if (JSON.stringify(params) !== JSON.stringify(before)) {
      session?.painter.repaint('Density');
    }
  }

  function getDetectableObjects(request?: DetectionRequest): DetectableObject[] {
    const lanes = [...(session?.painter.population.lanes.values() ?? [])];
    const dots = lanes.flatMap(({ dots, bucket }) => dots.map((dot) => ({ dot, bucket })));
    return evenSample(dots, request).map(({ dot, bucket }) => ({
      position: dot.point.position,
      id: `VEH-${String(dot.id).padStart(4, '0')}`,
      type: 'VEH',
      ...(state.flowStatus === 'live' && { tier: bucket === 'sim' ? 'veh_nodata' : `veh_${bucket}` }),
    }));
  }

  function disable(): void {
    session?.destroy();
    session = null;
  }

  const layer = {
    id: 'traffic',
    name: 'Street Traffic',
    icon: '🚗',
    source: 'OpenStreetMap / TomTom',
    updateInterval: 0,

    init() {
      initialised = new Lifetime();
      watchVisualStyle(initialised, (style) => {
        state.stylePreset = style;
        session?.painter.repaint('Style');
      });
      initialised.listen(eventTarget, 'zlm:keys-updated', () => {
        state.flowStatus = 'unknown';
        session?.reload();
      });
      console.info('[Data:Traffic] Initialized');
    },
    enable(viewer) {
      session ??= new TrafficSession(viewer, { ...options, state, cache });
    },
    disable,
    destroy() {
      disable();
      initialised?.destroy();
      cache.clear();
      source.resetFlowTileCache();
    },

    /** The roads on the way to another city would be gone before they had loaded. */
    beginWorldJump: () => session?.setPaused(true),
    endWorldJump: () => session?.setPaused(false),

    setParams,
    getParams: () => ({ ...params }),
    getRowControls: () => trafficRowControls(state),
    getStats: (): LayerStats => ({
      ...trafficStats(state, session),
      tilesFetched: source.getFlowSessionStats().tilesFetched,
    }),
    getDetectableObjects,
  } satisfies DataLayer;

  return {
    ...layer,
    /** For the browser's console. */
    getLoadingDiagnostics: () => ({
      fetching: session?.load?.isFetching ?? false,
      surfaceRefining: session?.load?.stages.isRefining ?? false,
      populationPending: session?.painter.population.isPopulating ?? false,
      heightPending: session?.painter.population.isEasing ?? false,
      lastPaintStage: session?.painter.lastStage ?? null,
      lanes: [...(session?.painter.population.lanes.values() ?? [])],
    }),
  };
}
