import { type HighwayKind, highwaysIn } from './highways.ts';
import type { TileId } from './mercator.ts';
import type { Building } from './town.ts';
import { isLandAt, type Path, riversIn, tileWidthM } from './water.ts';

const HIGHWAY_REACH_M: Readonly<Record<HighwayKind, number>> = { motorway: 34, trunk: 22, primary: 14 };

/** Those that stand in no river, sea or highway: the plan of a town knows nothing of them. */
export function standingBuildings(tile: TileId, buildings: readonly Building[]): Building[] {
  if (!buildings.length) return [];
  const widthM = tileWidthM(tile);
  const strips = [
    ...riversIn(tile).map((river) => ({ path: river.path, reach: (0.65 * river.widthM + 50) / widthM })),
    ...highwaysIn(tile, ['motorway', 'trunk', 'primary']).map(({ kind, path }) => {
      return { path, reach: HIGHWAY_REACH_M[kind] / widthM };
    }),
  ];
  return buildings.filter(({ path }) => {
    const x = (path[0]! + path[4]!) / 2;
    const y = (path[1]! + path[5]!) / 2;
    const isClear = strips.every((strip) => distanceTo(strip.path, x, y) > strip.reach);
    return isClear && isLandAt((tile.x + x) / 2 ** tile.z, (tile.y + y) / 2 ** tile.z);
  });
}

function distanceTo(path: Path, x: number, y: number): number {
  let least = Infinity;
  for (let i = 2; i < path.length; i += 2) {
    const [fromX, fromY] = [path[i - 2]!, path[i - 1]!];
    const [alongX, alongY] = [path[i]! - fromX, path[i + 1]! - fromY];
    const square = alongX ** 2 + alongY ** 2 || 1;
    const share = Math.max(0, Math.min(1, ((x - fromX) * alongX + (y - fromY) * alongY) / square));
    least = Math.min(least, Math.hypot(fromX + share * alongX - x, fromY + share * alongY - y));
  }
  return least;
}
