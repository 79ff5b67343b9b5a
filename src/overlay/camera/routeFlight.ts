import { Cartesian3, Cartographic, Math as CesiumMath, Ellipsoid, Matrix3, Quaternion } from '@cesium/engine';
import { clamp } from '../../lib/clamp.ts';
import type { MotionSpeed } from './cameraMotion.ts';
import {
  approachValue,
  ROUTE_CINEMA,
  ROUTE_SPEEDS_MPS,
  routeAltitudeOffsetM,
  routeBankTargetDeg,
  routeColdSeedFloorM,
  routeEyeHeightM,
  routeRampFraction,
  routeSpeedProfile,
  signedTurnRad,
} from './routeCinema.ts';
import { RouteFloor, type RouteFloorSources } from './routeFloor.ts';
import { levelled, type RoutePath, routeHorizontalDirection, routePointAt } from './routePath.ts';
import { MAX_STEP_S } from './takeCamera.ts';

const MIN_FLIGHT_S = 0.5;
/** So long a flight waits to learn the ground under its first stretch. */
const MAX_ARMING_S = 1.2;
const SINK_RATE_MPS = 10;

/** A turn is measured over so many seconds of travel to either side. */
const TURN_WINDOW_S = 2;
const MIN_TURN_WINDOW_M = 20;
/** The camera looks where the route leads in so many seconds. */
const LOOK_AHEAD_S = 6.5;
const LOOK_AHEAD_M = { least: 120, most: 600 } as const;

/** How fast each value follows its target, per second. */
const RATES = { bankLead: 2.2, bank: 1.6, liftBank: 0.5, heading: 1.6, offset: 0.9 } as const;

export interface RouteFlightOptions extends RouteFloorSources {
  readonly path: RoutePath;
  readonly speed?: MotionSpeed;
  /** Where the camera is when the flight begins. */
  readonly cameraHeightM?: number;
  readonly reducedMotion?: boolean;
}

export interface RouteFlight {
  readonly path: RoutePath;
  readonly floor: RouteFloor;
  readonly durationS: number;
  /** The share of its time that it takes to get under way. */
  readonly ramp: number;
  readonly coldSeedFloorM: number;
  readonly safeHoldHeightM: number;
  readonly reducedMotion: boolean;
  armS: number;
  departed: boolean;
  /** Share of the time flown. */
  u: number;
  traveledM: number;
  groundSpeedMps: number;
  appliedHeightM: number;
  offsetM: number;
  bankLeadDeg: number;
  bankDeg: number;
  liftBankDeg: number;
  headingDir: Cartesian3 | undefined;
}

export interface RouteProgress {
  readonly progress: number;
  readonly bankDeg: number;
  readonly groundSpeedMps: number;
  readonly traveledM: number;
  readonly totalM: number;
  readonly reducedMotion: boolean;
  readonly arming: boolean;
  readonly floorKnown: boolean;
  readonly floorFromMeshProbe: boolean;
  readonly meshProbeSpent: boolean;
}

/** Where the camera belongs now. The next step overwrites it. */
export interface RoutePose {
  arming: false;
  finished: boolean;
  progress: number;
  readonly eye: Cartesian3;
  readonly direction: Cartesian3;
  readonly up: Cartesian3;
  bankDeg: number;
  heightM: number;
  /** Above the ground. */
  aglM: number;
  groundSpeedMps: number;
}

const ARMING = Object.freeze({ arming: true, finished: false, progress: 0, bankDeg: 0 });

/** Prepares a low flight along a route, as from a camera aircraft. */
export function createRouteFlight({
  path,
  speed = 'normal',
  cameraHeightM = Number.NaN,
  reducedMotion = false,
  ...sources
}: RouteFlightOptions): RouteFlight {
  const durationS = Math.max(MIN_FLIGHT_S, path.totalM / ROUTE_SPEEDS_MPS[speed]);
  const startM = Cartographic.fromCartesian(path.pts[0]!).height;
  return {
    path,
    floor: new RouteFloor(path, sources),
    durationS,
    ramp: routeRampFraction(durationS),
    coldSeedFloorM: routeColdSeedFloorM(startM, cameraHeightM),
    safeHoldHeightM: cameraHeightM,
    reducedMotion,
    armS: 0,
    departed: false,
    u: 0,
    traveledM: 0,
    groundSpeedMps: 0,
    appliedHeightM: Number.NaN,
    offsetM: Number.NaN,
    bankLeadDeg: 0,
    bankDeg: 0,
    liftBankDeg: 0,
    headingDir: undefined,
  };
}

