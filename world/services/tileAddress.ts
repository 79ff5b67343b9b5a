import type { TileId } from '../earth/mercator.ts';

/** Reads z, x and y, the named groups of `form`, from a path; nothing when there is no such tile. */
export function tileAt(path: string, form: RegExp, finest: number): TileId | undefined {
  const { z, x, y } = form.exec(path)?.groups ?? {};
  const tile = { z: Number(z), x: Number(x), y: Number(y) };
  return tile.z <= finest && tile.x < 2 ** tile.z && tile.y < 2 ** tile.z ? tile : undefined;
}
