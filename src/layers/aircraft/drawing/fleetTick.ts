import { Cartesian3 } from '@cesium/engine';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { clamp } from '../../../lib/clamp.ts';
import {
  applyAircraftBillboardTreatment,
  type BillboardTreatment,
} from '../../../overlay/sprites/aircraftRecession.ts';
import { focusNowMs } from '../../../overlay/sprites/focusClock.ts';
import { type FocusTarget, getFocusTarget } from '../../../overlay/sprites/focusTarget.ts';
import { directionOfCourse, screenRotationTowards, type ViewAxes } from '../../../overlay/sprites/screenRotation.ts';
import { advanceProjectedSpriteFocus, nearFarScalarValueAtDistance } from '../../../overlay/sprites/spriteFocus.ts';
import { cameraHorizonOccluder, cameraPoseSignature } from '../../../overlay/sprites/spritePass.ts';
import type { Aircraft } from '../fleet/aircraft.ts';
import type { FleetState } from '../fleet/fleetState.ts';
import type { FleetMotion } from '../motion/fleetMotion.ts';
import { wrapDeg180 } from '../motion/kinematics.ts';
import type { CockpitContacts } from './cockpitContacts.ts';
import { type FleetIcons, ICON_SIZE_PX } from './fleetIcons.ts';
import type { FleetModels } from './fleetModels.ts';

const MIN_PAUSE_MS = 80;
const FIRST_STEP_S = 0.08;
const MIN_ROTATION_RAD = 0.002;
/** As a share of the distance to the camera: a twentieth of a pixel. Until it has gone so far, an aircraft rests. */
const UNSEEN_MOVE = 5e-5;
const MAX_REST_MS = 6_000;
/** An aircraft that turns by more than this is updated at the next tick. */
const UNSEEN_TURN_DEG = 5;
/** Nearer ones never rest, as models are handed out among them in every tick. */
const RESTS_BEYOND_M = 500_000;
/** Aircraft so near are moved with every frame: in steps they would be seen to stutter. */
const SMOOTH_WITHIN_M = 50_000;
const STALE_ALPHA = 0.45;
type Scene = GlobeViewer['scene'];

export interface FleetTickOptions {
  state: FleetState;
  motion: FleetMotion;
  icons: FleetIcons;
  models: FleetModels;
  cockpit: CockpitContacts;
}

export type FleetTick = ReturnType<typeof createFleetTick>;

const place = new Cartesian3();

/**
 * Moves, hides, shrinks and turns the icons a dozen times a second, and lets models stand in for those nearby. Leaves no
 * garbage.
 */
