import type { TerrainHeights } from './terrainHeights.ts';

/** The ground may be asked for no longer while the camera waits. */
const ASK_LIMIT_MS = 1500;
/** Maps disagree by so much on how high the ground is, so that a camera this far below may still stand on it. */
const TOLERANCE_M = 50;
const MIN_CLEARANCE_M = 100;

/**
 * The height from which to show a place, in metres above the ellipsoid. People and tools that write a view by hand think
 * of heights above the ground: in the mountains these would put the camera into the rock.
 */
export async function heightAboveGround(
  terrain: Pick<TerrainHeights, 'resolveEllipsoidalGround'>,
  { lat, lon, heightM }: { lat: number; lon: number; heightM: number },
): Promise<number> {
  const answer = terrain.resolveEllipsoidalGround([{ lat, lon }], { signal: AbortSignal.timeout(ASK_LIMIT_MS) });
  const [ground] = await answer.catch(() => []);
  const groundM = ground?.ellipsoid ?? null;
  if (groundM === null || heightM >= groundM - TOLERANCE_M) return heightM;
  return groundM + Math.max(heightM, MIN_CLEARANCE_M);
}
