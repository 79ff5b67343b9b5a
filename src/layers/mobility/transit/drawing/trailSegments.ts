import { Cartesian3 } from '@cesium/engine';
import { fixDistanceM } from '../playback/admission.ts';
import { isJoined, type TransitTrack } from '../playback/track.ts';
import type { TrailSegment } from './trailRenderer.ts';
import { MAX_PATH_VERTICES, pathSteps, pointsBetween, type TransitHeights } from './transitHeights.ts';

/** Below this the engine finds no direction in a line. */
const MIN_LINK_M = 0.5;

/**
 * Cuts a track into pieces of about 25 m, the newest links first, for as long as the vertices last.
 * Without `heights` the pieces lie on the ellipsoid.
 */
export function trailSegmentsOf(
  track: TransitTrack,
  heights: TransitHeights | null,
): { segments: TrailSegment[]; isCut: boolean } {
  const records = track.readAll();
  const segments: TrailSegment[] = [];
  let vertices = 0;
  let isCut = false;
  for (let index = records.length - 1; index > 0; index--) {
    const [from, to] = [records[index - 1]!, records[index]!];
    if (!isJoined(from, to) || fixDistanceM(from, to) < MIN_LINK_M) continue;
    const wanted = pathSteps(from, to);
    const room = MAX_PATH_VERTICES - vertices - 1;
    // What is yet to be driven is made coarser; the past is left out.
    const steps = to.t > track.displayT ? Math.max(1, Math.min(wanted, room >> 1)) : wanted;
    isCut ||= steps < wanted || steps > room;
    if (steps > room) continue;
    vertices += steps + 1;
    const points = pointsBetween(from, to, steps);
    const positions = heights ? heights.drape(points) : points.map(({ lon, lat }) => Cartesian3.fromDegrees(lon, lat));
    const timeAt = (step: number) => from.t + ((to.t - from.t) * step) / steps;
    for (let step = steps; positions && step > 0; step--) {
      segments.push({ fromT: timeAt(step - 1), toT: timeAt(step), positions: positions.slice(step - 1, step + 1) });
    }
  }
  return { segments: segments.reverse(), isCut };
}
