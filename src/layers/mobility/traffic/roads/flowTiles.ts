import { VectorTile, type VectorTileFeature } from '@mapbox/vector-tile';
import Pbf from 'pbf';
import type { LonLat } from '../../../../../contract/geo.ts';
import { defaultFetch, keyRefusalIn } from '../../../../app/sources/liveSource.ts';
import type { RoadType } from '../../../../app/vectorTiles/mapTileDecoders.ts';
import { clipPolylineToBounds, tileBounds } from '../../../../app/vectorTiles/tileMaths.ts';
import { createVectorTileSource } from '../../../../app/vectorTiles/vectorTileSource.ts';
import { clamp } from '../../../../lib/clamp.ts';
import type { RoadFlow, TrafficRoad, ViewBounds } from './trafficRoad.ts';

/** One line of TomTom's flow. It holds for the direction of its points alone, whatever its coverage says. */
export interface FlowSegment extends RoadFlow {
  readonly coords: readonly LonLat[];
  readonly roadType: string;
  readonly roadCategory: string | null;
}

const TOMTOM_FLOW_LAYER = 'Traffic flow';
export const TOMTOM_ROAD_CLASS: ReadonlyMap<string, RoadType> = new Map([
  ['Motorway', 'motorway'],
  ['International road', 'trunk'],
  ['Major road', 'primary'],
  ['Secondary road', 'secondary'],
  ['Connecting road', 'tertiary'],
  ['Major local road', 'tertiary'],
  ['Local road', 'residential'],
  ['Minor local road', 'residential'],
]);
const ROAD_CATEGORIES = new Set(['motorway', 'trunk', 'primary', 'secondary', 'tertiary', 'street']);

export const FLOW_TTL_MS = 120_000;

/** TomTom refused the key. The message is the server's, for the user. */
export class FlowKeyError extends Error {
  override readonly name = 'FlowKeyError';
}

export function createFlowTileClient({ fetchImpl = defaultFetch }: { fetchImpl?: typeof fetch } = {}) {
  const tiles = createVectorTileSource({
    template: '/api/tomtom/flow/{z}/{x}/{y}.pbf',
    // Only for the check of the template: being relative, it leads to the page's own server.
    allowedOrigin: 'http://127.0.0.1',
    ttlMs: FLOW_TTL_MS,
    async fetchImpl(...request) {
      const response = await fetchImpl(...request);
      const refusal = response.status === 503 && keyRefusalIn(await response.json().catch(() => null));
      if (refusal) throw new FlowKeyError(refusal);
      return response;
    },
    decode: (bytes, z, x, y) =>
      clipSegments(decodeFlowTile(bytes, z, x, y).filter(isFlowRoadAccepted), tileBounds(z, x, y)),
  });
  let partial = false;

  async function fetchFlowDetail(
    bounds: ViewBounds,
    { signal, zoom = 12 }: { signal?: AbortSignal; zoom?: number } = {},
  ) {
    const answer = await tiles.fetchBounds(bounds, { zoom, signal, tiles: bounds.coverage?.coarse });
    partial = answer.partial;
    return { segments: bounds.coverage ? answer.tiles.flat() : clipSegments(answer.tiles.flat(), bounds), partial };
  }

  return {
    fetchFlowDetail,
    fetchFlowForBounds: async (...args: Parameters<typeof fetchFlowDetail>) =>
      (await fetchFlowDetail(...args)).segments,
    getFlowSessionStats: () => ({ ...tiles.getStats(), partial }),
    resetFlowTileCache: () => tiles.clear(),
  };
}

function decodeFlowTile(bytes: Uint8Array, z: number, x: number, y: number): FlowSegment[] {
  try {
    const layer = new VectorTile(new Pbf(bytes)).layers[TOMTOM_FLOW_LAYER];
    return Array.from({ length: layer?.length ?? 0 }, (_, index) => segmentsOf(layer!.feature(index), z, x, y)).flat();
  } catch (cause) {
    throw new Error('Malformed TomTom flow tile', { cause });
  }
}

function isFlowRoadAccepted({ roadType, roadCategory }: FlowSegment): boolean {
  return TOMTOM_ROAD_CLASS.has(roadType) && (!roadCategory || ROAD_CATEGORIES.has(roadCategory));
}

export function flowRoadsFromSegments(segments: readonly FlowSegment[]): TrafficRoad[] {
  return segments.filter(isFlowRoadAccepted).map(({ coords, roadType, level, closure }) => ({
    coordinates: coords,
    type: TOMTOM_ROAD_CLASS.get(roadType)!,
    oneway: 1,
    flow: { level, closure },
  }));
}

function segmentsOf(feature: VectorTileFeature, z: number, x: number, y: number): FlowSegment[] {
  const { traffic_level: level, road_closure: closed, road_type: type, road_category: category } = feature.properties;
  const closure = closed === true || closed === 'true';
  if (!closure && !Number.isFinite(level)) return [];
  return linesOf(feature, z, x, y)
    .filter((coords) => coords.length >= 2)
    .map((coords) => ({
      coords,
      level: clamp(Number(level) || 0, 0, 1),
      closure,
      roadType: typeof type === 'string' ? type : '',
      roadCategory: category === undefined ? null : String(category),
    }));
}

function linesOf(feature: VectorTileFeature, z: number, x: number, y: number): LonLat[][] {
  try {
    const { geometry } = feature.toGeoJSON(x, y, z);
    const lines =
      geometry.type === 'LineString'
        ? [geometry.coordinates]
        : geometry.type === 'MultiLineString'
          ? geometry.coordinates
          : [];
    return lines as unknown as LonLat[][];
  } catch {
    return [];
  }
}

function clipSegments(segments: readonly FlowSegment[], bounds: ViewBounds): FlowSegment[] {
  return segments.flatMap((segment) =>
    clipPolylineToBounds(segment.coords, bounds).map((coords) => ({ ...segment, coords })),
  );
}
