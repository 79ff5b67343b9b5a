import type { LatLon } from '../../../contract/geo.ts';
import { pause } from '../../lib/abort.ts';
import type { TerrainHeights } from './terrainHeights.ts';

/** How far above the floor an object stands. */
const GROUND_FLOOR_LIFT_M = 1.5;
/** A height read off the 3D tiles may lie so far below the terrain … */
const MESH_FLOOR_BELOW_PRIOR_M = 15;
/** … and so far above: roofs count, cranes and stray tiles don't. */
const MESH_FLOOR_ABOVE_PRIOR_M = 80;
const FLOOR_CELL_DEG = 0.001;
const CELLS_PER_DEG = 1000;
const NEIGHBOR_FLOOR_MIN_SAMPLES = 2;
const CORRIDOR_MAX_CELLS = 12;
const CORRIDOR_WALK_STEP_DEG = 0.000125;
/** Keeps an object on the edge of two cells from hopping between their floors. */
const CELL_HYSTERESIS_DEG = 0.0002;
const FLOOR_RESOLVE_DEADLINE_MS = 1200;

/** A piece of ground 0.001 degree wide, named by its middle; all points in it share one height. */
export type FloorCell = LatLon;

/** The cells that something is about to pass. */
export interface Corridor {
  /** In walking order. */
  readonly cells: readonly FloorCell[];
  /** How many of them have no floor yet. */
  readonly cold: number;
  readonly speedMps: number;
}

export interface GroundFloorOptions {
  terrain: Pick<TerrainHeights, 'cachedRealEllipsoidalGround' | 'resolveEllipsoidalGround'>;
  signal?: AbortSignal | null;
}

export type GroundFloor = ReturnType<typeof createGroundFloor>;

/**
 * How high the ground is, cheap enough to ask for thousands of objects in every frame. Heights are metres above the
 * ellipsoid. They come from the terrain, and from the 3D tiles where those are shown and have been sampled; estimates
 * never count.
 */
