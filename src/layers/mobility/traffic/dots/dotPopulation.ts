import { Cartesian3, NearFarScalar, type PointPrimitiveCollection, type Scene } from '@cesium/engine';
import { WindowProjector } from '../../../../engine/windowProjector.ts';
import { clamp } from '../../../../lib/clamp.ts';
import type { StyleClass } from '../../visualStyle.ts';
import {
  between,
  type Dot,
  type Lane,
  moveDot,
  segmentLengths,
  spawnDistances,
  TRAFFIC_DOT_FADE_MS,
  TRAFFIC_SPEED_BY_CLASS,
} from './dotMotion.ts';
import {
  allocateRoadDotBudgets,
  computeDotCount,
  type DotDemand,
  type DotRoad,
  isEmptyRoad,
  roadKey,
  TRAFFIC_MAX_DOTS,
} from './dotRoads.ts';
import { congestionBucket, dotSizePx, TRAFFIC_DOT_PROFILES } from './dotStyle.ts';
import { easeHeights } from './heightEasing.ts';

/** So many dots may come or go in a frame: a new set of roads fills in over several. */
const TRAFFIC_POPULATION_FRAME_BUDGET = 768;
const TRAFFIC_DOT_FAR_SCALE = 0.55;
/** From this height on the dots below keep their size and colour; nearer the ground they fade with the distance. */
const HIGH_VIEW_M = 4_000;

export interface DotSettings extends DotDemand {
  readonly speedScale: number;
  readonly profile: StyleClass;
}

/** The dots on the roads. A road that stays in view keeps its dots from one load to the next. */
export class DotPopulation {
  readonly lanes = new Map<string, Lane>();
  readonly motion = { publishes: 0, rebuilds: 0, added: 0, removed: 0, recycled: 0 };
  /** Dots are still coming or going. */
  isPopulating = false;
  /** Lanes on the screen are still gliding to new heights. */
  isEasing = false;
  readonly #points: PointPrimitiveCollection;
  readonly #scene: Scene;
  readonly #screen = new WindowProjector();
  readonly #easing = new Set<Lane>();
  #farM = 0;
  #dotCount = 0;
  #nextDotId = 1;
  #lastFrameAt: number | null = null;

  constructor(points: PointPrimitiveCollection, scene: Scene) {
    this.#points = points;
    this.#scene = scene;
  }

  /** The roads that are wanted now. */
  get roads(): DotRoad[] {
    return [...this.lanes.values()].filter(({ isWanted }) => isWanted).map(({ road }) => road);
  }

  /** Adds roads, or replaces them all, and shares the budget anew. Dots fade towards `farM` from the camera. */
  reconcile(
    roads: readonly DotRoad[],
    settings: DotSettings,
    { replace, budget, farM }: { replace: boolean; budget: number; farM: number },
  ): void {
    if (replace) for (const lane of this.lanes.values()) Object.assign(lane, { isWanted: false, target: 0 });
    for (const road of roads) {
      const known = this.lanes.get(roadKey(road));
      if (known) this.#easing.add(Object.assign(known, { road, isWanted: true }));
      else this.lanes.set(roadKey(road), createLane(road));
    }
    const wanted = [...this.lanes.values()].filter(({ isWanted }) => isWanted);
    const shares = allocateRoadDotBudgets(
      wanted.map(({ road }) => computeDotCount(road, settings)),
      budget,
    );
    for (const [index, lane] of wanted.entries()) lane.target = shares[index]!;
    this.#farM = replace ? farM : Math.max(farM, this.#farM);
    this.motion.publishes++;
    this.restyle(settings);
  }

  /** Gives every dot the look and the pace of its road's flow. */
  restyle(settings: DotSettings): void {
    for (const lane of this.lanes.values()) {
      const { flow, type } = lane.road;
      lane.bucket = congestionBucket(flow);
      lane.sizePx = dotSizePx(type, lane.bucket, settings.profile);
      lane.speedFactor = clamp(flow?.level ?? 1, 0.15, 1);
      lane.creeps = lane.bucket === 'jam' && settings.jamDensityOn;
      if (isEmptyRoad(lane.road, settings)) lane.target = 0;
      const look = this.#lookOf(lane, settings);
      for (const { point } of lane.dots) Object.assign(point, look);
    }
    this.isPopulating = true;
  }

