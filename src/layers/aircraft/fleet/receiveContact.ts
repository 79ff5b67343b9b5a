import type { LatLon } from '../../../../contract/geo.ts';
import type { GroundFloor } from '../../../app/ground/groundFloor.ts';
import { flatDistanceM } from '../../../lib/flatEarth.ts';
import { classifyAircraft } from '../aircraftClasses.ts';
import type { AircraftContact } from '../contacts.ts';
import type { AircraftRecord } from './aircraft.ts';
import type { FleetRules } from './fleetState.ts';

/** Higher up, no ground comes near. */
const LOW_ALTITUDE_FLOOR_M = 4_500;

export interface Reception {
  readonly rules: FleetRules;
  readonly groundFloor: Pick<GroundFloor, 'cachedGroundFloor' | 'floorAltitudeM'>;
  /** Null until the geoid is there. */
  readonly undulationAt: ((lat: number, lon: number) => number) | null;
  /** Below the camera. */
  readonly viewer: LatLon | null;
  readonly isTracked: boolean;
  readonly positionTimeMs: number;
  readonly receivedAtMs: number;
  /** Collects the places whose ground should be known soon. */
  readonly floorWarmPoints: LatLon[];
}

/** Joins a report to what was known before. */
export function receiveContact(
  contact: AircraftContact,
  previous: AircraftRecord | null,
  reception: Reception,
): AircraftRecord {
  const { rules, undulationAt, positionTimeMs, receivedAtMs } = reception;
  const { latitude, longitude, onGround } = contact;
  const category = contact.category ?? previous?.category ?? null;
  const told = rules.feedKnowsIdentity ? contact : null;
  const lastMotion = rules.keepsLastMotion ? previous : null;
  // Under a new callsign it is another flight, whose airline and route have yet to be looked up.
  const isNewFlight = Boolean(contact.callsign && previous?.callsign && contact.callsign !== previous.callsign);
  const flight = isNewFlight ? null : previous;
  const typeCode = told?.typeCode || previous?.typeCode || null;
  const altitudeM = contact.baroAltitudeM ?? previous?.altitudeM ?? (onGround ? 0 : rules.unknownAltitudeM);
  const undulationM = previous?.undulationM ?? undulationAt?.(latitude, longitude) ?? null;
  return {
    sourceReference: contact.reference,
    observedReceiptMs: receivedAtMs,
    positionTimeMs,
    lastContactMs: contact.contactTimeMs ?? previous?.lastContactMs ?? null,
    latitude,
    longitude,
    altitudeM,
    isAltitudeKnown: contact.baroAltitudeM !== null || previous?.isAltitudeKnown === true,
    ellipsoidAltitudeM: contact.ellipsoidAltitudeM,
    renderAltitudeM: renderAltitude(contact, previous, undulationM, reception) ?? altitudeM,
    undulationM,
    onGround,
    wasAirborne: !onGround || previous?.wasAirborne === true,
    speedMps: contact.speedMps ?? lastMotion?.speedMps ?? 0,
    isSpeedKnown: contact.speedMps !== null || lastMotion?.isSpeedKnown === true,
    courseDeg: contact.courseDeg ?? lastMotion?.courseDeg ?? 0,
    isCourseKnown: contact.courseDeg !== null || lastMotion?.isCourseKnown === true,
    verticalRateMps: contact.verticalRateMps ?? previous?.verticalRateMps ?? null,
    callsign: contact.callsign || previous?.callsign || '',
    originCountry: contact.originCountry || previous?.originCountry || null,
    category,
    klass: classifyAircraft({ typeCode, category }),
    typeCode,
    typeName: previous?.typeName ?? null,
    registration: told?.registration || previous?.registration || null,
    operator: told?.operator || flight?.operator || null,
    route: flight?.route ?? null,
  };
}

/** Null when nothing tells the height. */
function renderAltitude(
  { latitude: lat, longitude: lon, onGround, ellipsoidAltitudeM, baroAltitudeM }: AircraftContact,
  previous: AircraftRecord | null,
  undulationM: number | null,
  { rules, groundFloor, viewer, isTracked, floorWarmPoints }: Reception,
): number | null {
  const isNear = viewer !== null && flatDistanceM(lat, lon, viewer.lat, viewer.lon) <= rules.floorRadiusM;
  const reported = ellipsoidAltitudeM ?? (baroAltitudeM === null ? null : baroAltitudeM + (undulationM ?? 0));
  const known = reported ?? previous?.renderAltitudeM ?? null;
  if (onGround) {
    if (isNear) floorWarmPoints.push({ lat, lon });
    const surface =
      groundFloor.cachedGroundFloor(lat, lon) ??
      (previous && groundFloor.cachedGroundFloor(previous.latitude, previous.longitude));
    return surface ?? known ?? undulationM;
  }
  const height = (rules.keepsLastMotion ? known : reported) ?? rules.unknownAltitudeM;
  if (height >= LOW_ALTITUDE_FLOOR_M || !(isTracked || isNear)) return height;
  floorWarmPoints.push({ lat, lon });
  return groundFloor.floorAltitudeM(height, groundFloor.cachedGroundFloor(lat, lon));
}
