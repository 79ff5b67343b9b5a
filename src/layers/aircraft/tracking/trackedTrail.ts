import { Cartesian3, Cartographic, Math as CesiumMath, Ellipsoid } from '@cesium/engine';
import type { LayerServices } from '../../../data/layerServices.ts';
import { courseBetween } from '../../../engine/localAxes.ts';
import { NewestRequest } from '../../../lib/newestRequest.ts';
import type { Trail } from '../../../overlay/sprites/trails.ts';
import type { TrackPoint } from '../contacts.ts';
import type { Aircraft } from '../fleet/aircraft.ts';
import { type FleetState, trackedAircraft } from '../fleet/fleetState.ts';
import { type FlightFix, MAX_GAP_MS } from '../motion/aircraftTrack.ts';
import { wrapDeg180 } from '../motion/kinematics.ts';
import type { TrackedModelView, TrackedMotion } from '../motion/trackedMotion.ts';
import { readAltimeter } from './altimeter.ts';

const WIDTH_PX = 2.5;
const MAX_POINTS = 400;
const HISTORY_LIMIT_MS = 8_000;
/** The path is kept so closely that the line never cuts a corner. */
const STRAIGHT_STEP_MS = 20_000;
const TURN_STEP_MS = 1_000;
const TURN_STEP_DEG = 2;

interface TrailPoint {
  readonly epochMs: number;
  readonly position: Cartesian3;
  readonly isOnGround: boolean;
}

export interface TrackedTrailOptions extends Pick<LayerServices, 'trails' | 'geoid' | 'surface'> {
  state: FleetState;
  trackedMotion: TrackedMotion;
  getModelView: () => TrackedModelView | null;
  /** A CSS colour. */
  color: string;
  /** Where nothing tells how high the aircraft was. */
  unknownAltitudeM: number;
}

export type TrackedTrail = ReturnType<typeof createTrackedTrail>;

/**
 * The line behind the followed aircraft: what its feed remembers of the flight, and from then on the very path that it
 * was shown to fly. Its last stretch moves with the aircraft.
 */
