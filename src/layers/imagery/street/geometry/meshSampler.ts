import { Cartographic, Cesium3DTileset, type Scene } from '@cesium/engine';
import type { LatLon, LonLat } from '../../../../../contract/geo.ts';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { cameraNadir } from '../../../../engine/inDegrees.ts';
import { attempt } from '../../../../lib/attempt.ts';
import { clamp } from '../../../../lib/clamp.ts';
import { Listeners } from '../../../../lib/listeners.ts';
import { scheduleIdle } from '../../../../lib/scheduleIdle.ts';
import type { HeightLookup } from './groundCaster.ts';
import { streetDistanceM } from './lines.ts';

export const MESH_SAMPLE_RADIUS_M = 900;
const MESH_SAMPLE_BUDGET_MS = 6;
const MESH_CELL_DEG = 0.0001;
const MESH_CACHE_MAX = 80_000;
const RING_WIDTH_M = 5;
const RECENTRE_M = 100;
/** Finer tiles load as the camera nears, so a height taken from farther away is taken again at half the distance. */
const REFINE_BEYOND_M = 40;
const MIN_CHANGE_M = 0.5;
const FAILED_CELL_PAUSE_MS = 8000;
const TILES_LOADING_PAUSE_MS = 500;
const REPORT_DELAY_MS = 700;
const IDLE_TIMEOUT_MS = 300;
const POINTS_BETWEEN_CLOCK_CHECKS = 256;

interface Cell extends LatLon {
  readonly key: number;
}

interface Eye extends LatLon {
  readonly heightM: number;
}

export interface MeshSamplerOptions {
  getViewer: () => GlobeViewer | null;
  groundAt: HeightLookup;
  /** Whether a sampled height is believable over terrain of this height. */
  withinPrior: (sampleM: number, terrainM: number) => boolean;
  tilesReady: (scene: Scene) => boolean;
  now?: () => number;
}

export function meshCellKey(lon: number, lat: number): number {
  return (Math.round(lon / MESH_CELL_DEG) + 1_800_001) * 2_000_000 + Math.round(lat / MESH_CELL_DEG) + 1_000_000;
}

export type MeshHeightSampler = ReturnType<typeof createMeshHeightSampler>;

/** Measures the surface of the 3D tiles near the camera. Each sample costs a render pass, so it works in idle slices. */
export function createMeshHeightSampler({ getViewer, now = () => performance.now(), ...checks }: MeshSamplerOptions) {
  const heights = new Map<number, { heightM: number; slantM: number }>();
  const retryAt = new Map<number, number>();
  const listeners = new Listeners<readonly LonLat[]>('[Data:StreetLevel] mesh listener');
  const queue = new CellQueue();
  const batches: { readonly points: readonly LonLat[]; readonly eye: Eye; next: number }[] = [];
  const changed: LonLat[] = [];
  let enabled = false;
  let scheduled = false;
  let sampleCostMs = 1;
  let isReportDue = false;

  function schedule(): void {
    if (scheduled || (queue.size === 0 && batches.length === 0)) return;
    scheduled = true;
    scheduleIdle(runSlice, IDLE_TIMEOUT_MS);
  }

  function runSlice(idle?: IdleDeadline): void {
    scheduled = false;
    const viewer = getViewer();
    if (!enabled || !viewer?.scene.sampleHeightSupported) return;
    if (!checks.tilesReady(viewer.scene)) {
      setTimeout(schedule, TILES_LOADING_PAUSE_MS);
      return;
    }
    const deadline = now() + clamp(idle?.timeRemaining() ?? MESH_SAMPLE_BUDGET_MS, 1, MESH_SAMPLE_BUDGET_MS);
    const hasTime = () => now() + sampleCostMs <= deadline;
    const eye = eyeOf(viewer);
    // Every slice gets one thing done, however slow the machine is.
    let hasWorked = queue.centreOn(eye) || batches.length > 0;
    drainBatches(hasTime);
    while (queue.size > 0 && (!hasWorked || hasTime())) {
      sample(viewer.scene, queue.takeNearest(), eye);
      hasWorked = true;
    }
    if (changed.length > 0 && !isReportDue) {
      isReportDue = true;
      setTimeout(report, REPORT_DELAY_MS);
    }
    schedule();
  }

  function drainBatches(hasTime: () => boolean): void {
    for (let batch = batches[0]; batch; batch = batches[0]) {
      for (const point of batch.points.slice(batch.next, batch.next + POINTS_BETWEEN_CLOCK_CHECKS)) {
        const cell = cellOf(point);
        if (isWanted(cell, batch.eye)) queue.add(cell);
      }
      batch.next += POINTS_BETWEEN_CLOCK_CHECKS;
      if (batch.next >= batch.points.length) batches.shift();
      if (!hasTime()) return;
    }
  }

  function isWanted(cell: Cell, eye: Eye): boolean {
    if ((retryAt.get(cell.key) ?? 0) > now()) return false;
    const known = heights.get(cell.key);
    return !known || (known.slantM > REFINE_BEYOND_M && slantM(cell, known.heightM, eye) < known.slantM / 2);
  }

  function sample(scene: Scene, cell: Cell, eye: Eye): void {
    const startedAt = now();
    const heightM = sampleTiles(scene, cell);
    sampleCostMs = 0.75 * sampleCostMs + 0.25 * (now() - startedAt);
    const terrainM = checks.groundAt(cell.lon, cell.lat);
    if (heightM === null || terrainM === null || !checks.withinPrior(heightM, terrainM)) {
      if (retryAt.size >= MESH_CACHE_MAX) retryAt.clear();
      retryAt.set(cell.key, now() + FAILED_CELL_PAUSE_MS);
      return;
    }
    const known = heights.get(cell.key);
    if (!known && heights.size >= MESH_CACHE_MAX) heights.clear();
    heights.set(cell.key, { heightM, slantM: slantM(cell, heightM, eye) });
    if (!known || Math.abs(known.heightM - heightM) >= MIN_CHANGE_M) changed.push([cell.lon, cell.lat]);
  }

  function report(): void {
    isReportDue = false;
    listeners.publish(changed.splice(0));
  }

  return {
    meshAt: (lon: number, lat: number) => heights.get(meshCellKey(lon, lat))?.heightM ?? null,
    request(points: readonly LonLat[]): void {
      const viewer = getViewer();
      if (!enabled || !viewer || points.length === 0) return;
      batches.push({ points, eye: eyeOf(viewer), next: 0 });
      schedule();
    },
    /** Switching off drops the work that waits, and keeps the heights. */
    setEnabled(on: boolean): void {
      enabled = on;
      if (on) return;
      batches.length = 0;
      queue.clear();
    },
    /** The listener gets the cells whose height is new or changed. */
    onSampled: (listener: (cells: readonly LonLat[]) => void) => listeners.add(listener),
  };
}

