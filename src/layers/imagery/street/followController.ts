import { BoundingSphere, Cartesian3, Cartographic, HeadingPitchRange, type Scene } from '@cesium/engine';
import { type LatLon, radians } from '../../../../contract/geo.ts';
import type { NavigationTicket } from '../../../app/navigation.ts';
import { sampleTiles } from './geometry/meshSampler.ts';
import type { StreetState } from './streetState.ts';

const FOLLOW_EYE_HEIGHT_M = 2.4;
const FOLLOW_GROUND_RANGE_M = { min: -500, max: 9000 };
const FRAMING = { liftM: 2, radiusM: 4, pitchDeg: -32, rangeM: 140, durationS: 1.6 };
/** As in "Exit cockpit to fly to a photo". */
const NOUN = 'photo';

export type StreetFollowController = ReturnType<typeof createStreetFollowController>;

/** Moves the globe's camera: once to frame a photograph, or all the time to look through it. */
export function createStreetFollowController(state: StreetState) {
  const { street, services, groundCaster } = state;
  let stopHearing = () => {};
  let isOwnNavigation = false;
  let flight: object | null = null;

  function asOwn<Result>(navigate: () => Result): Result {
    isOwnNavigation = true;
    try {
      return navigate();
    } finally {
      isOwnNavigation = false;
    }
  }

  function aboveGround(scene: Scene, position: LatLon, liftM: number): Cartesian3 {
    const { lon, lat } = position;
    const terrainM = groundCaster.groundAt(lon, lat);
    if (terrainM === null) void groundCaster.prepare([[lon, lat]]);
    const isBelievable = (heightM: number | null | undefined) =>
      heightM != null &&
      heightM >= FOLLOW_GROUND_RANGE_M.min &&
      heightM <= FOLLOW_GROUND_RANGE_M.max &&
      (terrainM === null || services.surface.groundFloor.meshFloorSampleWithinPrior(heightM, terrainM));
    const globeM = scene.globe.getHeight(Cartographic.fromDegrees(lon, lat));
    const groundM = [sampleTiles(scene, position), terrainM, globeM, street.altitude].find(isBelievable) ?? 0;
    return Cartesian3.fromDegrees(lon, lat, groundM + liftM);
  }

  function followCamera(): void {
    const { viewer } = state;
    if (!street.follow || !street.position || !viewer) return;
    viewer.camera.setView({
      destination: aboveGround(viewer.scene, street.position, FOLLOW_EYE_HEIGHT_M),
      orientation: { heading: radians(street.bearing ?? 0), pitch: radians(street.tilt ?? 0), roll: 0 },
    });
    services.render.governorRequestRender('street-level-follow');
  }

  function cancelFraming(): void {
    if (flight) state.viewer?.camera.cancelFlight();
    flight = null;
  }

  function startFollowing(): void {
    street.follow = true;
    cancelFraming();
    followCamera();
  }

  function setFollow(on: boolean): void {
    if (!on || !street.followAvailable) street.follow = false;
    else if (!street.follow) asOwn(() => services.navigation.order(NOUN, startFollowing));
    state.notify();
  }

  return {
    followCamera,
    cancelFraming,
    setFollow,
    /** Null when the camera may not be taken. */
    beginFraming: () => asOwn(() => services.navigation.reserve(NOUN)),
    lookAtPosition(ticket: NavigationTicket): void {
      const { viewer } = state;
      if (!viewer || !street.position || !ticket.claim()) return;
      const token = {};
      const forget = () => {
        if (flight === token) flight = null;
      };
      flight = token;
      const target = new BoundingSphere(aboveGround(viewer.scene, street.position, FRAMING.liftM), FRAMING.radiusM);
      viewer.camera.flyToBoundingSphere(target, {
        offset: new HeadingPitchRange(radians(street.bearing ?? 0), radians(FRAMING.pitchDeg), FRAMING.rangeM),
        duration: FRAMING.durationS,
        complete: forget,
        cancel: forget,
      });
    },
    /** Whoever else takes the camera ends the follow. */
    hearHandoffs(subscribe: ((listener: () => void) => () => void) | null): void {
      stopHearing();
      stopHearing = subscribe?.(() => street.follow && !isOwnNavigation && setFollow(false)) ?? (() => {});
    },
  };
}