export function createTrackedTrail({
  state,
  trackedMotion,
  getModelView,
  trails,
  geoid,
  surface: { groundFloor },
  color,
  unknownAltitudeM,
}: TrackedTrailOptions) {
  const { clock } = state;
  let points: TrailPoint[] = [];
  /** How many points the line shows. The newest are left out while the aircraft's icon or model covers them. */
  let settled = 0;
  let lastCourseDeg = 0;
  let isVisible = true;
  let line: Trail | null = null;
  const history = new NewestRequest();

  function start(aircraft: Aircraft): void {
    const { viewer } = state;
    if (!viewer) return;
    clear();
    points = reportsOf(aircraft, Number.NEGATIVE_INFINITY, clock.shownMs());
    lastCourseDeg = aircraft.track.courseDeg;
    line ??= trails.createTrail(viewer, { color, width: WIDTH_PX });
    line.setVisible(isVisible);
    void recall(aircraft, history.start().signal);
  }

  /** Asks the feed where the aircraft has been. Without an answer the trail begins here. */
  async function recall(aircraft: Aircraft, trailEnd: AbortSignal): Promise<void> {
    const { source } = state.feed;
    if (!source.getTrack) return;
    const signal = AbortSignal.any([trailEnd, state.lifetime.signal, AbortSignal.timeout(HISTORY_LIMIT_MS)]);
    try {
      const { records } = await source.getTrack(aircraft.record.sourceReference || aircraft.id, { signal });
      if (records.length === 0) return;
      await geoid.ensureGeoidReady();
      const places = records.map(({ latitude, longitude }) => ({ lat: latitude, lon: longitude }));
      await groundFloor.resolveGroundFloorCellsBounded(places);
      if (trailEnd.aborted || state.lifetime.signal.aborted) return;
      remember(aircraft, place(records, readAltimeter(aircraft, state.fleet.values(), geoid.geoidHeight)));
    } catch {
      // The feed doesn't remember.
    }
  }

  /** Feeds may tell more than is shown yet: the trail mustn't run ahead, but the aircraft can fly through those places. */
  function remember(aircraft: Aircraft, past: readonly TrailPoint[]): void {
    const { track } = aircraft;
    const shownMs = clock.shownMs();
    const flown = past.filter(({ epochMs }) => epochMs <= shownMs);
    const untilMs = flown.at(-1)?.epochMs ?? Number.NEGATIVE_INFINITY;
    const reported = reportsOf(aircraft, untilMs, shownMs);
    const step = state.rules.thinsLongTrails ? Math.ceil(flown.length / Math.max(1, MAX_POINTS - reported.length)) : 1;
    points = [...flown.filter((_, index) => (flown.length - 1 - index) % step === 0), ...reported].slice(-MAX_POINTS);
    settled = 0;

    const [firstFix] = track.fixes;
    const ahead = past.slice(Math.max(0, flown.length - 1)).filter(({ epochMs }) => epochMs < firstFix!.epochMs);
    const isJoined = ahead.length > 0 && firstFix!.epochMs - ahead.at(-1)!.epochMs < MAX_GAP_MS;
    const way = isJoined ? [...ahead, firstFix!] : ahead;
    const fillIn = () => track.recall(way.flatMap((point, index) => fixOf(point, way[index + 1])));
    // One that was heard for the first time a moment ago was shown where it may have come from. Better put it right at
    // once, as the camera has only just come, than let it drift there for a minute.
    if (firstFix!.epochMs > shownMs) fillIn();
    else track.change(shownMs, fillIn);
  }

  function place(flown: readonly TrackPoint[], toHeight: (altitudeM: number) => number): TrailPoint[] {
    const heights = flown.map(({ latitude, longitude, baroAltitudeM }) => {
      const reportedM =
        baroAltitudeM === null ? null : toHeight(baroAltitudeM) + geoid.geoidHeight(latitude, longitude);
      return groundFloor.floorAltitudeM(reportedM, groundFloor.cachedGroundFloor(latitude, longitude));
    });
    let heightM = heights.find((height) => height !== null) ?? unknownAltitudeM;
    return flown.map(({ latitude, longitude, onGround, observedAtMs }, index) => {
      heightM = heights[index] ?? heightM;
      const position = Cartesian3.fromDegrees(longitude, latitude, heightM);
      return { epochMs: observedAtMs, position, isOnGround: onGround };
    });
  }

  /** Notes where the aircraft is, when it has gone far enough or turned. */
  function follow({ track }: Aircraft, position: Cartesian3): void {
    const shownMs = clock.shownMs();
    const last = points.at(-1);
    const elapsedMs = shownMs - (last?.epochMs ?? Number.NEGATIVE_INFINITY);
    const hasTurned = Math.abs(wrapDeg180(track.courseDeg - lastCourseDeg)) >= TURN_STEP_DEG;
    if (elapsedMs < (hasTurned ? TURN_STEP_MS : STRAIGHT_STEP_MS)) return;
    // Nobody looked for a while: the reports in between tell the way.
    if (last && elapsedMs > 2 * STRAIGHT_STEP_MS) {
      points.push(...reportsOf({ track }, last.epochMs, shownMs));
    }
    points.push({ epochMs: shownMs, position: Cartesian3.clone(position), isOnGround: track.isOnGround });
    lastCourseDeg = track.courseDeg;
    const surplus = points.length - MAX_POINTS;
    if (surplus > 0) {
      points.splice(0, surplus);
      settled = 0;
    }
  }

  function update(): void {
    const aircraft = trackedAircraft(state);
    const position = trackedMotion.trackedDisplayCached();
    if (!aircraft || !position || !line) {
      line?.setHead();
      return;
    }
    follow(aircraft, position);
    const model = getModelView();
    const radiusM = model?.radiusM ?? trackedMotion.iconTailM();
    const outside = countOutside(points, model?.center ?? position, radiusM);
    if (outside !== settled) {
      settled = outside;
      line.setPositions(points.slice(0, settled).map(onGround));
    }
    const last = points[settled - 1];
    const start = last && onGround(last);
    line.setHead(start, model?.trailAnchor ?? (start && before(position, start, radiusM)));
  }

  /** The height of the ground is often known only later, or better. */
  function onGround({ position, isOnGround }: TrailPoint): Cartesian3 {
    const surface = isOnGround && Cartographic.fromCartesian(position, Ellipsoid.WGS84, cartographic);
    if (!surface) return position;
    const { latitude, longitude } = surface;
    const floorM = groundFloor.cachedGroundFloor(CesiumMath.toDegrees(latitude), CesiumMath.toDegrees(longitude));
    if (floorM === null) return position;
    surface.height = floorM + groundFloor.GROUND_FLOOR_LIFT_M;
    return Cartographic.toCartesian(surface, Ellipsoid.WGS84, position);
  }

  function clear(): void {
    history.cancel();
    points = [];
    settled = 0;
    line?.clear();
  }

  return Object.freeze({
    start,
    /** In every frame. */
    update,
    clear,
    setVisible(visible: boolean): void {
      isVisible = visible;
      line?.setVisible(visible);
    },
    destroy(): void {
      clear();
      line?.destroy();
      line = null;
    },
    getDiagnostics: () => ({ points: points.length, settled }),
  });
}

const cartographic = new Cartographic();

function reportsOf({ track }: Pick<Aircraft, 'track'>, afterMs: number, untilMs: number): TrailPoint[] {
  return track.fixes
    .filter(({ epochMs, isInvented }) => epochMs > afterMs && epochMs <= untilMs && !isInvented)
    .map(({ epochMs, position, isOnGround }) => ({ epochMs, position: Cartesian3.clone(position), isOnGround }));
}

function fixOf({ epochMs, position, isOnGround }: TrailPoint, next: TrailPoint | undefined): FlightFix[] {
  const courseDeg = next && courseBetween(position, next.position);
  if (!next || typeof courseDeg !== 'number') return [];
  const speedMps = (1000 * Cartesian3.distance(position, next.position)) / (next.epochMs - epochMs);
  return [{ epochMs, position, speedMps, courseDeg, isOnGround }];
}

/** Without the newest points that lie within the aircraft as it is shown, which the line would otherwise pierce. */
function countOutside(points: readonly TrailPoint[], center: Cartesian3, radiusM: number): number {
  let count = points.length;
  while (count > 0 && Cartesian3.distance(points[count - 1]!.position, center) < radiusM) count -= 1;
  return count;
}

const tail = new Cartesian3();

function before(end: Cartesian3, start: Cartesian3, lengthM: number): Cartesian3 {
  const distanceM = Cartesian3.distance(start, end);
  return Cartesian3.lerp(end, start, Math.min(1, lengthM / distanceM), tail);
}
