/** What the layer's row in the data panel shows. */
import type { LayerStats } from '../../../data/dataLayer.ts';
import type { RowControls } from '../../../data/rowControls.ts';
import { effectiveRoadMode, ROAD_MODES, ROAD_SOURCE_LABELS, type RoadMode } from './roads/trafficRoad.ts';
import { TRAFFIC_MAX_ALTITUDE_M, type TrafficSession } from './trafficSession.ts';
import { dotProfileOf, type TrafficState } from './trafficState.ts';

const CHIPS: Readonly<Record<RoadMode, { label: string; title: string }>> = {
  tomtom: { label: 'TomTom', title: 'TomTom roads only, each with its live flow' },
  osm: { label: 'OSM', title: 'OpenStreetMap roads, with TomTom flow matched when available' },
  hybrid: { label: 'Hybrid', title: 'TomTom roads first; OpenStreetMap fills the rest, simulated' },
};

export function trafficRowControls({ params, flowStatus }: TrafficState): RowControls {
  const isLive = flowStatus === 'live';
  return {
    chips: ROAD_MODES.map((roadMode) => ({
      id: `roads-${roadMode}`,
      label: CHIPS[roadMode].label,
      title: CHIPS[roadMode].title + (isLive || roadMode === 'osm' ? '' : ' (needs a TomTom key)'),
      active: roadMode === (params.roadMode ?? effectiveRoadMode(null, isLive)),
      params: { roadMode },
    })),
  };
}

export function trafficStats(state: TrafficState, session: TrafficSession | null): LayerStats {
  const { params, flowStatus, stylePreset } = state;
  const [load, painter, population] = [session?.load, session?.painter, session?.painter.population];
  const isLive = flowStatus === 'live';
  const roadMode = effectiveRoadMode(params.roadMode, isLive);
  const roadSource = load?.roadSource ?? roadMode;
  const source = ROAD_SOURCE_LABELS[roadSource];
  const flowBuckets = population?.countBuckets() ?? { free: 0, slow: 0, jam: 0, sim: 0 };
  const count = flowBuckets.free + flowBuckets.slow + flowBuckets.jam + flowBuckets.sim;
  const flowCoveragePct = count && Math.round((100 * (count - flowBuckets.sim)) / count);
  const isLoadBusy = load && (load.isFetching || !load.flow.known || load.stages.isRefining);
  // One load follows another then, and telling of each would flicker.
  const isQuiet = session?.isCameraMoving && count > 0;
  const loading = Boolean(!isQuiet && (isLoadBusy || population?.isPopulating || population?.isEasing));
  const flow = isLive ? load?.flow : null;
  const flowError = flow?.known?.error
    ? `${flow.known.segments.length > 0 ? 'OLD FLOW' : 'SIMULATED'} — ${flow.known.error}`
    : null;

  const parts = [
    flowError ?? (isLive ? describeLiveFlow(roadSource, loading, flowCoveragePct) : describeSimulation(state)),
    (!isLive || flowError) && `Roads: ${source}`,
    !isLive && describeMissingMode(state),
    load?.stages.pending && 'Local surface still loading',
    load?.roadWarning ?? (load?.partial && 'Partial coverage'),
    load?.detailError ? 'Detailed roads unavailable' : load?.detailLimited && 'Reduced detail coverage',
  ];
  return {
    count,
    lastUpdate: painter?.lastUpdate ? (flow?.fetchedAt ?? painter.lastUpdate) : null,
    loading,
    loadingLabel: load?.roadError ? `UNAVAILABLE · ${source} · Roads unavailable` : parts.filter(Boolean).join(' · '),
    mode: isLive ? 'live' : 'sim',
    error: load?.roadError ?? load?.roadWarning ?? load?.detailError ?? flowError,
    ...(session?.isTooHigh && {
      status: 'zoom-in',
      statusMessage: `Fly below ${TRAFFIC_MAX_ALTITUDE_M / 1000} km to see traffic`,
    }),
    source,
    roadSource: source,
    roadMode,
    roadModeRequested: params.roadMode,
    roadBounds: load?.bounds ?? null,
    roadWarning: load?.roadWarning ?? null,
    detailError: load?.detailError ?? null,
    detailLimited: load?.detailLimited ?? false,
    surfaceBudgetOmitted: load?.stages.omitted ?? 0,
    surfacePending: load?.stages.pending ?? 0,
    flowCoveragePct,
    flowBuckets,
    closedRoads: population?.roads.filter(({ flow }) => flow?.closure).length ?? 0,
    heatLines: painter?.heatLines.count ?? 0,
    motion: { ...population?.motion },
    jamViz: params.jamViz,
    stylePreset,
    styleProfile: dotProfileOf(state),
  };
}

function describeLiveFlow(roadSource: RoadMode, isFetching: boolean, pct: number): string {
  const roads = `Roads: ${ROAD_SOURCE_LABELS[roadSource]}`;
  if (isFetching)
    return `Syncing flow · ${roads}${roadSource === 'osm' ? ' · Flow: TomTom · Unmatched: simulated' : ''}`;
  if (roadSource === 'tomtom')
    return `LIVE · ${roads} · ${pct > 0 ? 'Roads without flow hidden' : 'No flow roads in view'}`;
  if (roadSource === 'hybrid') return `${pct > 0 ? 'LIVE' : 'SIMULATED'} · ${roads} · Flow ${pct}%`;
  if (pct === 0) return `SIMULATED · ${roads} · Flow: TomTom (no matches)`;
  return `LIVE · ${roads} · Flow: TomTom · ${pct}% cov${pct < 100 ? ' · Unmatched: simulated' : ''}`;
}

function describeSimulation({ flowStatus }: TrafficState): string {
  return flowStatus === 'unreachable'
    ? 'SIMULATED — traffic service unreachable'
    : 'SIMULATED — add TomTom key for live';
}

function describeMissingMode({ params: { roadMode }, flowStatus }: TrafficState): string | null {
  if (roadMode !== 'tomtom' && roadMode !== 'hybrid') return null;
  if (flowStatus !== 'unreachable')
    return roadMode === 'tomtom' ? 'TomTom roads need a TomTom key' : 'Hybrid needs a TomTom key';
  return `${roadMode === 'tomtom' ? 'TomTom roads' : 'Hybrid'} unavailable while the traffic service is unreachable`;
}