export function createFleetTick({ state, motion, icons, models, cockpit }: FleetTickOptions) {
  const { fleet, clock } = state;
  let tickedAtMs = Number.NEGATIVE_INFINITY;
  /** From where each third of the resting aircraft was seen last. While the camera moves they take turns. */
  const seenFrom = ['', '', ''];
  let third = 0;
  /** Icons that give way to the followed aircraft, or are on their way back. */
  let dimmed = 0;
  const close: Aircraft[] = [];
  /** Spreads the work of a resting view over its ticks. */
  let turnInLine = 0;
  // The engine's camera works out its axes anew at each question.
  let view: ViewAxes = { positionWC: place, directionWC: place, upWC: place, rightWC: place };

  const treatment: BillboardTreatment = {
    billboard: undefined as unknown as Aircraft['billboard'],
    baseScale: 1,
    baseAlpha: 1,
    baseColor: undefined as unknown as Aircraft['color'],
    focusFactor: 1,
    cameraDistanceM: 0,
    cameraHeightM: 0,
  };

  function tick(): void {
    const scene = state.viewer?.scene;
    if (!scene || !icons.isShown()) return;
    const nowMs = focusNowMs(state.now());
    const elapsedMs = nowMs - tickedAtMs;
    if (elapsedMs >= 0 && elapsedMs < MIN_PAUSE_MS) {
      moveClose();
      return;
    }
    // The clock was set back: nobody rests until a time that is far off now.
    if (elapsedMs < 0) for (const aircraft of fleet.values()) aircraft.restsUntilMs = 0;
    tickedAtMs = nowMs;
    drawFleet(scene, nowMs);
  }

  function drawFleet(scene: Scene, nowMs: number): void {
    const { camera } = scene;
    const pose = cameraPoseSignature(camera);
    third = (third + 1) % 3;
    const seesThird = pose !== seenFrom[third];
    const seesAll = seenFrom[third] === '';
    seenFrom[third] = pose;
    if (seesAll) seenFrom.fill(pose);
    let inThird = 0;
    const { positionWC, directionWC, upWC, rightWC } = camera;
    view = { positionWC, directionWC, upWC, rightWC };
    const horizon = cameraHorizonOccluder(camera);
    const target = getFocusTarget();
    const isDimming = target !== null || dimmed > 0;
    const shownMs = clock.shownMs();
    const density = globalThis.devicePixelRatio || 1;
    const isModelling = models.isRegimeActive();
    treatment.cameraHeightM = camera.positionCartographic.height;
    dimmed = 0;
    close.length = 0;
    models.beginRound(scene, isModelling);
    if (cockpit.isActive()) cockpit.refresh().forEach(icons.present);

    for (const aircraft of fleet.values()) {
      const isResting = nowMs < aircraft.restsUntilMs;
      inThird = inThird === 2 ? 0 : inThird + 1;
      const isDue = !isResting || isDimming || seesAll || (seesThird && inThird === third);
      if (!isDue || aircraft.id === state.trackedId) continue;
      const { billboard } = aircraft;
      // The setter copies, and does nothing when the place is the same.
      if (!isResting && motion.displayPosition(aircraft, place, shownMs)) billboard.position = place;
      const { position } = billboard;
      const isHidden = !horizon.isPointVisible(aircraft.cullPosition ?? position);
      if (isHidden) hide(aircraft);
      if (isHidden && isResting) continue;
      const distanceM = Cartesian3.distance(positionWC, position);
      aircraft.distanceM = distanceM;
      if (!isResting || distanceM < RESTS_BEYOND_M) rest(aircraft, nowMs);
      if (isHidden) continue;

      if (!isResting || aircraft.displayCourseDeg === null) turnNose(aircraft, nowMs);
      const sizePx =
        ICON_SIZE_PX * billboard.scale * nearFarScalarValueAtDistance(billboard.scaleByDistance, distanceM);
      treatment.focusFactor = isDimming ? focusFactor(aircraft, scene, nowMs, target, sizePx / 2) : 1;
      const alpha = treat(aircraft);
      if (distanceM < SMOOTH_WITHIN_M) close.push(aircraft);
      if (isModelling && models.draw(aircraft, position, aircraft.displayCourseDeg ?? 0, alpha)) {
        if (billboard.show) billboard.show = false;
        continue;
      }
      if (!billboard.show) billboard.show = true;
      if (!aircraft.isDrawnFar) {
        icons.fitPicture(aircraft, sizePx * density);
        turn(aircraft, view);
      }
      if (aircraft.pictureUrl !== billboard.image) icons.showPicture(aircraft);
    }
  }

  /** As long as nobody can see it move. */
  function rest(aircraft: Aircraft, nowMs: number): void {
    const { distanceM, track } = aircraft;
    turnInLine = (turnInLine + 5) % 16;
    const unseenMs = (1000 * distanceM * UNSEEN_MOVE) / Math.max(1, track.speedMps);
    const unturnedMs = (1000 * UNSEEN_TURN_DEG) / Math.abs(track.turnRateDps);
    const restMs = Math.min(MAX_REST_MS, unseenMs, unturnedMs) * (0.5 + turnInLine / 32);
    aircraft.restsUntilMs = distanceM < RESTS_BEYOND_M ? 0 : nowMs + restMs;
  }

  function turnNose(aircraft: Aircraft, nowMs: number): void {
    const stepS = clamp((nowMs - aircraft.turnedAtMs) / 1000, FIRST_STEP_S, MAX_REST_MS / 1000);
    aircraft.turnedAtMs = nowMs;
    const formerDeg = aircraft.displayCourseDeg;
    const courseDeg = motion.turnDisplayCourse(aircraft, stepS);
    directionOfCourse(aircraft.billboard.position, courseDeg, aircraft.ahead);
    const turnedDeg = Math.abs(wrapDeg180(courseDeg - (formerDeg ?? courseDeg)));
    if (turnedDeg < UNSEEN_TURN_DEG) return;
    aircraft.restsUntilMs = Math.min(aircraft.restsUntilMs, nowMs + (1000 * stepS * UNSEEN_TURN_DEG) / turnedDeg);
  }

  function moveClose(): void {
    const shownMs = clock.shownMs();
    for (const aircraft of close) {
      if (aircraft.id === state.trackedId || !motion.displayPosition(aircraft, place, shownMs)) continue;
      if (Cartesian3.equals(place, aircraft.billboard.position)) continue; // it stands still
      if (aircraft.model.isRendering) models.move(aircraft, place);
      else aircraft.billboard.position = place;
    }
  }

  function focusFactor(
    { billboard }: Aircraft,
    scene: Scene,
    nowMs: number,
    target: FocusTarget | null,
    halfPx: number,
  ) {
    const { position } = billboard;
    const focus = advanceProjectedSpriteFocus(
      billboard,
      position,
      scene,
      scene.camera,
      nowMs,
      target,
      undefined,
      halfPx,
    );
    if (focus.active || focus.transitioning) dimmed += 1;
    return focus.factor;
  }

  function treat(aircraft: Aircraft): number {
    treatment.billboard = aircraft.billboard;
    treatment.baseScale = aircraft.iconScale;
    treatment.baseAlpha = aircraft.missedPolls > 0 ? STALE_ALPHA : 1;
    treatment.baseColor = aircraft.color;
    treatment.cameraDistanceM = aircraft.distanceM;
    const { alpha, factors } = applyAircraftBillboardTreatment(treatment);
    aircraft.recession = factors.scale;
    return alpha;
  }

  return Object.freeze({
    tick,
    /** The next tick looks at every aircraft. */
    requestRotationPass(): void {
      seenFrom.fill('');
    },
    /** The next frame has its tick, however short ago the last one was. */
    hurry(): void {
      seenFrom.fill('');
      tickedAtMs = Number.NEGATIVE_INFINITY;
    },
  });
}

/** Behind the Earth. It comes out with its nose where it then is. */
function hide(aircraft: Aircraft): void {
  aircraft.displayCourseDeg = null;
  if (aircraft.billboard.show) aircraft.billboard.show = false;
  if (aircraft.model.isRendering) aircraft.model.hide();
}

function turn({ billboard, ahead }: Aircraft, view: ViewAxes): void {
  const before = billboard.rotation;
  const rotation = screenRotationTowards(view, billboard.position, ahead, before);
  if (Math.abs(rotation - before) > MIN_ROTATION_RAD) billboard.rotation = rotation;
}