const pose: RoutePose = {
  arming: false,
  finished: false,
  progress: 0,
  eye: new Cartesian3(),
  direction: new Cartesian3(),
  up: new Cartesian3(),
  bankDeg: 0,
  heightM: 0,
  aglM: 0,
  groundSpeedMps: 0,
};
const profile = { distance: 0, speed: 0 };
const point = new Cartesian3();
const normal = new Cartesian3();
const here = new Cartographic();
const ahead = new Cartographic();

export function advanceRouteFlight(flight: RouteFlight, elapsedS: number): RoutePose | typeof ARMING {
  const { path, floor } = flight;
  const seconds = Number.isFinite(elapsedS) ? clamp(elapsedS, 0, MAX_STEP_S) : 0;
  if (isArming(flight, seconds)) return ARMING;

  flight.departed = true;
  flight.u = Math.min(1, flight.u + seconds / flight.durationS);
  routeSpeedProfile(flight.u, flight.ramp, profile);
  flight.traveledM = path.totalM * profile.distance;
  const cruiseMps = path.totalM / (flight.durationS * (1 - flight.ramp));
  flight.groundSpeedMps = cruiseMps * profile.speed;
  const lookM = clamp(LOOK_AHEAD_S * cruiseMps, LOOK_AHEAD_M.least, LOOK_AHEAD_M.most);

  routePointAt(path, flight.traveledM, point);
  Cartographic.fromCartesian(point, undefined, here);
  Ellipsoid.WGS84.geodeticSurfaceNormalCartographic(here, normal);
  steer(flight, cruiseMps, lookM, seconds);
  const bankDeg = flight.bankDeg * profile.speed;
  look(flight.headingDir!, bankDeg);

  floor.keepWarm(flight.traveledM, seconds);
  Cartographic.fromCartesian(routePointAt(path, flight.traveledM + lookM / 2, point), undefined, ahead);
  const sampleM = floor.sample(here, ahead);
  floor.follow(sampleM, flight.coldSeedFloorM, seconds);
  climb(flight, bankDeg, sampleM, seconds);

  Cartesian3.fromRadians(here.longitude, here.latitude, flight.appliedHeightM, undefined, pose.eye);
  pose.finished = flight.u >= 1;
  pose.progress = flight.u;
  pose.bankDeg = bankDeg;
  pose.heightM = flight.appliedHeightM;
  pose.aglM = flight.appliedHeightM - floor.heightM;
  pose.groundSpeedMps = flight.groundSpeedMps;
  return pose;
}

export function routeProgress({ path, floor, ...flight }: RouteFlight): RouteProgress {
  return {
    progress: flight.u,
    bankDeg: flight.bankDeg,
    groundSpeedMps: flight.groundSpeedMps,
    traveledM: flight.traveledM,
    totalM: path.totalM,
    reducedMotion: flight.reducedMotion,
    arming: !flight.departed,
    floorKnown: floor.known,
    floorFromMeshProbe: floor.fromMeshProbe,
    meshProbeSpent: floor.meshProbeSpent,
  };
}

/** Gives the ground's heights a moment to arrive before the flight departs. */
function isArming(flight: RouteFlight, seconds: number): boolean {
  const { floor } = flight;
  if (!floor.canResolve || floor.known || flight.departed || flight.armS >= MAX_ARMING_S) return false;
  flight.armS += seconds;
  return !floor.resolve(flight.traveledM);
}

const behind = new Cartesian3();
const onward = new Cartesian3();
const goal = new Cartesian3();
const turn = new Quaternion();
const turnMatrix = new Matrix3();

