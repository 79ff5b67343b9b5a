import { Cartesian3, type PointPrimitive } from '@cesium/engine';
import type { RoadType } from '../../../../app/vectorTiles/mapTileDecoders.ts';
import type { DotRoad } from './dotRoads.ts';
import type { CongestionBucket } from './dotStyle.ts';

export const TRAFFIC_DOT_FADE_MS = 180;
const TRAFFIC_JAM_CREEP_FACTOR = 2.2;
const STOP_CHANCE = 0.008;

/** In free flow, metres a second. */
export const TRAFFIC_SPEED_BY_CLASS: Readonly<Record<RoadType, number>> = {
  motorway: 25,
  trunk: 20,
  primary: 14,
  secondary: 11,
  tertiary: 8,
  residential: 5,
};

/** A road on the globe, with its dots. */
export interface Lane {
  road: DotRoad;
  /** In driving order. The lane's own: they glide to the road's when its heights change. */
  readonly waypoints: Cartesian3[];
  segmentDist: number[];
  readonly dots: Dot[];
  /** How many dots it should have. */
  target: number;
  isWanted: boolean;
  bucket: CongestionBucket;
  sizePx: number;
  speedFactor: number;
  /** In a jam its dots stop and go. */
  creeps: boolean;
}

export interface Dot {
  /** A dot that starts its lane again is another vehicle. */
  id: number;
  readonly point: PointPrimitive;
  readonly freeMps: number;
  bornAt: number;
  /** When it began to fade out; infinite until then. */
  retiredAt: number;
  segment: number;
  /** From the start of the segment. */
  alongM: number;
  stoppedUntil: number;
  isCreeping: boolean;
  creepUntil: number;
}

export const between = (least: number, most: number) => least + Math.random() * (most - least);

export function segmentLengths(waypoints: readonly Cartesian3[]): number[] {
  return waypoints.slice(1).map((point, i) => Math.max(0.001, Cartesian3.distance(waypoints[i]!, point)));
}

/** Where new dots stand, in metres from the lane's start: anywhere, or in a jam in platoons of four to eight. */
export function spawnDistances({ segmentDist, creeps }: Lane, count: number): number[] {
  const lengthM = segmentDist.reduce((sum, length) => sum + length, 0);
  const distances: number[] = [];
  while (distances.length < count) {
    let distanceM = between(0, lengthM);
    for (let left = creeps ? Math.floor(between(4, 9)) : 1; left > 0 && distances.length < count; left--) {
      distances.push(distanceM % lengthM);
      distanceM += between(6, 12);
    }
  }
  return distances;
}

const scratch = new Cartesian3();

/** Drives a dot on by one frame. False when it has reached the end of its lane. */
export function moveDot(dot: Dot, lane: Lane, seconds: number, now: number, speedScale: number): boolean {
  const { segmentDist, waypoints } = lane;
  const mps = dot.freeMps * lane.speedFactor * speedScale;
  let factor = now < dot.stoppedUntil ? 0 : 1;
  if (lane.creeps) {
    if (now >= dot.creepUntil) {
      dot.isCreeping = !dot.isCreeping;
      dot.creepUntil = now + (dot.isCreeping ? between(1_200, 3_000) : between(1_500, 5_000));
    }
    factor *= dot.isCreeping ? TRAFFIC_JAM_CREEP_FACTOR : 0;
  }

  const last = segmentDist.length - 1;
  dot.alongM += mps * factor * seconds;
  while (dot.segment < last && dot.alongM >= segmentDist[dot.segment]!) {
    dot.alongM -= segmentDist[dot.segment++]!;
    // Traffic lights stand near the ends of a run.
    const isNearEnd = dot.segment < 2 || dot.segment >= last - 1;
    if (seconds > 0 && isNearEnd && Math.random() < STOP_CHANCE) dot.stoppedUntil = now + between(2_000, 6_000);
  }
  const lengthM = segmentDist[dot.segment]!;
  const fadeIn = (now - dot.bornAt) / TRAFFIC_DOT_FADE_MS;
  const fadeOut = 1 - (now - dot.retiredAt) / TRAFFIC_DOT_FADE_MS;
  const endFade = dot.segment === last ? (lengthM - dot.alongM) / Math.max(1, mps * 0.25) : 1;
  dot.point.pixelSize = lane.sizePx * Math.max(0, Math.min(1, fadeIn, fadeOut, endFade));
  const share = Math.min(1, dot.alongM / lengthM);
  dot.point.position = Cartesian3.lerp(waypoints[dot.segment]!, waypoints[dot.segment + 1]!, share, scratch);
  return dot.alongM < lengthM;
}