export function createGroundFloor({ terrain, signal }: GroundFloorOptions) {
  signal?.throwIfAborted();
  const meshFloors = new Map<number, number>();
  const queue = new Map<number, FloorCell>();
  let meshPreferred = true;
  let warming = false;
  signal?.addEventListener(
    'abort',
    () => {
      meshFloors.clear();
      queue.clear();
    },
    { once: true },
  );

  const terrainFloor = (lat: number, lon: number) => terrain.cachedRealEllipsoidalGround(toCell(lat), toCell(lon));

  function cachedMeshFloor(lat: number, lon: number): number | null {
    return meshPreferred ? (meshFloors.get(cellNumber(lat, lon)) ?? null) : null;
  }

  function cachedGroundFloor(lat: number, lon: number): number | null {
    if (!Number.isFinite(lat) || !Number.isFinite(lon)) return null;
    return cachedMeshFloor(lat, lon) ?? terrainFloor(lat, lon);
  }

  function reportMeshFloorCell(lat: number, lon: number, heightM: number): void {
    const cell = cellNumber(lat, lon);
    if (Number.isFinite(cell) && Number.isFinite(heightM) && !meshFloors.has(cell)) meshFloors.set(cell, heightM);
  }

  /** Adds the cells that have no terrain height, each once. */
  function collectCold(points: readonly LatLon[], cells: Map<number, FloorCell>): Map<number, FloorCell> {
    for (const { lat, lon } of points) {
      const cell = cellNumber(lat, lon);
      if (Number.isFinite(cell) && !cells.has(cell) && terrainFloor(lat, lon) === null) {
        cells.set(cell, coarseFloorCoord(lat, lon));
      }
    }
    return cells;
  }

  async function resolveGroundFloorCells(
    points: readonly LatLon[],
    options?: { signal?: AbortSignal | null },
  ): Promise<void> {
    const cells = collectCold(points, new Map());
    // A failure leaves the floor unknown, which is all that anyone here needs to know.
    if (cells.size > 0) await terrain.resolveEllipsoidalGround([...cells.values()], options).catch(() => {});
  }

  async function warmQueue(): Promise<void> {
    warming = true;
    while (queue.size > 0 && !signal?.aborted) {
      const cells = [...queue.values()];
      queue.clear();
      await terrain.resolveEllipsoidalGround(cells).catch(() => {});
    }
    warming = false;
  }

  return Object.freeze({
    GROUND_FLOOR_LIFT_M,
    FLOOR_RESOLVE_DEADLINE_MS,

    coarseFloorCoord,
    floorAltitudeM,
    displayFloorHeightM,
    stickyFloorCell,
    corridorFloorCells,
    meshFloorSampleWithinPrior,

    cachedGroundFloor,
    /** Null while the 3D tiles aren't shown. */
    cachedMeshFloor,

    /** The lowest floor around a point whose own cell is unknown; null unless two neighbours are known. */
    neighborFloorM({ lat, lon }: LatLon): number | null {
      let lowest = Number.POSITIVE_INFINITY;
      let samples = 0;
      for (let north = -1; north <= 1; north++) {
        for (let east = -1; east <= 1; east++) {
          if (north === 0 && east === 0) continue;
          const floor = cachedGroundFloor(lat + north * FLOOR_CELL_DEG, lon + east * FLOOR_CELL_DEG);
          if (floor === null) continue;
          samples += 1;
          lowest = Math.min(lowest, floor);
        }
      }
      return samples >= NEIGHBOR_FLOOR_MIN_SAMPLES ? lowest : null;
    },

    /** Which cells to request next: see `allocateCells`. */
    allocateCorridorCells(
      corridors: readonly Corridor[],
      claimed: Set<string>,
      budget: number,
      depth: number,
      rotation = 0,
      isResolved = (cell: FloorCell) => cachedGroundFloor(cell.lat, cell.lon) !== null,
    ): FloorCell[] {
      return allocateCells(inTurn(corridors, rotation), claimed, budget, depth, isResolved);
    },

    setMeshFloorPreferred(preferred: boolean): void {
      meshPreferred = preferred;
    },
    meshFloorPreferred: () => meshPreferred,

    /** The first height of a cell stays. */
    reportMeshFloorCell,

    /** Takes a height only if it agrees with the terrain. */
    reportValidatedMeshFloorCell(lat: number, lon: number, heightM: number): boolean {
      if (!meshFloorSampleWithinPrior(heightM, terrainFloor(lat, lon))) return false;
      reportMeshFloorCell(lat, lon, heightM);
      return true;
    },

    /** Settles once the points' floors are known, or can't be; never fails. */
    resolveGroundFloorCells,

    /** The same for someone who waits: settles after 1.2 s at the latest. */
    async resolveGroundFloorCellsBounded(points: readonly LatLon[]): Promise<void> {
      await Promise.race([resolveGroundFloorCells(points), pause(FLOOR_RESOLVE_DEADLINE_MS)]);
    },

    /** Resolves floors in the background. What is asked for during a request goes into the next one, together. */
    warmGroundFloor(points: readonly LatLon[]): void {
      if (signal?.aborted) return;
      collectCold(points, queue);
      if (!warming) void warmQueue();
    },

    getDiagnostics: () => ({ meshPreferred, meshFloors: meshFloors.size, warming, waiting: queue.size }),
  });
}

/** Only this exact form of a coordinate names its cell, also as text. */
function toCell(degrees: number): number {
  return Math.round(degrees * CELLS_PER_DEG) / CELLS_PER_DEG + 0; // never -0
}

function coarseFloorCoord(lat: number, lon: number): FloorCell {
  return { lat: toCell(lat), lon: toCell(lon) };
}

/** One number per cell, because building a text for each lookup would cost more than the lookup. */
function cellNumber(lat: number, lon: number): number {
  return Math.round(lat * CELLS_PER_DEG) * 1e6 + Math.round(lon * CELLS_PER_DEG);
}

function isKnown(value: number | null | undefined): value is number {
  return Number.isFinite(value);
}

function floorAltitudeM(
  altitudeM: number | null | undefined,
  groundM: number | null | undefined,
  liftM = GROUND_FLOOR_LIFT_M,
): number | null {
  if (!isKnown(groundM)) return isKnown(altitudeM) ? altitudeM : null;
  return isKnown(altitudeM) ? Math.max(altitudeM, groundM + liftM) : groundM + liftM;
}

/** The height to show instead; null leaves the height as it is. */
function displayFloorHeightM(
  heightM: number | null | undefined,
  groundM: number | null | undefined,
  liftM = GROUND_FLOOR_LIFT_M,
): number | null {
  return isKnown(heightM) && isKnown(groundM) && heightM < groundM + liftM ? groundM + liftM : null;
}

