import { type Billboard, Cartesian3, Color } from '@cesium/engine';
import type { RouteAirport } from '../../../../contract/flights.ts';
import type { AircraftClass } from '../aircraftClasses.ts';
import { AircraftModel } from '../drawing/aircraftModel.ts';
import type { AircraftTrack } from '../motion/aircraftTrack.ts';
import type { DisplayFloor } from '../motion/displayFloor.ts';

/** What is known of an aircraft. A value that a report leaves out stays as it was; null was never known. */
export interface AircraftRecord {
  /** What the source's `getTrack` wants to hear. */
  readonly sourceReference: string;
  /** When the page last got a report, by the browser's clock. All other times are the feed's. */
  readonly observedReceiptMs: number;
  readonly positionTimeMs: number;
  readonly lastContactMs: number | null;
  readonly latitude: number;
  readonly longitude: number;

  /** Barometric; assumed when it was never reported. */
  readonly altitudeM: number;
  readonly isAltitudeKnown: boolean;
  /** Above the ellipsoid, as reported. */
  readonly ellipsoidAltitudeM: number | null;
  /** Above the ellipsoid, as drawn: never below the ground. */
  renderAltitudeM: number;
  /** How far the sea lies above the ellipsoid where the aircraft was first seen. */
  readonly undulationM: number | null;
  readonly onGround: boolean;
  readonly wasAirborne: boolean;

  /** 0 while unknown, like the course. */
  readonly speedMps: number;
  readonly isSpeedKnown: boolean;
  /** Over ground, from true north. */
  readonly courseDeg: number;
  readonly isCourseKnown: boolean;
  readonly verticalRateMps: number | null;

  /** Empty when unknown. */
  readonly callsign: string;
  readonly originCountry: string | null;
  readonly category: number | string | null;
  klass: AircraftClass;

  // Mostly looked up, as few feeds tell them.
  typeCode: string | null;
  typeName: string | null;
  registration: string | null;
  operator: string | null;
  /** Found for the callsign, so it may be another day's: see `isRoutePlausible`. */
  route: { readonly origin: RouteAirport; readonly destination: RouteAirport } | null;
}

/** One aircraft on the globe, with all that belongs to it: drop it from the fleet and nothing of it is left. */
export interface Aircraft {
  /** The ICAO address, in lower case. */
  readonly id: string;
  record: AircraftRecord;
  readonly track: AircraftTrack;
  /** Keeps it on the ground while it taxies. */
  readonly floor: DisplayFloor;

  /** How often in a row the feed didn't mention it, and in how many snapshots. From the first on it is drawn pale. */
  missedPolls: number;
  missedSnapshots: number;
  /** A place that it can't have reached; the next report tells whether it is there after all. */
  doubtfulFix: Pick<AircraftRecord, 'latitude' | 'longitude' | 'positionTimeMs' | 'speedMps'> | null;

  /** Hidden while a 3D model or the tracked entity shows the aircraft. */
  readonly billboard: Billboard;
  /** Tested against the horizon in place of the billboard, where that lies too low. */
  cullPosition: Cartesian3 | null;
  /** The course that icon and model show; it follows the track's with a slower turn. */
  displayCourseDeg: number | null;
  /** Where that leads, earth-fixed. */
  readonly ahead: Cartesian3;

  // How the icon looks now, so that a frame needn't work it out.
  pictureUrl: string;
  /** How large the picture was drawn. */
  picturePx: number;
  /** As a dot, in the cockpit's view. */
  isDrawnFar: boolean;
  color: Color;
  iconScale: number;
  /** By how much it has shrunk towards the horizon. */
  recession: number;

  // By the browser's clock.
  /** It moves so little on the screen that nothing needs to be done before. */
  restsUntilMs: number;
  turnedAtMs: number;

  /** From the camera, at the last tick. */
  distanceM: number;
  /** Near the camera a 3D model takes the icon's place. */
  readonly model: AircraftModel;
  /** Models are handed out in rounds: the last one in which this aircraft got one. */
  modelRound: number;
  /** Lower ones get theirs first. */
  modelRank: number;
}

/** An aircraft that nothing has drawn yet. */
export function undrawn() {
  return {
    displayCourseDeg: null,
    ahead: new Cartesian3(),
    pictureUrl: '',
    picturePx: 64,
    isDrawnFar: false,
    color: Color.WHITE,
    iconScale: 1,
    recession: 1,
    restsUntilMs: 0,
    turnedAtMs: 0,
    distanceM: Number.POSITIVE_INFINITY,
    model: new AircraftModel(),
    modelRound: 0,
    modelRank: 0,
  };
}
