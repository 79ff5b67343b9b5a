import { Cartesian3, Cartographic, Ellipsoid } from '@cesium/engine';
import type { LatLon } from '../../../../contract/geo.ts';
import type { GroundFloor } from '../../../app/ground/groundFloor.ts';
import { latLonOf } from '../../../engine/inDegrees.ts';
import { flatDistanceM } from '../../../lib/flatEarth.ts';
import type { Aircraft } from '../fleet/aircraft.ts';
import type { FleetRendering } from '../fleet/fleetParts.ts';
import { type FleetState, placeBelow } from '../fleet/fleetState.ts';
import type { FlightFix } from './aircraftTrack.ts';
import { corridorPoints, maxTurnRateForSpeed, slewCourseDeg } from './kinematics.ts';

const CORRIDOR_RADIUS_M = 25_000;
const CORRIDOR_LOOKAHEAD_SEC = 60;
/** Cells without a height that may be asked for after one snapshot, and the share that each aircraft gets early. */
const CORRIDOR_COLD_CELLS = 64;
const CORRIDOR_DEPTH = 4;
const REFLOOR_TOLERANCE_M = 1;
const DISPLAY_TURN_RATE_MAX_DPS = 60;

export interface FleetMotionOptions {
  state: FleetState;
  groundFloor: GroundFloor;
  rendering: Pick<FleetRendering, 'modelOwnsVisual'>;
}

export type FleetMotion = ReturnType<typeof createFleetMotion>;

const place = new Cartesian3();
const cartographic = new Cartographic();

/** Where aircraft are shown. Ask the clock once per frame and hand its time to every call of that frame. */
export function createFleetMotion({ state, groundFloor, rendering }: FleetMotionOptions) {
  const { clock, fleet } = state;
  let corridorEpoch = 0;

  return Object.freeze({
    /**
     * Writes where an aircraft is drawn; null before its first fix. Course and speed are then on its track. Leaves no
     * garbage.
     */
    displayPosition(aircraft: Aircraft, result: Cartesian3, shownMs = clock.shownMs()): Cartesian3 | null {
      const { track, floor } = aircraft;
      if (!track.locate(shownMs, result)) return null;
      if (track.isOnGround && !rendering.modelOwnsVisual(aircraft)) floor.lift(result, shownMs);
      else floor.retire(shownMs);
      return result;
    },

    /** Turns icon and model towards the course of the last `displayPosition`, and answers where they point. */
    turnDisplayCourse(aircraft: Aircraft, stepS: number): number {
      const { track, displayCourseDeg } = aircraft;
      if (displayCourseDeg !== null && track.holdsCourse) return displayCourseDeg;
      const rateDps = maxTurnRateForSpeed(track.speedMps, DISPLAY_TURN_RATE_MAX_DPS);
      const courseDeg = slewCourseDeg(displayCourseDeg, track.courseDeg, rateDps, stepS);
      aircraft.displayCourseDeg = courseDeg;
      return courseDeg;
    },

    /** Adds the ground that taxiing aircraft near the camera are about to cross, so that its height is known in time. */
    collectDisplayCorridorCells(points: LatLon[], viewer: LatLon): void {
      const claimed = new Set(
        points.map(({ lat, lon }) => {
          const cell = groundFloor.coarseFloorCoord(lat, lon);
          return `${cell.lat},${cell.lon}`;
        }),
      );
      const shownMs = clock.shownMs();
      const corridors = [...fleet.values()].flatMap((aircraft) => {
        const { record, track } = aircraft;
        const { latitude, longitude } = record;
        const isNear = flatDistanceM(latitude, longitude, viewer.lat, viewer.lon) <= CORRIDOR_RADIUS_M;
        if (!record.onGround || !isNear || rendering.modelOwnsVisual(aircraft)) return [];
        if (!track.locate(shownMs, place)) return [];
        const shown = placeOf(place);
        const path = corridorPoints({
          extrapolating: track.isExtrapolated,
          displayLat: shown.lat,
          displayLon: shown.lon,
          courseDeg: track.courseDeg,
          speedMps: track.speedMps,
          turnRateDps: track.turnRateDps,
          fixLat: latitude,
          fixLon: longitude,
          lookaheadSec: CORRIDOR_LOOKAHEAD_SEC,
        });
        const cells = groundFloor.corridorFloorCells(path);
        const cold = cells.filter(({ lat, lon }) => groundFloor.cachedGroundFloor(lat, lon) === null).length;
        return [{ cells, cold, speedMps: track.speedMps }];
      });
      corridorEpoch += 1;
      points.push(
        ...groundFloor.allocateCorridorCells(corridors, claimed, CORRIDOR_COLD_CELLS, CORRIDOR_DEPTH, corridorEpoch),
      );
    },

    /**
     * Asks how high the ground is where aircraft near the camera stand, take off and land, and puts them there. While
     * the camera was far away, nobody needed to know.
     */
    async settleOnGround(points: readonly LatLon[] = []): Promise<void> {
      const below = placeBelow(state.viewer);
      const near = [...fleet.values()].filter(
        ({ record: { latitude, longitude } }) =>
          below === null || flatDistanceM(latitude, longitude, below.lat, below.lon) <= state.rules.floorRadiusM,
      );
      near.forEach(putOnKnownGround);
      const grounded = near.flatMap(({ track }) => track.fixes.filter(({ isOnGround }) => isOnGround));
      await groundFloor.resolveGroundFloorCells([...points, ...grounded.map(({ position }) => placeOf(position))]);
      near.forEach(putOnKnownGround);
    },
  });

  function putOnKnownGround(aircraft: Aircraft): void {
    const { record, track } = aircraft;
    const floorM = record.onGround ? groundFloor.cachedGroundFloor(record.latitude, record.longitude) : null;
    if (floorM !== null && record.renderAltitudeM < floorM - REFLOOR_TOLERANCE_M) {
      record.renderAltitudeM = floorM + groundFloor.GROUND_FLOOR_LIFT_M;
      aircraft.cullPosition = null;
    }
    const misplaced = track.fixes.filter(isOffGround);
    if (misplaced.length > 0) track.change(clock.shownMs(), () => misplaced.forEach(putOnGround));
  }

  /** In the air, whoever the altimeter puts below the ground. */
  function isOffGround({ isOnGround, position }: FlightFix): boolean {
    const { lat, lon } = placeOf(position);
    const floorM = groundFloor.cachedGroundFloor(lat, lon);
    const aboveM = floorM === null ? 0 : cartographic.height - floorM;
    return aboveM < -REFLOOR_TOLERANCE_M || (isOnGround && aboveM > REFLOOR_TOLERANCE_M);
  }

  function putOnGround({ position }: FlightFix): void {
    const { lat, lon } = placeOf(position);
    Cartesian3.fromDegrees(lon, lat, groundFloor.cachedGroundFloor(lat, lon)!, Ellipsoid.WGS84, position);
  }
}

/** Leaves the height in `cartographic`. */
function placeOf(position: Cartesian3): LatLon {
  return latLonOf(Cartographic.fromCartesian(position, Ellipsoid.WGS84, cartographic));
}
