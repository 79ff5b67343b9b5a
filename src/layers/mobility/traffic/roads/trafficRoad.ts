import type { LonLat } from '../../../../../contract/geo.ts';
import type { RoadType } from '../../../../app/vectorTiles/mapTileDecoders.ts';
import type { Bounds, Tile } from '../../../../app/vectorTiles/tileMaths.ts';

export interface RoadFlow {
  /** From 0, standing, to 1, free flow. */
  readonly level: number;
  readonly closure: boolean;
}

/** A road of OpenStreetMap, a stretch of one, or a line of TomTom's flow. */
export interface TrafficRoad {
  readonly coordinates: readonly LonLat[];
  readonly type: RoadType;
  /** 1 along the points, -1 against them, 0 both ways. */
  readonly oneway: -1 | 0 | 1;
  readonly ramp?: boolean;
  /** Only TomTom's own roads carry it. */
  readonly flow?: RoadFlow;
  /** No flow covers this stretch, so it is never matched. */
  readonly simulatedOnly?: boolean;
  readonly densityWeight?: number;
}

/** The tiles that a view needs, the nearest first. */
export interface ViewCoverage {
  readonly rangeKm: number;
  /** At zoom 12. */
  readonly coarse: readonly Tile[];
  /** At zoom 14; none when the camera is too high for local roads. */
  readonly detail: readonly Tile[];
  /** Names the tiles. */
  readonly key: string;
  /** Names the camera's pose. */
  readonly viewKey: string;
}

export interface ViewBounds extends Bounds {
  readonly coverage?: ViewCoverage;
}

export const ROAD_MODES = ['tomtom', 'osm', 'hybrid'] as const;
export type RoadMode = (typeof ROAD_MODES)[number];

export const ROAD_SOURCE_LABELS: Readonly<Record<RoadMode, string>> = {
  tomtom: 'TomTom',
  osm: 'OpenStreetMap',
  hybrid: 'TomTom + OpenStreetMap',
};

export function normalizeRoadMode(text: unknown): RoadMode | null {
  return ROAD_MODES.find((mode) => mode === text) ?? null;
}

export function effectiveRoadMode(requested: RoadMode | null, hasKey: boolean): RoadMode {
  return hasKey ? (requested ?? 'hybrid') : 'osm';
}
