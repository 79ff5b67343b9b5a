import { Cartesian3 } from '@cesium/engine';
import { clamp } from '../../../lib/clamp.ts';
import type { SatelliteOrbitTrack } from '../orbits/orbitTracks.ts';
import { worldPositionOf } from '../orbits/propagation.ts';
import {
  APPROXIMATE_ORBIT_STEPS,
  approximateOrbitPath,
  buildMissionPaths,
  estimatedOrbitPeriodSeconds,
  USUAL_ASCENT_SEC,
} from './geometry/ascent.ts';
import { type Path, samplePath } from './geometry/paths.ts';
import {
  atmosphericReentryIndex,
  landingEndpoint,
  type RecoveryEndpoint,
  stageReentryRecoveryPath,
} from './geometry/recovery.ts';
import {
  type LaunchRecord,
  type LaunchRecoveryStage,
  launchStatusAllowsOrbit,
  orbitInsertionOffsetSeconds,
} from './launchRecord.ts';

/** A launch with all that is drawn of it. */
export interface Mission {
  readonly launch: LaunchRecord;
  readonly site: Cartesian3;
  /** Null for a failed launch, and for one whose orbit is unknown. */
  readonly flight: MissionFlight | null;
  readonly recoveries: readonly StageRecovery[];
}

export interface MissionFlight {
  /** The payload, where it was found among the satellites. */
  readonly track: SatelliteOrbitTrack | null;
  readonly orbitPath: Path;
  readonly periodSec: number;
  /** From lift-off to orbit, where the timeline tells it. */
  readonly insertionSec: number | null;
  readonly ascentPath: Path;
  /** The orbit as a loop that begins where the ascent ends. */
  readonly animatedOrbitPath: Path;
  /** Where the payload is, as of the last `movePayload`. */
  readonly payload: { readonly position: Cartesian3; speedMps: number | null; timeMs: number };
  /** The end of the ascent, carried along as a real orbit turns. */
  readonly orbitLabelPosition: Cartesian3;
}

export interface StageRecovery {
  readonly stage: LaunchRecoveryStage;
  readonly endpoint: RecoveryEndpoint | null;
  /** Empty without an ascent or an endpoint. */
  readonly path: Path;
  /** Its part within the atmosphere. */
  readonly reentryPath: Path;
}

export interface MissionSetting {
  nowMs: number;
  /** Some pads lie so high that a camera aimed at sea level would be underground. */
  groundM?: number;
  findTrack?(query: string, launchTime: string): SatelliteOrbitTrack | null;
}

export function buildMission(launch: LaunchRecord, { nowMs, groundM = 0, findTrack }: MissionSetting): Mission {
  const { lat, lon, status, satelliteQuery, launchTime, recoveryStages } = launch;
  const site = Cartesian3.fromDegrees(lon, lat, Math.max(0, groundM));
  const inOrbit = launchStatusAllowsOrbit(status);
  const track = (inOrbit && satelliteQuery && findTrack?.(satelliteQuery, launchTime)) || null;
  const flight = inOrbit ? buildFlight(launch, site, track && track.orbitPath.length > 1 ? track : null) : null;
  if (flight) movePayload(flight, nowMs);
  const recoveries = recoveryStages.map((stage, index) => {
    const endpoint = landingEndpoint(stage, launch, flight?.ascentPath.at(-1));
    const path =
      flight && endpoint ? stageReentryRecoveryPath(flight.ascentPath, endpoint, index, recoveryStages.length) : [];
    return { stage, endpoint, path, reentryPath: path.slice(atmosphericReentryIndex(path)) };
  });
  return { launch, site, flight, recoveries };
}

/** An estimated payload goes round its estimated orbit by the time of day. */
export function movePayload({ track, orbitPath, periodSec, payload }: MissionFlight, nowMs: number): void {
  payload.timeMs = nowMs;
  if (!track) {
    samplePath(orbitPath, (nowMs / 1000 / periodSec) % 1, payload.position);
    return;
  }
  const place = track.positionAt(new Date(nowMs)) ?? track.current;
  worldPositionOf(place, payload.position);
  payload.speedMps = place.speedMps;
}

export function trajectoryPositions(points: LaunchRecord['trajectory']): Cartesian3[] {
  return points.map(({ longitude, latitude, altitude }) => Cartesian3.fromDegrees(longitude, latitude, altitude));
}

function buildFlight(launch: LaunchRecord, site: Cartesian3, track: SatelliteOrbitTrack | null): MissionFlight | null {
  const orbitPath = track?.orbitPath ?? approximateOrbitPath(launch);
  if (!orbitPath) return null;
  const periodSec = track?.periodSec ?? estimatedOrbitPeriodSeconds(orbitPath);
  const insertionSec = orbitInsertionOffsetSeconds(launch);
  const ascentSec = insertionSec ?? USUAL_ASCENT_SEC;
  const supplied = trajectoryPositions(launch.trajectory);
  const inserted = track?.positionAt(new Date(Date.parse(launch.launchTime) + 1000 * ascentSec));
  const estimate = track
    ? inserted && worldPositionOf(inserted)
    : samplePath(orbitPath, clamp(ascentSec / periodSec, 1 / APPROXIMATE_ORBIT_STEPS, 0.16));
  const paths = buildMissionPaths(site, supplied, orbitPath, supplied.at(-1) ?? estimate ?? undefined);
  const payload = { position: new Cartesian3(), speedMps: null, timeMs: 0 };
  const orbitLabelPosition = paths.ascentPath.at(-1)!.clone();
  return { track, orbitPath, periodSec, insertionSec, ...paths, payload, orbitLabelPosition };
}
