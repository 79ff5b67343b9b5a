/** Joins TomTom's flow lines and OpenStreetMap's roads, which lie a few metres apart and are cut at other places. */
import type { LonLat } from '../../../../../contract/geo.ts';
import { FLOW_MATCH_MAX_DIST_M, type FlowIndex, locateAlong, type MeasuredLine } from './flowIndex.ts';
import { type FlowSegment, TOMTOM_ROAD_CLASS } from './flowTiles.ts';
import type { RoadFlow, TrafficRoad } from './trafficRoad.ts';

const FLOW_MATCH_SAMPLES = 7;
const HYBRID_SAMPLE_SPACING_M = 10;
const HYBRID_MIN_UNCOVERED_M = 40;
/** Less than usual, so that a motorway's flow doesn't swallow the street beside it. */
const HYBRID_CROSS_CLASS_MAX_DIST_M = 15;

/** The median flow along one direction of a road; null unless more than half of the samples find one. */
export function matchRoadToFlow(index: FlowIndex, coords: readonly LonLat[], direction: 1 | -1): RoadFlow | null {
  const line = index.measure(coords);
  if (!(line.lengthM > 0)) return null;
  const hits: FlowSegment[] = [];
  for (let i = 0; i < FLOW_MATCH_SAMPLES; i++) {
    const { best, ambiguous } = line.flowAt((line.lengthM * (i + 0.5)) / FLOW_MATCH_SAMPLES, direction);
    if (best && !ambiguous) hits.push(best);
  }
  if (hits.length < FLOW_MATCH_SAMPLES / 2) return null;
  const levels = hits.map(({ level }) => level).sort((a, b) => a - b);
  const level = (levels[(levels.length - 1) >> 1]! + levels[levels.length >> 1]!) / 2;
  return { level, closure: hits.some(({ closure }) => closure) };
}

/** The stretches and directions of a road that no flow covers. */
export function uncoveredStretches(index: FlowIndex, road: TrafficRoad): TrafficRoad[] {
  const line = index.measure(road.coordinates);
  if (!(line.lengthM > 0)) return [];
  const isFast = isMotorway(road.type) && !road.ramp;
  const reachM = ({ roadType }: FlowSegment) =>
    isMotorway(TOMTOM_ROAD_CLASS.get(roadType)) === isFast ? FLOW_MATCH_MAX_DIST_M : HYBRID_CROSS_CLASS_MAX_DIST_M;
  const directions = road.oneway === 0 ? ([1, -1] as const) : [road.oneway];
  const intervals = directions.map((direction) => uncoveredIntervals(line, direction, reachM));
  if (intervals.every((found) => found === 'all')) return [{ ...road, simulatedOnly: true }];

  return directions.flatMap((oneway, i) => {
    const found = intervals[i]!;
    const lines = found === 'all' ? [road.coordinates] : found.map((ends) => subPolyline(road.coordinates, line, ends));
    return lines.map((coordinates) => ({
      ...road,
      coordinates,
      oneway,
      simulatedOnly: true,
      densityWeight: 1 / directions.length,
    }));
  });
}

const isMotorway = (type?: string) => type === 'motorway' || type === 'trunk';

type Interval = readonly [fromM: number, toM: number];

function uncoveredIntervals(line: MeasuredLine, direction: number, reachM: (segment: FlowSegment) => number) {
  const samples = Math.max(2, Math.ceil(line.lengthM / HYBRID_SAMPLE_SPACING_M));
  const spacingM = line.lengthM / samples;
  const intervals: Interval[] = [];
  let start: number | null = null;
  for (let k = 0; k < samples; k++) {
    if (!line.flowAt((k + 0.5) * spacingM, direction, reachM).best) start ??= k;
    else if (start !== null) {
      intervals.push([start * spacingM, k * spacingM]);
      start = null;
    }
  }
  if (start === 0) return 'all';
  if (start !== null) intervals.push([start * spacingM, line.lengthM]);
  return intervals.filter(([from, to]) => to - from >= HYBRID_MIN_UNCOVERED_M);
}

function subPolyline(coords: readonly LonLat[], { distances }: MeasuredLine, [fromM, toM]: Interval): LonLat[] {
  const pointAt = (distanceM: number): LonLat => {
    const { index, share } = locateAlong(distances, distanceM);
    const [[lon, lat], [nextLon, nextLat]] = [coords[index]!, coords[index + 1]!];
    return [lon + (nextLon - lon) * share, lat + (nextLat - lat) * share];
  };
  return [pointAt(fromM), ...coords.filter((_, i) => distances[i]! > fromM && distances[i]! < toM), pointAt(toM)];
}
