import { Cartesian3, Cartographic, Math as CesiumMath, Ellipsoid } from '@cesium/engine';
import type { Aircraft, AircraftRecord } from '../fleet/aircraft.ts';
import type { FleetState } from '../fleet/fleetState.ts';
import type { FleetMotion } from '../motion/fleetMotion.ts';

/** What every layer of aircraft says of one. */
export interface AircraftDescription {
  readonly icao24: string;
  readonly callsign: string | null;
  readonly registration: string | null;
  readonly position: Cartesian3;
  readonly latitude: number;
  readonly longitude: number;
  /** As reported: barometric. */
  readonly altitudeM: number;
  /** Above the ellipsoid. */
  readonly renderAltitudeM: number;
  readonly onGround: boolean;
  readonly velocityMps: number | null;
  readonly track: number | null;
  readonly stale: boolean;
}

export function describeAircraft(aircraft: Aircraft, state: FleetState, motion: FleetMotion): AircraftDescription {
  const { id, record, track, billboard } = aircraft;
  const position = motion.displayPosition(aircraft, new Cartesian3()) ?? Cartesian3.clone(billboard.position);
  const { latitude, longitude } = Cartographic.fromCartesian(position, Ellipsoid.WGS84);
  return {
    icao24: id,
    callsign: record.callsign.trim() || null,
    registration: record.registration?.trim() || null,
    position,
    latitude: CesiumMath.toDegrees(latitude),
    longitude: CesiumMath.toDegrees(longitude),
    altitudeM: record.altitudeM,
    renderAltitudeM: record.renderAltitudeM,
    onGround: record.onGround,
    velocityMps: Math.max(0, track.speedMps),
    track: track.courseDeg,
    stale: isStale(aircraft, state),
  };
}

export function isStale({ missedPolls }: Aircraft, { feed }: FleetState): boolean {
  return missedPolls > 0 || feed.backoff;
}

/** Under what name an aircraft goes. */
export function contactLabel(id: string, { callsign, registration }: AircraftRecord): string {
  return callsign.trim() || registration?.trim() || id;
}
