import { Cartographic, type Cesium3DTileset, type Scene } from '@cesium/engine';
import { attempt } from '../../lib/attempt.ts';
import { flatDistanceM } from '../../lib/flatEarth.ts';
import type { GroundFloor } from './groundFloor.ts';

const MAX_CAMERA_HEIGHT_M = 25_000;
const MAX_VIEWER_DISTANCE_M = 15_000;
/** Each sample draws a small picture of its own. */
const MAX_SAMPLES_PER_CALL = 40;

/** What doesn't count as ground: scene objects, or the ids that picking them gives. */
export type NotGround = readonly unknown[];

export interface MeshSampling {
  excludeObjects?: NotGround;
  /** Cells far from here are left out. */
  viewerLat?: number | null;
  viewerLon?: number | null;
}

const scratch = new Cartographic();

export interface MeshFloorOptions {
  groundFloor: GroundFloor;
  signal?: AbortSignal | null;
  /** Tells of changes of the map stack. */
  eventTarget?: EventTarget;
}

/** Reads the ground off the 3D tiles, for as long as they are the map that is shown. */
export function createMeshFloor({ groundFloor, signal, eventTarget = window }: MeshFloorOptions) {
  signal?.throwIfAborted();
  eventTarget.addEventListener(
    'zlm:map-stack-changed',
    (event) => {
      const activeId = (event as WindowEventMap['zlm:map-stack-changed']).detail?.activeId;
      if (activeId) groundFloor.setMeshFloorPreferred(activeId === 'photoreal');
    },
    { signal: signal ?? undefined },
  );

  return Object.freeze({
    cachedGroundFloor: groundFloor.cachedGroundFloor,
    visibleTilesetLoaded,

    /** Samples the points' cells that have no mesh floor yet, a few per call. */
    sampleMeshFloorCells(
      scene: Scene,
      points: readonly { readonly lat: number; readonly lon: number }[],
      { excludeObjects, viewerLat, viewerLon }: MeshSampling = {},
    ): void {
      if (!groundFloor.meshFloorPreferred() || !scene.sampleHeightSupported || points.length === 0) return;
      const cameraHeight = scene.camera?.positionCartographic?.height;
      if (!(cameraHeight <= MAX_CAMERA_HEIGHT_M) || !visibleTilesetLoaded(scene)) return;

      const isNear = (lat: number, lon: number) =>
        viewerLat == null ||
        viewerLon == null ||
        flatDistanceM(lat, lon, viewerLat, viewerLon) <= MAX_VIEWER_DISTANCE_M;
      const seen = new Set<string>();
      let samples = 0;
      for (const point of points) {
        if (samples >= MAX_SAMPLES_PER_CALL) return;
        const { lat, lon } = groundFloor.coarseFloorCoord(point.lat, point.lon);
        if (!Number.isFinite(lat + lon) || groundFloor.cachedMeshFloor(lat, lon) !== null || !isNear(lat, lon))
          continue;
        const cell = `${lat},${lon}`;
        if (seen.has(cell)) continue;
        seen.add(cell);
        try {
          const height = scene.sampleHeight(Cartographic.fromDegrees(lon, lat, 0, scratch), excludeObjects as object[]);
          samples += 1;
          if (height !== undefined) groundFloor.reportValidatedMeshFloorCell(lat, lon, height);
        } catch {
          // The engine can't sample just now.
        }
      }
    },
  });
}

/** Whether the 3D tiles that are shown have arrived; false when none are. */
function visibleTilesetLoaded(scene: Scene): boolean {
  return attempt(() => shownTileset(scene)?.tilesLoaded) ?? false;
}

/** The first visible primitive that loads tiles. */
export function shownTileset({ primitives }: Scene): Cesium3DTileset | null {
  for (let index = 0; index < primitives.length; index++) {
    const primitive = primitives.get(index);
    if (primitive?.show !== false && typeof primitive?.tilesLoaded === 'boolean') return primitive;
  }
  return null;
}
