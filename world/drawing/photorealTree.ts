import { latitudeOfY, longitudeOfX, metresPerWorld, type TileId } from '../earth/mercator.ts';
import { townDensityNear } from '../earth/places.ts';
import { geoidM, massif } from '../earth/terrain.ts';

const FIRST = 2;
const FINEST = 18;
/** So many levels are listed in one file; the next ones have files of their own. */
const LEVELS_PER_FILE = 5;

/** Names the file of a tile, which ends in `json` for its part of the tree and in `glb` for its content. */
export type NameFile = (tile: TileId, ending: 'json' | 'glb') => string;

/** The root of the 3D tiles: the whole Earth, in the squares of the web-mercator map. */
export function photorealRoot(name: NameFile): object {
  const children = Array.from({ length: 4 ** FIRST }, (_, i) => {
    const tile = { z: FIRST, x: i % 2 ** FIRST, y: Math.floor(i / 2 ** FIRST) };
    return { ...boundsOf(tile), content: { uri: name(tile, 'json') } };
  });
  const region = [-Math.PI, -Math.PI / 2, Math.PI, Math.PI / 2, -500, 9000];
  return tileset({ boundingVolume: { region }, geometricError: 1e7, refine: 'REPLACE', children });
}

/** The part of the tree that begins with a tile. */
export const photorealBranch = (tile: TileId, name: NameFile) => tileset(branch(tile, name, LEVELS_PER_FILE));

interface Branch {
  readonly boundingVolume: { readonly region: readonly number[] };
  readonly geometricError: number;
  readonly refine: 'REPLACE';
  readonly content?: { readonly uri: string };
  readonly children?: readonly Branch[];
}

const tileset = (root: Branch) => ({
  asset: { version: '1.0' },
  geometricError: Math.max(root.geometricError, 1),
  root,
});

function branch(tile: TileId, name: NameFile, levels: number): Branch {
  const { z, x, y } = tile;
  const quarters = z < FINEST ? [0, 1, 2, 3].map((i) => ({ z: z + 1, x: 2 * x + (i & 1), y: 2 * y + (i >> 1) })) : [];
  const children = quarters.map((quarter) =>
    levels > 1 ? branch(quarter, name, levels - 1) : { ...boundsOf(quarter), content: { uri: name(quarter, 'json') } },
  );
  return { ...boundsOf(tile), content: { uri: name(tile, 'glb') }, ...(children.length && { children }) };
}

function boundsOf({ z, x, y }: TileId): Branch {
  const tiles = 2 ** z;
  const radians = Math.PI / 180;
  const [west, east] = [longitudeOfX(x / tiles) * radians, longitudeOfX((x + 1) / tiles) * radians];
  const south = y + 1 === tiles ? -Math.PI / 2 : latitudeOfY((y + 1) / tiles) * radians;
  const north = y === 0 ? Math.PI / 2 : latitudeOfY(y / tiles) * radians;
  return {
    boundingVolume: { region: [west, south, east, north, ...heightsIn({ z, x, y })] },
    // The engine wants a finer tile when this grows beyond 16 pixels; then the picture's own pixels grow beyond one.
    geometricError: z < FINEST ? metresPerWorld((y + 0.5) / tiles) / tiles / 20 : 0,
    refine: 'REPLACE',
  };
}

/** Roughly, for they only tell the engine how near a tile is. */
function heightsIn(tile: TileId): [lowest: number, highest: number] {
  const { z, x, y } = tile;
  if (z < 10) return [-500, 9000];
  const [middleX, middleY] = [(x + 0.5) / 2 ** z, (y + 0.5) / 2 ** z];
  const [lat, lon] = [latitudeOfY(middleY), longitudeOfX(middleX)];
  const { meanM, roughnessM } = massif(lat, lon);
  const towersM = townDensityNear(tile)(middleX, middleY) > 0.8 ? 250 : 20;
  const sea = geoidM(lat, lon);
  return [sea + Math.max(0, meanM - 2 * roughnessM) - 10, sea + meanM + 2 * roughnessM + towersM];
}
