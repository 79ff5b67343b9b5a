import type { FireAnchors } from './anchors.ts';
import type { GroundFloor } from './groundFloor.ts';
import type { GroundSnap } from './groundSnap.ts';
import type { MeshFloor } from './meshFloor.ts';
import type { TerrainHeights } from './terrainHeights.ts';

/** Everything that places things on the ground, be it terrain or 3D tiles. */
export interface SurfaceServices {
  readonly terrain: TerrainHeights;
  readonly groundFloor: GroundFloor;
  readonly meshFloor: MeshFloor;
  /** Each call makes a snap of its own. */
  readonly groundSnap: { createGroundSnap(): GroundSnap };
  readonly anchors: FireAnchors;
  /** What the page's controls need of it. */
  readonly controlServices: SurfaceControlServices;
}

export type SurfaceControlServices = Pick<
  GroundFloor,
  'cachedGroundFloor' | 'cachedMeshFloor' | 'GROUND_FLOOR_LIFT_M' | 'meshFloorPreferred' | 'warmGroundFloor'
> &
  Pick<MeshFloor, 'sampleMeshFloorCells'>;
