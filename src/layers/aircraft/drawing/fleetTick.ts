import { Cartesian3, Math as CesiumMath } from '@cesium/engine';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import {
  applyAircraftBillboardTreatment,
  type BillboardTreatment,
} from '../../../overlay/sprites/aircraftRecession.ts';
import { focusNowMs } from '../../../overlay/sprites/focusClock.ts';
import { type FocusTarget, getFocusTarget } from '../../../overlay/sprites/focusTarget.ts';
import { screenRotationForCourse } from '../../../overlay/sprites/screenRotation.ts';
import { advanceProjectedSpriteFocus, nearFarScalarValueAtDistance } from '../../../overlay/sprites/spriteFocus.ts';
import { cameraHorizonOccluder, cameraPoseSignature } from '../../../overlay/sprites/spritePass.ts';
import type { Aircraft } from '../fleet/aircraft.ts';
import type { FleetState } from '../fleet/fleetState.ts';
import type { FleetMotion } from '../motion/fleetMotion.ts';
import type { CockpitContacts } from './cockpitContacts.ts';
import { type FleetIcons, ICON_SIZE_PX } from './fleetIcons.ts';
import type { FleetModels } from './fleetModels.ts';

const SHORTEST_PAUSE_MS = 80;
const LONGEST_STEP_S = 0.25;
const FIRST_STEP_S = 0.08;
/** Icons are turned at least so often; a resting camera sees them turn slowly. */
const ROTATION_PAUSE_MS = 1_000;
const LEAST_ROTATION_RAD = 0.002;
const LEAST_MOVE_M = 1;
/** As a share of the distance to the camera: a twentieth of a pixel. Each icon that is moved costs the engine time. */
const LEAST_MOVE_RATIO = 5e-5;
/** Aircraft so near are moved with every frame: in steps they would be seen to stutter. */
const SMOOTH_WITHIN_M = 50_000;
const STALE_ALPHA = 0.45;
/** Of an icon on the screen, in device pixels, above which it gets the sharper picture, and below which it loses it. */
const LARGE_ABOVE_PX = 76;
const LARGE_UNTIL_PX = 56;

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
  let tickedAtMs: number | null = null;
  let turnedAtMs = 0;
  let turnedFor = '';
  /** Icons that give way to the followed aircraft, or are on their way back. */
  let dimmed = 0;
  const close: Aircraft[] = [];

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
    const elapsedMs = tickedAtMs === null ? null : nowMs - tickedAtMs;
    if (elapsedMs !== null && elapsedMs >= 0 && elapsedMs < SHORTEST_PAUSE_MS) {
      moveClose();
      return;
    }
    tickedAtMs = nowMs;
    const stepS = elapsedMs === null ? FIRST_STEP_S : Math.min(LONGEST_STEP_S, Math.max(0, elapsedMs / 1000));
    drawFleet(scene, nowMs, stepS);
  }

  function drawFleet(scene: Scene, nowMs: number, stepS: number): void {
    const { camera } = scene;
    const pose = cameraPoseSignature(camera);
    const isTurning = pose !== turnedFor || !(Math.abs(nowMs - turnedAtMs) < ROTATION_PAUSE_MS);
    if (isTurning) {
      turnedFor = pose;
      turnedAtMs = nowMs;
    }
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
      if (aircraft.id === state.trackedId) continue;
      const { billboard } = aircraft;
      const isPlaced = motion.displayPosition(aircraft, place, shownMs) !== null;
      const distanceM = Cartesian3.distance(camera.positionWC, isPlaced ? place : billboard.position);
      aircraft.distanceM = distanceM;
      if (isPlaced) moveTo(billboard, distanceM);

      if (!horizon.isPointVisible(aircraft.cullPosition ?? billboard.position)) {
        hide(aircraft);
        continue;
      }
      const sizePx =
        ICON_SIZE_PX * billboard.scale * nearFarScalarValueAtDistance(billboard.scaleByDistance, distanceM);
      treatment.focusFactor = isDimming ? focusFactor(aircraft, scene, nowMs, target, sizePx / 2) : 1;
      const alpha = treat(aircraft);
      const courseDeg = motion.turnDisplayCourse(aircraft, stepS);
      if (distanceM < SMOOTH_WITHIN_M) close.push(aircraft);
      if (isModelling && isPlaced && models.draw(aircraft, place, courseDeg, alpha)) {
        if (billboard.show) billboard.show = false;
        continue;
      }
      const hasAppeared = !billboard.show;
      if (hasAppeared) billboard.show = true;
      if (!aircraft.isDrawnFar) {
        sharpen(aircraft, sizePx * density);
        if (isTurning || hasAppeared) turn(billboard, scene, courseDeg);
      }
      if (aircraft.pictureUrl !== billboard.image) icons.showPicture(aircraft);
    }
  }

  function moveClose(): void {
    const shownMs = clock.shownMs();
    for (const aircraft of close) {
      if (aircraft.id === state.trackedId || !motion.displayPosition(aircraft, place, shownMs)) continue;
      if (aircraft.model.isRendering) models.move(aircraft, place);
      else moveTo(aircraft.billboard, aircraft.distanceM);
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

  function sharpen(aircraft: Aircraft, sizePx: number): void {
    const isLarge = sizePx > (aircraft.hasLargeIcon ? LARGE_UNTIL_PX : LARGE_ABOVE_PX);
    if (isLarge !== aircraft.hasLargeIcon) icons.setLarge(aircraft, isLarge);
  }

  return Object.freeze({
    tick,
    /** Turns all icons with the next tick. */
    requestRotationPass(): void {
      turnedFor = '';
    },
    /** The next frame has its tick, however short ago the last one was. */
    hurry(): void {
      turnedFor = '';
      tickedAtMs = null;
    },
  });
}

/** Behind the Earth. It comes out with its nose where it then is. */
function hide(aircraft: Aircraft): void {
  aircraft.displayCourseDeg = null;
  if (aircraft.billboard.show) aircraft.billboard.show = false;
  if (aircraft.model.isRendering) aircraft.model.hide();
}

function moveTo(billboard: Aircraft['billboard'], distanceM: number): void {
  const leastM = Math.max(LEAST_MOVE_M, distanceM * LEAST_MOVE_RATIO);
  if (Cartesian3.distanceSquared(billboard.position, place) > leastM * leastM) billboard.position = place;
}

function turn(billboard: Aircraft['billboard'], scene: Scene, courseDeg: number): void {
  const rotation = screenRotationForCourse(scene, billboard.position, courseDeg, billboard.rotation);
  const change = CesiumMath.negativePiToPi(rotation - billboard.rotation);
  if (Math.abs(change) > LEAST_ROTATION_RAD) billboard.rotation = rotation;
}
