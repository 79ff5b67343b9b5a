interface LatLon {
  readonly lat: number;
  readonly lon: number;
}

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

/** How high the ground is, cheap enough to ask for thousands of objects in every frame. Heights are ellipsoidal. */
export interface GroundFloor {
  readonly GROUND_FLOOR_LIFT_M: number;
  readonly MESH_FLOOR_BELOW_PRIOR_M: number;
  readonly MESH_FLOOR_ABOVE_PRIOR_M: number;
  readonly FLOOR_CELL_DEG: number;
  readonly NEIGHBOR_FLOOR_MIN_SAMPLES: number;
  readonly CORRIDOR_MAX_CELLS: number;
  readonly CORRIDOR_WALK_STEP_DEG: number;
  readonly CELL_HYSTERESIS_DEG: number;
  readonly FLOOR_RESOLVE_DEADLINE_MS: number;

  coarseFloorCoord(lat: number, lon: number): FloorCell;
  floorAltitudeM(altitudeM: number | null, groundM: number | null, liftM?: number): number | null;
  /** The height to show instead, or null to leave it. */
  displayFloorHeightM(heightM: number | null, groundM: number | null, liftM?: number): number | null;

  cachedGroundFloor(lat: number, lon: number): number | null;
  cachedMeshFloor(lat: number, lon: number): number | null;
  neighborFloorM(point: LatLon): number | null;
  stickyFloorCell(lat: number, lon: number, previousCell?: FloorCell | null): FloorCell;

  corridorFloorCells(path: readonly LatLon[]): FloorCell[];
  allocateCorridorCells(
    corridors: readonly Corridor[],
    claimed: Set<string>,
    budget: number,
    depth: number,
    rotation?: number,
    isResolved?: (cell: FloorCell) => boolean,
  ): FloorCell[];

  setMeshFloorPreferred(preferred: boolean): void;
  meshFloorPreferred(): boolean;
  reportMeshFloorCell(lat: number, lon: number, heightM: number): void;
  meshFloorSampleWithinPrior(sampleM: number, priorM: number | null): boolean;
  reportValidatedMeshFloorCell(lat: number, lon: number, heightM: number): boolean;

  resolveGroundFloorCells(points: readonly LatLon[], options?: { signal?: AbortSignal | null }): Promise<void>;
  resolveGroundFloorCellsBounded(points: readonly LatLon[]): Promise<void>;
  warmGroundFloor(points: readonly LatLon[]): void;
}