  animate(now: number, settings: DotSettings): void {
    const seconds = Math.min(0.1, (now - (this.#lastFrameAt ?? now - 16)) / 1000);
    this.#lastFrameAt = now;
    if (this.isPopulating) this.#populate(now, settings);
    this.#easeHeights(seconds);
    for (const lane of this.lanes.values()) {
      for (const dot of lane.dots) {
        if (moveDot(dot, lane, seconds, now, settings.speedScale)) continue;
        dot.id = this.#nextDotId++;
        dot.bornAt = now;
        dot.segment = 0;
        dot.alongM = 0;
        this.motion.recycled++;
      }
    }
  }

  countBuckets() {
    const counts = { free: 0, slow: 0, jam: 0, sim: 0 };
    for (const { bucket, dots } of this.lanes.values()) counts[bucket] += dots.length;
    return counts;
  }

  clear(): void {
    if (this.#dotCount > 0) this.motion.rebuilds++;
    this.#points.removeAll();
    this.lanes.clear();
    this.#easing.clear();
    this.#dotCount = 0;
    this.isPopulating = false;
    this.isEasing = false;
  }

  #easeHeights(seconds: number): void {
    this.isEasing = false;
    if (this.#easing.size > 0) this.#screen.setView(this.#scene);
    for (const lane of this.#easing) {
      const moving = easeHeights(lane, seconds, this.#screen);
      if (!moving) this.#easing.delete(lane);
      this.isEasing ||= moving === 'on screen';
    }
  }

  #populate(now: number, settings: DotSettings): void {
    let work = TRAFFIC_POPULATION_FRAME_BUDGET;
    this.isPopulating = false;
    for (const [key, lane] of this.lanes) {
      const { dots, target } = lane;
      for (let i = dots.length - 1; i >= 0 && work > 0; i--) {
        if (now - dots[i]!.retiredAt < TRAFFIC_DOT_FADE_MS) continue;
        this.#points.remove(dots.splice(i, 1)[0]!.point);
        this.#dotCount--;
        this.motion.removed++;
        work--;
      }
      const staying = dots.filter(({ retiredAt }) => retiredAt === Number.POSITIVE_INFINITY);
      for (; staying.length > target && work > 0; work--) staying.pop()!.retiredAt = now;
      const missing = Math.min(target - staying.length, work, TRAFFIC_MAX_DOTS - this.#dotCount);
      if (missing > 0) {
        this.#spawn(lane, missing, now, settings);
        work -= missing;
      }
      this.isPopulating ||= dots.length !== target || staying.length + Math.max(0, missing) !== target;
      if (!lane.isWanted && dots.length === 0) {
        this.lanes.delete(key);
        this.#easing.delete(lane);
      }
    }
  }

  #spawn(lane: Lane, count: number, now: number, settings: DotSettings): void {
    const look = this.#lookOf(lane, settings);
    for (const alongM of spawnDistances(lane, count)) {
      const dot: Dot = {
        id: this.#nextDotId++,
        point: this.#points.add(look),
        freeMps: TRAFFIC_SPEED_BY_CLASS[lane.road.type] * between(0.7, 1.3),
        bornAt: now,
        retiredAt: Number.POSITIVE_INFINITY,
        segment: 0,
        alongM,
        stoppedUntil: 0,
        isCreeping: Math.random() < 0.4,
        creepUntil: now + between(0, 2_000),
      };
      moveDot(dot, lane, 0, now, 0);
      lane.dots.push(dot);
    }
    this.#dotCount += count;
    this.motion.added += count;
  }

  #lookOf({ bucket, creeps }: Lane, { profile, heightAboveGroundM }: DotSettings) {
    const { color, outlineColor, outlineWidth } = TRAFFIC_DOT_PROFILES[profile][bucket];
    const isHigh = heightAboveGroundM >= HIGH_VIEW_M;
    const nearM = isHigh ? 1.5 * heightAboveGroundM : 100;
    const [scaleFarM, fadeFarM] = [Math.max(8_000, this.#farM * 1.5), Math.max(10_000, this.#farM * 1.8)];
    return {
      color,
      outlineColor,
      outlineWidth,
      scaleByDistance: new NearFarScalar(
        nearM,
        isHigh ? 1 : 1.5,
        Math.max(scaleFarM, 2 * nearM),
        creeps ? TRAFFIC_DOT_FAR_SCALE : 0.3,
      ),
      translucencyByDistance: new NearFarScalar(nearM, 1, Math.max(fadeFarM, 2 * nearM), 0),
    };
  }
}

function createLane(road: DotRoad): Lane {
  const waypoints = road.waypoints.map((point) => Cartesian3.clone(point));
  if (road.direction === -1) waypoints.reverse();
  const segmentDist = segmentLengths(waypoints);
  return {
    road,
    waypoints,
    segmentDist,
    dots: [],
    target: 0,
    isWanted: true,
    bucket: 'sim',
    sizePx: 0,
    speedFactor: 1,
    creeps: false,
  };
}
