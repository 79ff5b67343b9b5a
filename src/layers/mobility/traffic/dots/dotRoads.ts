/** Cuts roads into short runs, one for each direction of travel, and shares the dots among them. */
import type { Cartesian3 } from '@cesium/engine';
import type { LonLat } from '../../../../../contract/geo.ts';
import type { RoadType } from '../../../../app/vectorTiles/mapTileDecoders.ts';
import { flatDistanceM } from '../../../../lib/flatEarth.ts';
import type { RoadFlow, TrafficRoad } from '../roads/trafficRoad.ts';

export const TRAFFIC_MAX_DOTS = 6_000;
const MAX_STEP_M = 150;
const MAX_RUN_M = 600;
const TRAFFIC_CHUNK_MAX_POINTS = 80;
const TRAFFIC_DOT_DENSITY_BY_CLASS: Readonly<Record<RoadType, number>> = {
  motorway: 3,
  trunk: 2.5,
  primary: 2,
  secondary: 1.5,
  tertiary: 1,
  residential: 0.5,
};

export interface DotRoad {
  readonly coords: readonly LonLat[];
  readonly type: RoadType;
  /** 1 along the points, -1 against them. */
  readonly direction: 1 | -1;
  /** The flow is the road's own; otherwise it was matched onto it. */
  readonly directFlow: boolean;
  readonly simulatedOnly: boolean;
  readonly baseDensityWeight: number;
  /** Less for roads far from the camera. */
  densityWeight: number;
  flow: RoadFlow | null;
  /** Empty until the ground under the road has been looked at. */
  waypoints: readonly Cartesian3[];
  key?: string;
}

/** What decides how many dots a road wants. */
export interface DotDemand {
  readonly heightAboveGroundM: number;
  readonly densityScale: number;
  readonly jamDensityOn: boolean;
  /** Whether roads without flow stay empty. */
  readonly hidesUncovered: boolean;
}

/** Decoded tiles are shared between loads, so their roads are cut only once. */
const parsed = new WeakMap<TrafficRoad, DotRoad[]>();

export function parseRoads(roads: readonly TrafficRoad[]): DotRoad[] {
  return roads.flatMap((road) => {
    if (!parsed.has(road)) parsed.set(road, parseRoad(road));
    return parsed.get(road)!;
  });
}

export function roadKey(road: DotRoad): string {
  road.key ??= [
    road.directFlow ? 'tomtom' : 'osm',
    road.type,
    road.direction,
    road.coords.map(([lon, lat]) => `${lon.toFixed(7)},${lat.toFixed(7)}`).join(';'),
  ].join(':');
  return road.key;
}

/** Runs overlap by one point, so that a road stays whole. */
export function splitRoadIntoRuns(points: readonly LonLat[]): LonLat[][] {
  const runs = [points.slice(0, 1)];
  let runM = 0;
  for (let i = 1; i < points.length; i++) {
    const [[lon, lat], end] = [points[i - 1]!, points[i]!];
    const lengthM = flatDistanceM(lat, lon, end[1], end[0]);
    const steps = Math.max(1, Math.ceil(lengthM / MAX_STEP_M));
    for (let step = 1; step <= steps; step++) {
      const run = runs.at(-1)!;
      if (run.length === TRAFFIC_CHUNK_MAX_POINTS || runM + lengthM / steps > MAX_RUN_M) {
        runs.push(run.slice(-1));
        runM = 0;
      }
      const share = step / steps;
      runs.at(-1)!.push(step === steps ? end : [lon + (end[0] - lon) * share, lat + (end[1] - lat) * share]);
      runM += lengthM / steps;
    }
  }
  return runs.filter((run) => run.length > 1);
}

export function visibleRoadsForAltitude(roads: readonly DotRoad[], altitudeM: number): readonly DotRoad[] {
  return altitudeM > 5_000 ? roads.filter(({ type }) => ['motorway', 'trunk', 'primary'].includes(type)) : roads;
}

export function isEmptyRoad({ flow }: DotRoad, { hidesUncovered }: Pick<DotDemand, 'hidesUncovered'>): boolean {
  return flow ? flow.closure : hidesUncovered;
}

export function computeDotCount(road: DotRoad, demand: DotDemand): number {
  if (isEmptyRoad(road, demand)) return 0;
  const { heightAboveGroundM: heightM, densityScale, jamDensityOn } = demand;
  const spacingM = heightM < 1_000 ? 30 : heightM < 3_000 ? 80 : heightM < 5_000 ? 150 : 250;
  const congestion = road.flow ? 1 / Math.max(road.flow.level, jamDensityOn ? 0.25 : 0.4) : 1;
  const factor = TRAFFIC_DOT_DENSITY_BY_CLASS[road.type] * densityScale * congestion * road.densityWeight;
  return Math.max(1, Math.floor((estimateRoadLengthM(road.coords) / spacingM) * factor));
}

export function trafficDotBudget(altitudeM: number): number {
  return Math.max(400, Math.round(TRAFFIC_MAX_DOTS * (1_000 / Math.max(1_000, altitudeM)) ** 2));
}

/** One dot for each road, the busiest first; the rest in proportion to what they want. */
export function allocateRoadDotBudgets(wanted: readonly number[], budget: number): number[] {
  const given = wanted.map(() => 0);
  const order = [...wanted.keys()].filter((i) => wanted[i]! > 0).sort((a, b) => wanted[b]! - wanted[a]!);
  for (const i of order.slice(0, budget)) given[i] = 1;
  const extra = order.reduce((sum, i) => sum + wanted[i]! - 1, 0);
  const spare = Math.min(extra, budget - order.length);
  if (spare <= 0) return given;

  const share = (i: number) => ((wanted[i]! - 1) * spare) / extra;
  let left = spare;
  for (const i of order) {
    given[i]! += Math.floor(share(i));
    left -= Math.floor(share(i));
  }
  for (const i of order.sort((a, b) => (share(b) % 1) - (share(a) % 1)).slice(0, left)) given[i]!++;
  return given;
}

/** In plain degrees, which the spacings above were tuned with. */
function estimateRoadLengthM(coords: readonly LonLat[]): number {
  let length = 0;
  for (let i = 1; i < coords.length; i++) {
    length += Math.hypot(coords[i]![0] - coords[i - 1]![0], coords[i]![1] - coords[i - 1]![1]);
  }
  return length * 111_000;
}

function parseRoad({ coordinates, type, oneway, flow, simulatedOnly = false, ...road }: TrafficRoad): DotRoad[] {
  const directions = oneway === 0 ? ([1, -1] as const) : [oneway];
  const densityWeight = road.densityWeight ?? 1 / directions.length;
  return splitRoadIntoRuns(coordinates).flatMap((coords) =>
    directions.map((direction) => ({
      coords,
      type,
      direction,
      directFlow: flow !== undefined,
      simulatedOnly,
      baseDensityWeight: densityWeight,
      densityWeight,
      flow: flow ?? null,
      waypoints: [],
    })),
  );
}
