import { standingBuildings } from '../earth/buildingGround.ts';
import { cartesian, type Point } from '../earth/ellipsoid.ts';
import { latitudeOfY, longitudeOfX, type TileId } from '../earth/mercator.ts';
import { elevationAt, geoidM } from '../earth/terrain.ts';
import { type Building, townPlan } from '../earth/town.ts';
import { glb, Mesh } from './glb.ts';

/**
 * The ground under a tile with its picture, and from level 15 on what is built there: a binary glTF, placed round the
 * middle of the Earth.
 */
export function photorealTile(tile: TileId, jpeg: Uint8Array): Uint8Array<ArrayBuffer> {
  const { z, x, y } = tile;
  const place = (u: number, v: number, heightM: number): Point => {
    const down = (y + v) / 2 ** z;
    // The map ends before the poles; its last row is drawn out to them.
    const lat = down <= 0 ? 90 : down >= 1 ? -90 : latitudeOfY(down);
    return cartesian(lat, longitudeOfX((x + u) / 2 ** z), heightM);
  };
  const ground = surveyGround(tile);
  const mesh = new Mesh(place(0.5, 0.5, 0));
  addGround(mesh, ground, place, 20_000_000 / 2 ** z / 16);
  for (const building of buildingsOn(tile)) addBuilding(mesh, building, ground, place);
  return glb(mesh, jpeg);
}

type Place = (u: number, v: number, heightM: number) => Point;

// --- The ground

interface Ground {
  readonly cells: number;
  /** Above the ellipsoid, between the surveyed corners. */
  heightM(u: number, v: number): number;
}

function surveyGround({ z, x, y }: TileId): Ground {
  const cells = z < 5 ? 32 : 16;
  const size = cells + 1;
  const heights = new Float64Array(size * size);
  for (let i = 0; i < heights.length; i++) {
    const across = (x + (i % size) / cells) / 2 ** z;
    const down = (y + Math.floor(i / size) / cells) / 2 ** z;
    // Hills narrower than the mesh would only make it jagged.
    const finest = z + Math.log2(cells) - 1;
    heights[i] = elevationAt(across, down, finest) + geoidM(latitudeOfY(down), longitudeOfX(across));
  }
  return {
    cells,
    heightM(u, v) {
      const cell = (value: number) => Math.max(0, Math.min(cells - 1, Math.floor(value * cells)));
      const [column, row] = [cell(u), cell(v)];
      const [s, t] = [u * cells - column, v * cells - row];
      const at = row * size + column;
      const upper = heights[at]! * (1 - s) + heights[at + 1]! * s;
      const lower = heights[at + size]! * (1 - s) + heights[at + size + 1]! * s;
      return upper * (1 - t) + lower * t;
    },
  };
}

function addGround(mesh: Mesh, { cells, heightM }: Ground, place: Place, skirtM: number): void {
  const first = mesh.shades.length;
  const corner = (u: number, v: number, sunkM: number) => mesh.corner(place(u, v, heightM(u, v) - sunkM), u, v, 1);
  for (let row = 0; row <= cells; row++) {
    for (let column = 0; column <= cells; column++) corner(column / cells, row / cells, 0);
  }
  const number = (column: number, row: number) => first + row * (cells + 1) + column;
  for (let row = 0; row < cells; row++) {
    for (let column = 0; column < cells; column++) {
      mesh.quad(number(column, row), number(column, row + 1), number(column + 1, row + 1), number(column + 1, row));
    }
  }
  // A rim hangs down all round, so that no gap shows beside a coarser tile.
  const rim = (at: (i: number) => [column: number, row: number]) => {
    let last = -1;
    for (let i = 0; i <= cells; i++) {
      const [column, row] = at(i);
      const sunk = corner(column / cells, row / cells, skirtM);
      const [lastColumn, lastRow] = at(i - 1);
      if (i > 0) mesh.quad(number(lastColumn, lastRow), last, sunk, number(column, row));
      last = sunk;
    }
  };
  rim((i) => [i, 0]);
  rim((i) => [i, cells]);
  rim((i) => [0, i]);
  rim((i) => [cells, i]);
}

// --- Buildings

function buildingsOn(tile: TileId): Building[] {
  if (tile.z < 15) return [];
  const { buildings } = townPlan(tile, { sideStreets: true, buildings: true });
  const own = buildings.filter(({ path }) => path[0]! >= 0 && path[0]! < 1 && path[1]! >= 0 && path[1]! < 1);
  return standingBuildings(tile, own);
}

/** Roof and walls have the colours that the picture shows there; the walls are darker, each side in its own way. */
function addBuilding(mesh: Mesh, { path, heightM }: Building, ground: Ground, place: Place): void {
  const corners = [0, 2, 4, 6].map((i) => [path[i]!, path[i + 1]!] as const);
  const [midU, midV] = [0, 1].map((axis) => corners.reduce((sum, corner) => sum + corner[axis]! / 4, 0)) as [
    number,
    number,
  ];
  const baseM = ground.heightM(midU, midV);
  const inPicture = (value: number) => Math.max(0.002, Math.min(0.998, value));
  const add = ([u, v]: readonly [number, number], height: number, shade: number) =>
    mesh.corner(place(u, v, baseM + height), inPicture(u * 0.7 + midU * 0.3), inPicture(v * 0.7 + midV * 0.3), shade);
  const [a, b, c, d] = corners.map((corner) => add(corner, heightM, 1)) as [number, number, number, number];
  mesh.quad(a, d, c, b);
  for (const [i, from] of corners.entries()) {
    const to = corners[(i + 1) % 4]!;
    const shade = [0.5, 0.72, 0.86, 0.62][i]!;
    mesh.quad(add(from, heightM, shade), add(to, heightM, shade), add(to, -4, shade * 0.8), add(from, -4, shade * 0.8));
  }
}
