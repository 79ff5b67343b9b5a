import type { Scene } from '@cesium/engine';

export interface MeshSampling {
  /** Scene objects, or pick ids, that don't count as ground. */
  excludeObjects?: readonly object[];
  viewerLat?: number | null;
  viewerLon?: number | null;
}

/** Reads the ground off the 3D tiles that are shown. */
export interface MeshFloor {
  sampleMeshFloorCells(
    scene: Scene,
    points: readonly { readonly lat: number; readonly lon: number }[],
    options?: MeshSampling,
  ): void;
  cachedGroundFloor(lat: number, lon: number): number | null;
  visibleTilesetLoaded(scene: Scene): boolean;
}
