import { Cartesian3, Cartographic, Math as CesiumMath, Ellipsoid } from '@cesium/engine';
import { KNOTS_PER_MPS } from '../../../../contract/units.ts';
import type { Aircraft, AircraftRecord } from '../fleet/aircraft.ts';
import type { FleetState } from '../fleet/fleetState.ts';
import type { FleetMotion } from '../motion/fleetMotion.ts';

const ALTITUDE_NOISE_M = 50;
const SPEED_NOISE = 0.1;

/** What every layer of aircraft says of one: as it is shown, which may be two minutes behind its last report. */
export interface AircraftDescription {
  readonly icao24: string;
  readonly callsign: string | null;
  readonly registration: string | null;
  readonly position: Cartesian3;
  readonly latitude: number;
  readonly longitude: number;
  /** Barometric. Like speed and course it is null while nobody has reported it: the assumed one is for drawing only. */
  readonly altitudeM: number | null;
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
  const { latitude, longitude, height } = Cartographic.fromCartesian(position, Ellipsoid.WGS84);
  return {
    icao24: id,
    callsign: record.callsign.trim() || null,
    registration: record.registration?.trim() || null,
    position,
    latitude: CesiumMath.toDegrees(latitude),
    longitude: CesiumMath.toDegrees(longitude),
    altitudeM: altitudeAt(track.isOnGround && record.onGround ? record.renderAltitudeM : height, record),
    renderAltitudeM: height,
    onGround: track.isOnGround,
    velocityMps: record.isSpeedKnown
      ? reportedOrShown(record.speedMps, Math.max(0, track.speedMps), SPEED_NOISE * record.speedMps)
      : null,
    track: record.isCourseKnown ? track.courseDeg : null,
    stale: isStale(aircraft, state),
  };
}

function altitudeAt(heightM: number, record: AircraftRecord): number | null {
  const { onGround, altitudeM, renderAltitudeM, undulationM } = record;
  // Aircraft on the ground report no height, so theirs is still that of the approach.
  if (onGround) return heightM - (undulationM ?? 0);
  return record.isAltitudeKnown
    ? reportedOrShown(altitudeM, altitudeM + heightM - renderAltitudeM, ALTITUDE_NOISE_M)
    : null;
}

/** A number that flickers by a little can't be read. */
function reportedOrShown(reported: number, shown: number, noise: number): number {
  return Math.abs(shown - reported) <= noise ? reported : shown;
}

function isStale({ missedPolls }: Aircraft, { feed }: FleetState): boolean {
  return missedPolls > 0 || feed.backoff;
}

/** Under what name an aircraft goes. */
export function contactLabel(id: string, { callsign, registration }: AircraftRecord): string {
  return callsign.trim() || registration?.trim() || id;
}

/** The values of a selected aircraft that all layers word alike. */
export function contextPropertiesOf({ id, record }: Aircraft, description: AircraftDescription) {
  const { callsign, registration, velocityMps, track, stale } = description;
  return {
    name: contactLabel(id, record),
    operator: record.operator ?? '',
    callsign: callsign ?? '',
    registration: registration ?? '',
    speed: velocityMps === null ? '' : `${Math.round(velocityMps * KNOTS_PER_MPS)} kt`,
    heading: track === null ? '' : `${Math.round(track)}°`,
    icao24: id,
    status: stale ? 'stale (missed polls)' : 'live',
  };
}

/** What was last reported of its motion; null where nothing was. */
export function reportedMotionOf(record: AircraftRecord) {
  const { onGround, altitudeM, isAltitudeKnown, speedMps, isSpeedKnown, courseDeg, isCourseKnown } = record;
  return {
    altitudeM: onGround ? altitudeAt(record.renderAltitudeM, record) : isAltitudeKnown ? altitudeM : null,
    velocityMps: isSpeedKnown ? speedMps : null,
    track: isCourseKnown ? courseDeg : null,
  };
}

/** The same for the agent's analyst, as last reported. */
export function analystFieldsOf(id: string, record: AircraftRecord) {
  const { altitudeM, velocityMps, track } = reportedMotionOf(record);
  return {
    id: contactLabel(id, record),
    icao24: id,
    callsign: record.callsign.trim() || null,
    lat: record.latitude,
    lon: record.longitude,
    altitudeM,
    speedMps: velocityMps,
    heading: track,
    verticalRateMps: record.verticalRateMps,
    onGround: record.onGround,
    originCountry: record.originCountry,
    operator: record.operator,
  };
}
