import type { TerrainSource } from '../serverClient/requestServices.ts';
import { createFireAnchors } from './anchors.ts';
import { createGroundFloor } from './groundFloor.ts';
import { createGroundSnap } from './groundSnap.ts';
import { createMeshFloor } from './meshFloor.ts';
import { createTerrainHeights } from './terrainHeights.ts';

export interface SurfaceServicesOptions {
  terrainSource: TerrainSource;
  /** Ends the services: heights are forgotten, nothing more is asked for. */
  signal?: AbortSignal | null;
  /** Tells of changes of the map stack. */
  eventTarget?: EventTarget;
}

export type SurfaceServices = ReturnType<typeof createSurfaceServices>;

/** Everything that places things on the ground, be it terrain or 3D tiles. */
export function createSurfaceServices({ terrainSource, signal, eventTarget }: SurfaceServicesOptions) {
  const terrain = createTerrainHeights({ source: terrainSource, signal });
  const groundFloor = createGroundFloor({ terrain, signal });
  const meshFloor = createMeshFloor({ groundFloor, signal, eventTarget });
  const { cachedGroundFloor, cachedMeshFloor, GROUND_FLOOR_LIFT_M, meshFloorPreferred, warmGroundFloor } = groundFloor;

  return Object.freeze({
    terrain,
    groundFloor,
    meshFloor,
    /** Each layer makes a snap of its own. */
    groundSnap: Object.freeze({ createGroundSnap: () => createGroundSnap({ groundFloor }) }),
    anchors: createFireAnchors(groundFloor),
    /** What the page's controls need of all this. */
    controlServices: Object.freeze({
      cachedGroundFloor,
      cachedMeshFloor,
      GROUND_FLOOR_LIFT_M,
      meshFloorPreferred,
      warmGroundFloor,
      sampleMeshFloorCells: meshFloor.sampleMeshFloorCells,
    }),
  });
}