function meshFloorSampleWithinPrior(sampleM: number, priorM: number | null | undefined): boolean {
  return (
    isKnown(sampleM) &&
    isKnown(priorM) &&
    sampleM >= priorM - MESH_FLOOR_BELOW_PRIOR_M &&
    sampleM <= priorM + MESH_FLOOR_ABOVE_PRIOR_M
  );
}

function stickyFloorCell(lat: number, lon: number, previousCell?: FloorCell | null): FloorCell {
  const reach = FLOOR_CELL_DEG / 2 + CELL_HYSTERESIS_DEG;
  const stays = previousCell && Math.abs(lat - previousCell.lat) <= reach && Math.abs(lon - previousCell.lon) <= reach;
  return stays ? previousCell : coarseFloorCoord(lat, lon);
}

/** The cells along a predicted path, at most 12: the first point's, those on the way, the last point's. */
function corridorFloorCells(path: readonly LatLon[]): FloorCell[] {
  const first = path[0];
  const last = path.findLast(isPoint);
  if (!isPoint(first) || !last) return [];
  const cells = [coarseFloorCoord(first.lat, first.lon)];
  const end = coarseFloorCoord(last.lat, last.lon);

  for (let index = 1; index < path.length && cells.length < CORRIDOR_MAX_CELLS - 1; index++) {
    const from = path[index - 1];
    const to = path[index];
    if (isPoint(from) && isPoint(to)) walkSegment(from, to, cells, end);
  }
  if (!hasCell(cells, end.lat, end.lon)) cells.push(end);
  return cells;
}

function walkSegment(from: LatLon, to: LatLon, cells: FloorCell[], end: FloorCell): void {
  const dLat = to.lat - from.lat;
  const dLon = to.lon - from.lon;
  const steps = Math.ceil(Math.max(Math.abs(dLat), Math.abs(dLon)) / CORRIDOR_WALK_STEP_DEG);
  for (let step = 1; step <= steps && cells.length < CORRIDOR_MAX_CELLS - 1; step++) {
    const lat = toCell(from.lat + (dLat * step) / steps);
    const lon = toCell(from.lon + (dLon * step) / steps);
    if ((lat !== end.lat || lon !== end.lon) && !hasCell(cells, lat, lon)) cells.push({ lat, lon });
  }
}

function hasCell(cells: readonly FloorCell[], lat: number, lon: number): boolean {
  return cells.some((cell) => cell.lat === lat && cell.lon === lon);
}

function isPoint(point: LatLon | null | undefined): point is LatLon {
  return Number.isFinite(point?.lat) && Number.isFinite(point?.lon);
}

/** The neediest and fastest first. Equal ones change places from call to call, so that each has its turn. */
function inTurn(corridors: readonly Corridor[], rotation: number): readonly Corridor[] {
  const ordered = [...corridors].sort((a, b) => b.cold - a.cold || b.speedMps - a.speedMps);
  if (!Number.isFinite(rotation) || rotation === 0) return ordered;
  const turned: Corridor[] = [];
  for (let start = 0, end = 0; start < ordered.length; start = end) {
    const { cold, speedMps } = ordered[start]!;
    while (ordered[end]?.cold === cold && ordered[end]?.speedMps === speedMps) end += 1;
    const run = ordered.slice(start, end);
    const offset = ((rotation % run.length) + run.length) % run.length;
    turned.push(...run.slice(offset), ...run.slice(0, offset));
  }
  return turned;
}

/**
 * Shares a budget of requests among corridors: first everyone's nearest cell, then the next few, then the rest.
 * Known cells come along for free. `claimed` holds what earlier calls took, as "lat,lon".
 */
function allocateCells(
  corridors: readonly Corridor[],
  claimed: Set<string>,
  budget: number,
  depth: number,
  isResolved: (cell: FloorCell) => boolean,
): FloorCell[] {
  const taken: FloorCell[] = [];
  if (budget <= 0) return taken;
  const positions = corridors.map(() => 0);
  let left = budget;

  const takeUpTo = (limit: number) => {
    for (const [index, { cells }] of corridors.entries()) {
      for (; positions[index]! < Math.min(limit, cells.length); positions[index]! += 1) {
        const cell = cells[positions[index]!]!;
        const key = `${cell.lat},${cell.lon}`;
        if (claimed.has(key)) continue;
        if (!isResolved(cell)) {
          if (left <= 0) return;
          left -= 1;
        }
        claimed.add(key);
        taken.push(cell);
      }
    }
  };
  for (const limit of [1, depth, CORRIDOR_MAX_CELLS]) takeUpTo(limit);
  return taken;
}
