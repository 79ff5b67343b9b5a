import { Cartesian3 } from '@cesium/engine';
import { degrees, destinationOf, EARTH_RADIUS_M, type LatLon } from '../../../../../contract/geo.ts';
import { clamp } from '../../../../lib/clamp.ts';
import type { LaunchRecoveryStage } from '../launchRecord.ts';
import { EQUATOR_RADIUS_M, geodesicBetween, heightOf, type Path, samplePath, surfaceSafeSegment } from './paths.ts';

export const ATMOSPHERE_TOP_M = 100_000;

export interface RecoveryEndpoint extends LatLon {
  readonly accuracy: 'CONFIRMED' | 'PAD / RTLS' | 'EST. DOWNRANGE';
}

/** Where a stage came down. A ship has no position in the feed: it is put downrange, towards `reference`. */
export function landingEndpoint(
  stage: LaunchRecoveryStage,
  pad: LatLon,
  reference?: Cartesian3,
): RecoveryEndpoint | null {
  const { lat, lon, recoveryType, destination, downrangeKm } = stage;
  if (lat !== null && lon !== null) return { lat, lon, accuracy: 'CONFIRMED' };
  if (/rtls|launch site|landing zone/i.test([recoveryType, destination].join(' '))) {
    return { lat: pad.lat, lon: pad.lon, accuracy: 'PAD / RTLS' };
  }
  if (!reference || downrangeKm === null || downrangeKm <= 0) return null;
  const { startHeading } = geodesicBetween(Cartesian3.fromDegrees(pad.lon, pad.lat), reference);
  const arcM = (1000 * downrangeKm * EARTH_RADIUS_M) / EQUATOR_RADIUS_M;
  return { ...destinationOf(pad.lat, pad.lon, degrees(startHeading), arcM), accuracy: 'EST. DOWNRANGE' };
}

/** Later stages leave the ascent higher up. */
export function stageReentryRecoveryPath(ascentPath: Path, { lat, lon }: LatLon, index: number, count: number): Path {
  const separation = samplePath(ascentPath, clamp(0.28 + (index / count) * 0.34, 0.28, 0.68));
  return surfaceSafeSegment(separation, Cartesian3.fromDegrees(lon, lat, 12));
}

export function atmosphericReentryIndex(path: Path): number {
  const isAbove = path.map((point) => heightOf(point) > ATMOSPHERE_TOP_M);
  const index = isAbove.findIndex((above, i) => !above && isAbove[i - 1]);
  return index > 0 ? index : Math.min(Math.round(0.55 * path.length), path.length - 1);
}
