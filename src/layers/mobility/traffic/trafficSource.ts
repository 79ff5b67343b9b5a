import * as v from 'valibot';
import { fetchJson } from '../../../app/sources/fetchJson.ts';
import type { MapTileClient } from '../../../app/vectorTiles/mapTileClient.ts';
import { isValidBounds } from '../../../app/vectorTiles/tileMaths.ts';
import { raceWithAbort } from '../../../lib/abort.ts';
import { FlowIndex } from './roads/flowIndex.ts';
import { uncoveredStretches } from './roads/flowMatching.ts';
import { createFlowTileClient, type FlowSegment, flowRoadsFromSegments } from './roads/flowTiles.ts';
import {
  fetchOsmRoads,
  type OsmRoadOptions,
  type OsmRoads,
  RoadRequestError,
  roadTilesError,
} from './roads/osmRoads.ts';
import { effectiveRoadMode, type RoadMode, type TrafficRoad, type ViewBounds } from './roads/trafficRoad.ts';

/** What is known of a view's flow. */
export interface FlowSnapshot {
  readonly segments: readonly FlowSegment[];
  readonly hasKey: boolean;
  readonly partial?: boolean;
  readonly error?: string;
  readonly retryAfterMs?: number;
}

export interface RoadSnapshot extends OsmRoads {
  /** The mode by which the roads were chosen. */
  readonly roadMode: RoadMode;
  /** Whose roads they are: a hybrid view without any flow has only OpenStreetMap's. */
  readonly roadSource: RoadMode;
  /** Why OpenStreetMap's roads are missing beside TomTom's. */
  readonly roadWarning: string | null;
}

export interface RoadOptions extends OsmRoadOptions {
  /** Null chooses by whether there is a key. */
  roadMode?: RoadMode | null;
  /** Never fails: a failure stands in its `error`. */
  flowSnapshot?: Promise<FlowSnapshot>;
}

export type TrafficSource = ReturnType<typeof createTrafficSource>;

/** Tells whether the server has a TomTom key, what flows in a view, and which roads to draw there. */
export function createTrafficSource({ mapTiles, fetchImpl }: { mapTiles: MapTileClient; fetchImpl?: typeof fetch }) {
  const flow = createFlowTileClient({ fetchImpl });

  async function requestOsmRoads(bounds: ViewBounds, options: OsmRoadOptions = {}): Promise<OsmRoads> {
    if (!isValidBounds(bounds) || bounds.north - bounds.south > 10 || bounds.east - bounds.west > 10) {
      throw new TypeError('A bounded road viewport is required');
    }
    return fetchOsmRoads(mapTiles, bounds, options).catch((error: unknown) => {
      throw options.signal?.aborted ? error : roadTilesError(error);
    });
  }

  async function requestRoads(bounds: ViewBounds, options: RoadOptions = {}): Promise<RoadSnapshot> {
    const { roadMode: requested = null, flowSnapshot, signal, onTile } = options;
    const isPlain = requested === 'osm' || !flowSnapshot;
    let split = (roads: readonly TrafficRoad[]) => roads;
    const loadOsm = () => requestOsmRoads(bounds, { ...options, onTile: (roads) => onTile?.(split(roads)) });
    const early = isPlain || requested !== 'tomtom' ? loadOsm() : null;
    early?.catch(() => {}); // it is awaited below

    const known = isPlain ? null : await raceWithAbort(flowSnapshot, signal);
    const roadMode = effectiveRoadMode(requested, known?.hasKey ?? false);
    if (!known || roadMode === 'osm') {
      return { ...(await (early ?? loadOsm())), roadMode: 'osm', roadSource: 'osm', roadWarning: null };
    }
    if (roadMode === 'tomtom' && known.error) throw new RoadRequestError(known.error);

    const direct = flowRoadsFromSegments(known.segments);
    const snapshot: RoadSnapshot = {
      roads: direct,
      roadMode,
      roadSource: roadMode === 'hybrid' && direct.length === 0 ? 'osm' : roadMode,
      roadWarning: null,
      partial: known.partial ?? false,
      detailLimited: false,
    };
    if (!early) return snapshot;
    split = makeHybridSplitter(known.segments);
    onTile?.(direct);
    try {
      const osm = await early;
      return { ...snapshot, ...osm, roads: [...direct, ...split(osm.roads)], partial: snapshot.partial || osm.partial };
    } catch (error) {
      if (signal?.aborted || direct.length === 0) throw error;
      return { ...snapshot, partial: true, roadWarning: roadTilesError(error).message };
    }
  }

  return {
    ...flow,
    requestRoads,
    requestOsmRoads,
    async getStatus({ signal }: { signal?: AbortSignal } = {}) {
      const schema = v.object({ hasKey: v.boolean() });
      const options = { label: 'traffic status', schema, timeoutMs: 8_000, signal, fetchImpl };
      return (await fetchJson('/api/tomtom/status', options)).data;
    },
    prefetch: () => void mapTiles.getMetadata().catch(() => {}),
    resetFlowTileCache() {
      flow.resetFlowTileCache();
      mapTiles.clear();
    },
  };
}

/** Each road is split once, though it comes with its tile and again with the whole answer. */
function makeHybridSplitter(segments: readonly FlowSegment[]) {
  const index = new FlowIndex(segments);
  const known = new Map<TrafficRoad, TrafficRoad[]>();
  return (roads: readonly TrafficRoad[]) =>
    roads.flatMap((road) => {
      if (!known.has(road)) known.set(road, uncoveredStretches(index, road));
      return known.get(road)!;
    });
}