/** Turns the heading towards where the route leads, and banks into the turn. */
function steer(flight: RouteFlight, cruiseMps: number, lookM: number, seconds: number): void {
  const { path, traveledM } = flight;
  const windowM = Math.max(MIN_TURN_WINDOW_M, TURN_WINDOW_S * cruiseMps);
  const from = routeHorizontalDirection(path, traveledM - windowM, traveledM, normal, behind);
  const to = routeHorizontalDirection(path, traveledM, traveledM + windowM, normal, onward);
  const turnRad = from && to ? signedTurnRad(from, to, normal) : 0;
  const turnRateDegS = CesiumMath.toDegrees(turnRad) / (2 * TURN_WINDOW_S);
  const targetDeg = routeBankTargetDeg(turnRateDegS, flight.reducedMotion);
  flight.bankLeadDeg = approachValue(flight.bankLeadDeg, targetDeg, RATES.bankLead, seconds);
  flight.bankDeg = approachValue(flight.bankDeg, flight.bankLeadDeg, RATES.bank, seconds);

  const leads = routeHorizontalDirection(path, traveledM, traveledM + lookM, normal, goal) ?? to ?? from;
  if (!flight.headingDir) {
    flight.headingDir = Cartesian3.clone(leads ?? eastward(point));
    return;
  }
  if (!leads) return;
  const share = 1 - Math.exp(-RATES.heading * seconds);
  rotate(flight.headingDir, normal, -signedTurnRad(flight.headingDir, leads, normal) * share, goal);
  if (levelled(goal, normal, 1e-6)) Cartesian3.clone(goal, flight.headingDir);
}

function eastward({ x, y }: Cartesian3): Cartesian3 {
  return Math.hypot(x, y) > 1e-6 ? Cartesian3.normalize(new Cartesian3(-y, x, 0), goal) : Cartesian3.UNIT_X;
}

const right = new Cartesian3();
const downward = new Cartesian3();

/** Points the camera along the heading and down at the ground, leaning into the turn. */
function look(headingDir: Cartesian3, bankDeg: number): void {
  const pitch = CesiumMath.toRadians(ROUTE_CINEMA.pitchDeg);
  const { direction, up } = pose;
  Cartesian3.multiplyByScalar(headingDir, Math.cos(pitch), direction);
  Cartesian3.multiplyByScalar(normal, Math.sin(pitch), downward);
  Cartesian3.normalize(Cartesian3.add(direction, downward, direction), direction);
  Cartesian3.normalize(Cartesian3.cross(direction, normal, right), right);
  Cartesian3.normalize(Cartesian3.cross(right, direction, up), up);
  const bank = CesiumMath.toRadians(bankDeg);
  if (Math.abs(bank) > 1e-6) rotate(up, direction, bank, up);
}

function rotate(vector: Cartesian3, axis: Cartesian3, angle: number, result: Cartesian3): void {
  Matrix3.fromQuaternion(Quaternion.fromAxisAngle(axis, angle, turn), turnMatrix);
  Matrix3.multiplyByVector(turnMatrix, vector, result);
}

/** Finds the camera's height: it clears the ground at once, and sinks no faster than an aircraft would. */
function climb(flight: RouteFlight, bankDeg: number, sampleM: number, seconds: number): void {
  const { floor, traveledM, reducedMotion } = flight;
  flight.liftBankDeg = approachValue(flight.liftBankDeg, bankDeg, RATES.liftBank, seconds);
  const offsetM = routeAltitudeOffsetM(traveledM, flight.liftBankDeg / ROUTE_CINEMA.maxBankDeg, reducedMotion);
  flight.offsetM = approachValue(flight.offsetM, offsetM, RATES.offset, seconds);

  const groundM = Number.isFinite(sampleM) ? sampleM : floor.heightM;
  let heightM = Math.max(routeEyeHeightM(floor.heightM, flight.offsetM), groundM + ROUTE_CINEMA.minClearanceM);
  if (!floor.known && Number.isFinite(flight.safeHoldHeightM)) heightM = Math.max(heightM, flight.safeHoldHeightM);
  if (Number.isFinite(flight.appliedHeightM)) {
    heightM = Math.max(heightM, flight.appliedHeightM - SINK_RATE_MPS * seconds);
  }
  flight.appliedHeightM = heightM;
}
