import type { MapTileClient } from '../../../../app/vectorTiles/mapTileClient.ts';
import {
  type Bounds,
  clipPolylineToBounds,
  type Tile,
  tileBounds,
  tilesForBounds,
} from '../../../../app/vectorTiles/tileMaths.ts';
import type { TrafficRoad, ViewBounds } from './trafficRoad.ts';

const MAX_DETAIL_TILES = 16;

export interface OsmRoads {
  readonly roads: readonly TrafficRoad[];
  readonly partial: boolean;
  /** Local roads were fetched for less than the whole box. */
  readonly detailLimited: boolean;
}

export interface OsmRoadOptions {
  majorOnly?: boolean;
  signal?: AbortSignal;
  /** Hears of each tile's roads as they arrive. */
  onTile?(roads: readonly TrafficRoad[]): void;
}

/** Its message is for the user. */
export class RoadRequestError extends Error {
  override readonly name = 'RoadRequestError';
  readonly retryable: boolean;

  constructor(message: string, cause?: unknown) {
    super(message, { cause });
    this.retryable = (cause as { retryable?: boolean } | undefined)?.retryable !== false;
  }
}

export function roadTilesError(cause: unknown): RoadRequestError {
  if (cause instanceof RoadRequestError) return cause;
  const { status, name } = (cause ?? {}) as { status?: number | null; name?: string };
  if (status === 429) return new RoadRequestError('OpenFreeMap tiles rate-limited', cause);
  if (status === 504 || name === 'TimeoutError') return new RoadRequestError('OpenFreeMap tiles timed out', cause);
  return new RoadRequestError(`OpenFreeMap tiles unavailable${status ? ` (HTTP ${status})` : ''}`, cause);
}

/** Local roads near the camera, and the major ones beyond. */
export async function fetchOsmRoads(
  mapTiles: MapTileClient,
  bounds: ViewBounds,
  { majorOnly = false, signal, onTile }: OsmRoadOptions,
): Promise<OsmRoads> {
  const { coverage } = bounds;
  if (!coverage) {
    const area = majorOnly ? bounds : shrinkToDetailTiles(bounds);
    const { tiles, partial } = await mapTiles.fetchBounds(area, {
      zoom: majorOnly ? 12 : 14,
      signal,
      onTile: ({ roads }) => onTile?.(clipRoads(roads, [area])),
    });
    return { roads: tiles.flatMap(({ roads }) => clipRoads(roads, [area])), partial, detailLimited: area !== bounds };
  }

  const fetchTiles = (zoom: number, tiles: readonly Tile[], isReported: boolean) =>
    mapTiles.fetchBounds(bounds, { zoom, tiles, signal, onTile: ({ roads }) => isReported && onTile?.(roads) });
  const [detail, coarse] = await Promise.all([
    fetchTiles(14, majorOnly ? [] : coverage.detail, true).catch((error: unknown) => {
      if (signal?.aborted || !roadTilesError(error).retryable) throw error;
      return { tiles: [], loadedTiles: [], partial: true };
    }),
    fetchTiles(12, coverage.coarse, majorOnly),
  ]);
  const majorRoads = coarse.tiles.flatMap(({ roads }): TrafficRoad[] => roads);
  return {
    roads: [...detail.tiles.flatMap(({ roads }) => roads), ...detail.loadedTiles.reduce(subtractTile, majorRoads)],
    partial: coarse.partial || detail.partial,
    detailLimited: false,
  };
}

function subtractTile(roads: readonly TrafficRoad[], { z, x, y }: Tile): TrafficRoad[] {
  const { south, west, north, east } = tileBounds(z, x, y);
  const around = [
    { south: -85, north: 85, west: -180, east: west },
    { south: -85, north: 85, west: east, east: 180 },
    { south: -85, north: south, west, east },
    { south: north, north: 85, west, east },
  ];
  const isClear = ({ coordinates: points }: TrafficRoad) =>
    points.every((point) => point[0] <= west) ||
    points.every((point) => point[0] >= east) ||
    points.every((point) => point[1] <= south) ||
    points.every((point) => point[1] >= north);
  return roads.flatMap((road) => (isClear(road) ? road : clipRoads([road], around)));
}

function clipRoads(roads: readonly TrafficRoad[], areas: readonly Bounds[]): TrafficRoad[] {
  return roads.flatMap((road) =>
    areas
      .flatMap((area) => clipPolylineToBounds(road.coordinates, area))
      .map((coordinates) => ({ ...road, coordinates })),
  );
}

function shrinkToDetailTiles(bounds: Bounds): Bounds {
  if (tilesForBounds(bounds, 14, { maxTiles: MAX_DETAIL_TILES + 1 }).length <= MAX_DETAIL_TILES) return bounds;
  const { south, west, north, east } = bounds;
  const [lat, lon] = [(north - south) * 0.05, (east - west) * 0.05];
  return shrinkToDetailTiles({ south: south + lat, west: west + lon, north: north - lat, east: east - lon });
}