/** The cells that wait, in rings around the camera. Cells beyond the sampling radius are dropped. */
class CellQueue {
  #centre: LatLon | null = null;
  #rings: Cell[][] = [];
  readonly #keys = new Set<number>();

  get size(): number {
    return this.#keys.size;
  }

  /** True when the camera has moved so far that the cells were sorted anew. */
  centreOn(camera: LatLon): boolean {
    if (this.#centre && streetDistanceM(this.#centre, camera) <= RECENTRE_M) return false;
    const cells = this.#rings.flat();
    this.clear();
    this.#centre = camera;
    for (const cell of cells) this.add(cell);
    return true;
  }

  add(cell: Cell): void {
    const distanceM = streetDistanceM(this.#centre!, cell);
    if (distanceM > MESH_SAMPLE_RADIUS_M || this.#keys.has(cell.key)) return;
    const ring = Math.floor(distanceM / RING_WIDTH_M);
    this.#rings[ring] ??= [];
    this.#rings[ring].push(cell);
    this.#keys.add(cell.key);
  }

  takeNearest(): Cell {
    const cell = this.#rings.find((ring) => ring?.length > 0)!.pop()!;
    this.#keys.delete(cell.key);
    return cell;
  }

  clear(): void {
    this.#rings = [];
    this.#keys.clear();
  }
}

function cellOf([lon, lat]: LonLat): Cell {
  const snap = (value: number) => Math.round(value / MESH_CELL_DEG) * MESH_CELL_DEG;
  return { key: meshCellKey(lon, lat), lon: snap(lon), lat: snap(lat) };
}

const eyeOf = (viewer: GlobeViewer): Eye => ({
  ...cameraNadir(viewer.camera),
  heightM: viewer.camera.positionCartographic.height,
});

const slantM = (cell: Cell, heightM: number, eye: Eye) =>
  Math.hypot(streetDistanceM(cell, eye), Math.max(0, eye.heightM - heightM));

/** The height of the 3D tiles alone: our own lines and markers must not be hit. */
export function sampleTiles(scene: Scene, { lon, lat }: LatLon): number | null {
  const primitives = Array.from({ length: scene.primitives.length }, (_, index) => scene.primitives.get(index));
  const others = primitives.filter((primitive) => !(primitive instanceof Cesium3DTileset));
  return attempt(() => scene.sampleHeight(Cartographic.fromDegrees(lon, lat), others)) ?? null;
}
