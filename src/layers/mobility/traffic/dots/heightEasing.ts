import { Cartesian2, Cartesian3 } from '@cesium/engine';
import type { WindowProjector } from '../../../../engine/windowProjector.ts';
import { type Lane, segmentLengths } from './dotMotion.ts';

const MAX_SCREEN_STEP_PX = 12;
const OFF_SCREEN_MPS = 120;
const SNAP_M = 0.01;

const [before, after, stepped] = [new Cartesian2(), new Cartesian2(), new Cartesian3()];

function targetOf({ road: { waypoints, direction } }: Lane, index: number): Cartesian3 {
  return waypoints[direction === 1 ? index : waypoints.length - 1 - index]!;
}

/** Lets a lane glide to its road's new heights, so that its dots don't jump. Tells where it still moves. */
export function easeHeights(lane: Lane, seconds: number, screen: WindowProjector): 'on screen' | 'off screen' | null {
  let moving: 'on screen' | 'off screen' | null = null;
  for (const [index, point] of lane.waypoints.entries()) {
    const target = targetOf(lane, index);
    const distanceM = Cartesian3.distance(point, target);
    if (distanceM < SNAP_M) continue;
    let step = Math.min(1, 12 * seconds);
    if (screen.project(point, before) && screen.isNearCanvas(before)) {
      step = stepOnScreen(point, target, step, screen);
      moving = 'on screen';
    } else {
      step = Math.min(step, (OFF_SCREEN_MPS * seconds) / distanceM);
      moving ??= 'off screen';
    }
    Cartesian3.lerp(point, target, step, point);
  }
  lane.segmentDist = segmentLengths(lane.waypoints);
  return moving;
}

function stepOnScreen(point: Cartesian3, target: Cartesian3, wanted: number, screen: WindowProjector): number {
  for (let tries = 0, step = wanted; tries < 16; tries++) {
    const isProjected = screen.project(Cartesian3.lerp(point, target, step, stepped), after);
    const movedPx = Cartesian2.distance(before, after);
    if (isProjected && movedPx <= MAX_SCREEN_STEP_PX) return step;
    step *= isProjected ? (MAX_SCREEN_STEP_PX - 0.5) / movedPx : 0.5;
  }
  return 0;
}
