import type { GroundFloor } from './groundFloor.ts';

/** High enough above the ground that a marker isn't cut by it. */
const FIRE_ANCHOR_LIFT_M = 5;

/** Where markers of fires and other points stand. */
export function createFireAnchors({
  cachedGroundFloor,
  resolveGroundFloorCells,
}: Pick<GroundFloor, 'cachedGroundFloor' | 'resolveGroundFloorCells'>) {
  return Object.freeze({
    /** Metres above the ellipsoid; 0 while the ground is unknown. */
    fireAnchorHeight(lat: number, lon: number): number {
      const floor = cachedGroundFloor(lat, lon);
      return floor === null ? 0 : floor + FIRE_ANCHOR_LIFT_M;
    },

    /** True when some of the points gained a floor, and so should be drawn again. */
    async warmFireAnchorFloors(points: readonly { readonly lat: number; readonly lon: number }[]): Promise<boolean> {
      const cold = points.filter(({ lat, lon }) => cachedGroundFloor(lat, lon) === null);
      if (cold.length === 0) return false;
      await resolveGroundFloorCells(cold);
      return cold.some(({ lat, lon }) => cachedGroundFloor(lat, lon) !== null);
    },
  });
}
