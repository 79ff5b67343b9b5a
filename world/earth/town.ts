/*
 * Lays out made-up towns and farmland for a map tile: land parcels, streets, buildings and trees.
 * `townPlan` finds the squares under the tile, gives each a use from its density and a few draws,
 * then lets the `add…` functions append shapes to shared lists. They all place things in cells, 0
 * to 8 within a square, and `netPoints` turns these into bent tile coordinates. Draws depend on
 * net positions and not on the tile, so neighbouring tiles agree. `streetNetAround` offers the
 * same net and street names in degrees.
 */
import { latitudeOfY, longitudeOfX, type TileId, xOfLongitude, yOfLatitude } from './mercator.ts';
import { chance, noiseAt } from './noise.ts';
import { townDensityNear } from './places.ts';
import { farmingAt } from './settlement.ts';
import type { Spot } from './sphere.ts';
import type { Path } from './water.ts';

/**
 * The land is laid out in squares of about half a kilometre, eight cells each way, on one net that bends gently and
 * lies round the whole globe. What a square is used for depends on its place alone.
 */
export type LandUse =
  'centre' | 'homes' | 'shops' | 'industry' | 'school' | 'park' | 'pond' | 'military' | 'field' | 'wild';

export interface Parcel {
  /** The same in every tile that the parcel touches. */
  readonly id: number;
  readonly use: LandUse;
  /** 0 to 1: tells one field from the next. */
  readonly shade: number;
  /**
   * A closed ring of x, y pairs whose first point is repeated at the end.
   */
  readonly path: Path;
}

export type StreetKind = 'secondary' | 'tertiary' | 'minor';

export interface Street {
  readonly kind: StreetKind;
  readonly name: string;
  readonly path: Path;
}

export interface Building {
  readonly kind: 'house' | 'tower' | 'hall';
  readonly heightM: number;
  readonly shade: number;
  /**
   * Four corners as x, y pairs; unlike a parcel's ring, the first isn't repeated.
   */
  readonly path: Path;
}

/** All lengths are in widths of the tile, from its upper left corner. */
export interface TownPlan {
  readonly parcels: readonly Parcel[];
  readonly streets: readonly Street[];
  readonly buildings: readonly Building[];
  /** x, y, radius, x … */
  readonly trees: readonly number[];
}

export interface TownDetail {
  /** Streets within the squares, not only between them. */
  readonly sideStreets: boolean;
  readonly buildings: boolean;
}

export function townPlan(tile: TileId, detail: TownDetail): TownPlan {
  // The net is chosen once for the whole tile, so every square of a plan has the same cell size.
  const net = netAt(tile);
  const plan = { parcels: [] as Parcel[], streets: [] as Street[], buildings: [] as Building[], trees: [] as number[] };
  const densityAt = townDensityNear(tile);
  const { left, top, right, bottom } = squaresUnder(tile, net);
  for (let row = top; row <= bottom; row++) {
    for (let column = left; column <= right; column++) {
      const square = squareAt(column, row, net, densityAt);
      // Without side streets only every fourth crossing is worked out, 9 points for a square
      // instead of 81. Borders then bend more coarsely.
      const corners = netPoints(square, net, tile, detail.sideStreets ? 1 : 4);
      if (isAway(corners.points)) continue;
      addParcels(plan.parcels, square, net, corners);
      addBorderStreets(plan.streets, square, corners, net, densityAt);
      if (detail.sideStreets) addSideStreets(plan.streets, square, corners);
      if (detail.buildings) addBuildings(plan, square, corners);
    }
  }
  return plan;
}

/** The streets between the squares, counted in squares from the corner nearest to a spot. */
export function streetNetAround({ lat, lon }: Spot) {
  const [x, y] = [xOfLongitude(lon), yOfLatitude(lat)];
  // Zoom 20 with a fractional row puts the tile's middle within a millionth of the world of this
  // latitude, enough to choose the band. `netAt` ignores x.
  const { cells } = netAt({ z: 20, x: 0, y: y * 2 ** 20 });
  // Undoes the bend by taking off its value at the bent place. That is close but not exact, which
  // is enough for rounding to the nearest crossing.
  const column = Math.round(((x - bend(x, y, 21)) * cells) / CELLS);
  const row = Math.round(((y - bend(x, y, 22)) * cells) / CELLS);
  return {
    column,
    row,
    /** On a street wherever one of the two numbers is whole. */
    spotAt(east: number, south: number): Spot {
      // The other way, from net to world, is exact: the bend is defined at the straight place.
      const [u, v] = [((column + east) * CELLS) / cells, ((row + south) * CELLS) / cells];
      return { lat: latitudeOfY(v + bend(u, v, 22)), lon: longitudeOfX(u + bend(u, v, 21)) };
    },
    streetAt: (east: number, south: number, across: boolean) =>
      streetName(across, (across ? row + south : column + east) * CELLS, column + east, row + south),
  };
}

// --- The net

interface Net {
  /** Cells round the equator. */
  readonly cells: number;
}

/**
 * Must stay a power of two: `wrap` masks with the number of squares round the globe, 65,536 or
 * 32,768.
 */
const CELLS = 8;
/** 54.2° north and south: far from great cities, since the net's cells double in size there. */
const BAND_EDGE = 82 / 256;

const netAt = ({ z, y }: TileId): Net => {
  // A tile's middle decides for all of it. The band's edge, 82/256 or 41/128, is a tile border
  // from zoom 7 on, so no tile from there on straddles it.
  const middle = (y + 0.5) / 2 ** z;
  return { cells: Math.abs(middle - 0.5) < 0.5 - BAND_EDGE ? 2 ** 19 : 2 ** 18 };
};

/** How far the net is bent from its straight place, in widths of the world. */
function bend(x: number, y: number, salt: number): number {
  // The bend fades to nothing at the band's edge, where nets of two cell sizes meet; a bent border
  // would leave gaps or overlaps there. Full strength is reached 1/2048 of the world away. Where
  // the noise is 1, the shift is then 0.06 / 2048 of the world, or 15.36 cells of the finer net.
  const toEdge = Math.abs(Math.abs(y - 0.5) - (0.5 - BAND_EDGE));
  const strength = Math.min(1, toEdge * 2048) * 0.06;
  return (strength / 2 ** 11) * noiseAt(x, y, { salt, first: 11, last: 16, gain: 0.52 });
}

function squaresUnder({ z, x, y }: TileId, { cells }: Net) {
  const size = 2 ** -z;
  const columns: number[] = [];
  const rows: number[] = [];
  // Corners, edge middles and centre are taken back to the straight net, because the bend can push
  // the outermost square beyond what the corners show.
  for (const u of [0, 0.5, 1]) {
    for (const v of [0, 0.5, 1]) {
      const [worldX, worldY] = [(x + u) * size, (y + v) * size];
      columns.push((worldX - bend(worldX, worldY, 21)) * cells);
      rows.push((worldY - bend(worldX, worldY, 22)) * cells);
    }
  }
  // Room for bends between the nine samples, in cells. At zoom 14 a tile of the finer net is 32
  // cells wide, so the slack is 1.5 + 1.28 = 2.78 cells on each side.
  const slack = 1.5 + size * cells * 0.04;
  return {
    left: Math.floor((Math.min(...columns) - slack) / CELLS),
    right: Math.floor((Math.max(...columns) + slack) / CELLS),
    top: Math.floor((Math.min(...rows) - slack) / CELLS),
    bottom: Math.floor((Math.max(...rows) + slack) / CELLS),
  };
}

interface Square {
  /**
   * Not wrapped: it may be negative or beyond the last square at the date line, so that the
   * square's shape lands beside the tile and not a world away.
   */
  readonly column: number;
  readonly row: number;
  readonly use: LandUse;
  readonly density: number;
  readonly shade: number;
}

function squareAt(column: number, row: number, { cells }: Net, densityAt: DensityAt): Square {
  const x = ((column + 0.5) * CELLS) / cells;
  const y = ((row + 0.5) * CELLS) / cells;
  // Density is read at the square's middle and holds for all of it.
  const density = densityAt(x, y);
  // Draws use the wrapped column, so a square at the date line has the same use and shade from
  // either side.
  const wrapped = wrap(column, cells);
  // Army land is settled first and overrides the rest. Its draw is shared by a block of 16 by 16
  // squares, of which only the 5 by 4 in the north-west corner can qualify, so they turn military
  // together wherever the density allows.
  const use = isBarracks(wrapped, row, density) ? 'military' : useOf(density, chance(wrapped, row, 6), x, y);
  return { column, row, density, shade: chance(wrapped, row, 5), use };
}

type DensityAt = (x: number, y: number) => number;

/**
 * Works for negative columns too: -1 & 65,535 is 65,535, the last square before the date line.
 */
const wrap = (column: number, cells: number) => column & (cells / CELLS - 1);

/** Now and then, some two kilometres near a town belong to the army. */
const isBarracks = (column: number, row: number, density: number) =>
  density > 0.02 && density < 0.5 && chance(column >> 4, row >> 4, 71) < 0.12 && column % 16 < 5 && row % 16 < 4;

/**
 * The tests run from dense to empty and the first that fits wins. `luck` is one draw used
 * throughout, so its limits are cumulative. At density 0.86 a square joins the centre only if luck
 * is above 0.75, since 0.86 + 0.08 × 0.75 = 0.92.
 */
function useOf(density: number, luck: number, x: number, y: number): LandUse {
  // Quarters fray at their edges.
  if (density + luck * 0.08 > 0.92) return luck < 0.05 ? 'park' : 'centre';
  if (density > 0.14) {
    // Each kind keeps to its own quarters.
    const quarter = noiseAt(x, y, { salt: 61, first: 13, last: 15, gain: 0.6 });
    // The noise changes slowly from square to square, so industry and parks form whole quarters,
    // while `luck` scatters single squares.
    if (quarter > 0.75) return luck < 0.85 ? 'industry' : 'wild';
    if (quarter < -0.8) return luck < 0.1 ? 'pond' : 'park';
    if (luck < 0.05) return 'school';
    if (luck < 0.09) return 'shops';
    if (luck < 0.13) return 'park';
    // At density 0.2, luck from 0.13 to 0.85 gives homes and anything above is wild; from density
    // 0.3 on, only luck above 0.97 stays wild.
    return luck > (density < 0.3 ? 0.85 : 0.97) ? 'wild' : 'homes';
  }
  if (density > 0.05 && luck < 0.3) return 'homes';
  // Luck is spread evenly, so the share of fields follows `farmingAt`. Where density is above
  // 0.05, the lowest 0.3 has already gone to homes.
  return luck < farmingAt(x, y) ? 'field' : 'wild';
}

interface NetPoints {
  /**
   * x, y pairs row by row from the north-west, in tile widths; they may lie outside 0 to 1.
   */
  readonly points: Float64Array;
  /** A place in the square: 0 to 8 from west to east and from north to south. */
  at(column: number, row: number): [number, number];
  line(fromColumn: number, fromRow: number, toColumn: number, toRow: number): Path;
  rectangle(west: number, north: number, east: number, south: number): Path;
  outline(): Path;
}

/** Where the net's crossings in and round a square lie; every one, or each `stride`-th. */
function netPoints({ column, row }: Square, { cells }: Net, { z, x, y }: TileId, stride: number): NetPoints {
  // One more than the number of steps, so both borders are included: 9 for stride 1, 3 for stride
  // 4.
  const count = CELLS / stride + 1;
  const points = new Float64Array(count * count * 2);
  const tiles = 2 ** z;
  for (let j = 0, i = 0; j < count; j++) {
    for (let k = 0; k < count; k++) {
      // Counted from the net's origin and not from the square, so neighbours compute the same
      // points along their common border and leave no seam.
      const worldX = (column * CELLS + k * stride) / cells;
      const worldY = (row * CELLS + j * stride) / cells;
      // Bent in world widths first, then scaled to tile widths and moved to the tile's corner.
      points[i++] = (worldX + bend(worldX, worldY, 21)) * tiles - x;
      points[i++] = (worldY + bend(worldX, worldY, 22)) * tiles - y;
    }
  }
  // Blends the four crossings round a place. The limit of `count - 2` lets the far border use the
  // last mesh: with stride 4, u = 8 gives k = 1 and s = 1, not a point beyond the array.
  const at = (u: number, v: number): [number, number] => {
    const k = Math.min(count - 2, Math.floor(u / stride));
    const j = Math.min(count - 2, Math.floor(v / stride));
    const [s, t] = [u / stride - k, v / stride - j];
    const corner = 2 * (j * count + k);
    const below = corner + 2 * count;
    const part = (i: number) =>
      (points[corner + i]! * (1 - s) + points[corner + 2 + i]! * s) * (1 - t) +
      (points[below + i]! * (1 - s) + points[below + 2 + i]! * s) * t;
    return [part(0), part(1)];
  };
  const line = (u: number, v: number, toU: number, toV: number) => {
    // About one step for each stride, so the line follows the bend; at least one, so that a short
    // line still has two ends.
    const steps = Math.max(1, Math.round(Math.max(Math.abs(toU - u), Math.abs(toV - v)) / stride));
    const path: Path = [];
    for (let step = 0; step <= steps; step++) {
      path.push(...at(u + ((toU - u) * step) / steps, v + ((toV - v) * step) / steps));
    }
    return path;
  };
  // Runs clockwise on the map. Each side includes both its ends, so corners appear twice and the
  // ring closes on its first point.
  const rectangle = (west: number, north: number, east: number, south: number) => [
    ...line(west, north, east, north),
    ...line(east, north, east, south),
    ...line(east, south, west, south),
    ...line(west, south, west, north),
  ];
  return { points, at, line, rectangle, outline: () => rectangle(0, 0, CELLS, CELLS) };
}

function isAway(points: Float64Array): boolean {
  const margin = 0.06;
  let [west, east, north, south] = [1, 0, 1, 0];
  for (let i = 0; i < points.length; i += 2) {
    west = Math.min(west, points[i]!);
    east = Math.max(east, points[i]!);
    north = Math.min(north, points[i + 1]!);
    south = Math.max(south, points[i + 1]!);
  }
  return west > 1 + margin || east < -margin || north > 1 + margin || south < -margin;
}

function addParcels(parcels: Parcel[], { column, row, use, shade }: Square, { cells }: Net, points: NetPoints): void {
  // The factor 4 leaves room for the strips of a field, numbered `id` to `id + 3`. The wrapped
  // column keeps the id the same on both sides of the date line.
  const id = 4 * (row * (cells / CELLS) + wrap(column, cells));
  if (use !== 'field') {
    parcels.push({ id, use, shade, path: points.outline() });
    return;
  }
  // Shade must stay below 1 to index the list. At 0.8 it picks the last entry: four strips, each
  // two cells wide.
  const strips = [1, 2, 2, 4][Math.floor(shade * 4)]!;
  const across = chance(column, row, 8) < 0.5;
  for (let strip = 0; strip < strips; strip++) {
    const [from, to] = [(strip * CELLS) / strips, ((strip + 1) * CELLS) / strips];
    const path = across ? points.rectangle(0, from, CELLS, to) : points.rectangle(from, 0, to, CELLS);
    parcels.push({ id: id + strip, use, shade: chance(column * 4 + strip, row, 9), path });
  }
}

// --- Streets

/** The northern and the western border; the others belong to the neighbours. */
function addBorderStreets(
  streets: Street[],
  square: Square,
  net: NetPoints,
  { cells }: Net,
  densityAt: DensityAt,
): void {
  const { column, row, density } = square;
  // `path` is a function so that points are worked out only for streets that get built. The last
  // entry is the middle of the square on the other side of the border.
  for (const [across, line, path, neighbour] of [
    [true, row, () => net.line(0, 0, CELLS, 0), [column + 0.5, row - 0.5]],
    [false, column, () => net.line(0, 0, 0, CELLS), [column - 0.5, row + 0.5]],
  ] as const) {
    const x = (neighbour[0] * CELLS) / cells;
    const y = (neighbour[1] * CELLS) / cells;
    // Either side can bring the street into being, so a town's outer squares keep their edge
    // towards open land.
    const busiest = Math.max(density, densityAt(x, y));
    const kind = line % 8 === 4 ? 'secondary' : line % 2 === 0 ? 'tertiary' : 'minor';
    const isBuilt = busiest > (kind === 'secondary' ? 0.04 : kind === 'tertiary' ? 0.09 : 0.14);
    // Secondary roads also cross well-farmed country where hardly anyone lives.
    if (isBuilt || (kind === 'secondary' && farmingAt(x, y) > 0.35)) {
      streets.push({ kind, name: streetName(across, line * CELLS, column, row), path: path() });
    }
  }
}

function addSideStreets(streets: Street[], square: Square, net: NetPoints): void {
  const { column, row, use, density, shade } = square;
  const add = (across: boolean, line: number, from: number, to: number) =>
    streets.push({
      kind: 'minor',
      name: streetName(across, (across ? row : column) * CELLS + line, column, row),
      path: across ? net.line(from, line, to, line) : net.line(line, from, line, to),
    });
  if (use === 'centre') {
    // Cuts the square into 16 blocks of two by two cells, the size that `BLOCKS` is drawn for.
    for (const line of [2, 4, 6]) {
      add(true, line, 0, CELLS);
      add(false, line, 0, CELLS);
    }
  } else if (use === 'homes') {
    const { across, depth } = homeStreets(square);
    for (let line = depth; line < CELLS; line += depth) {
      // Some streets end halfway.
      const luck = chance(column * CELLS + line, row, 31);
      add(across, line, luck < 0.1 ? 4 : 0, luck > 0.9 ? 4 : CELLS);
    }
    // One cross street through the middle; the houses leave a gap for it at 4.
    if (density > 0.14) add(!across, 4, 0, CELLS);
  } else if (use === 'industry' || use === 'shops' || use === 'military') {
    // A single street along a middle line. The halls below are placed so that they never reach it.
    add(shade < 0.5, 4, 0, CELLS);
  }
}

/** Leafy suburbs have twice as much room between their streets. */
const homeStreets = ({ shade, density }: Square) => ({
  across: shade < 0.6,
  depth: density < 0.45 || shade % 0.2 < 0.05 ? 2 : 1,
});

/**
 * Both lists must keep a length that is a power of two, here 16, because `streetName` picks by
 * mask.
 */
const TREES =
  'Oak Elm Cedar Pecan Maple Willow Juniper Laurel Cypress Walnut Birch Ash Poplar Linden Hazel Rowan'.split(' ');
const THINGS =
  'Mill River Hill Church Market Station Garden Meadow Spring Bridge School Lake Orchard Harbor Summit Valley'.split(
    ' ',
  );

function streetName(across: boolean, line: number, column: number, row: number): string {
  // A street keeps its name for four kilometres.
  const region = chance(column >> 3, row >> 3, 41);
  const word = (words: readonly string[]) => words[Math.floor(line * 7 + region * 64) & (words.length - 1)]!;
  return across ? `${word(TREES)} Street` : `${word(THINGS)} ${line % 8 === 0 ? 'Road' : 'Lane'}`;
}

// --- Buildings and trees

/** Ways to build on a block of the centre: middle, width and depth of each building, in cells. */
const BLOCKS: readonly (readonly (readonly [u: number, v: number, width: number, depth: number])[])[] = [
  [
    [0.6, 0.6, 0.72, 0.72],
    [1.42, 0.58, 0.7, 0.66],
    [0.58, 1.42, 0.66, 0.7],
    [1.4, 1.4, 0.74, 0.74],
  ],
  [
    [1, 0.52, 1.5, 0.54],
    [0.55, 1.35, 0.6, 0.8],
    [1.4, 1.38, 0.7, 0.5],
  ],
  [
    [0.5, 1, 0.5, 1.46],
    [1.36, 0.66, 0.78, 0.8],
    [1.36, 1.5, 0.6, 0.42],
  ],
  [
    [1, 1, 1.42, 0.8],
    [0.6, 0.38, 0.6, 0.22],
  ],
  [
    [0.48, 0.48, 0.44, 0.44],
    [1, 0.48, 0.42, 0.46],
    [1.5, 0.5, 0.42, 0.5],
    [0.5, 1.46, 0.46, 0.52],
    [1.28, 1.46, 0.86, 0.5],
  ],
];

function addBuildings(
  { buildings, trees }: { buildings: Building[]; trees: number[] },
  square: Square,
  net: NetPoints,
) {
  const { column, row, use, density } = square;
  // Squares are 64 steps apart both ways, so the lot and block numbers used here, all below 64,
  // don't repeat a neighbour's draws.
  const luck = (i: number, j: number, salt: number) => chance(column * CELLS * 8 + i, row * CELLS * 8 + j, salt);
  const add = (
    kind: Building['kind'],
    heightM: number,
    shade: number,
    u: number,
    v: number,
    width: number,
    depth: number,
  ) => {
    // One corner decides for the whole building, with 0.3 of a tile to spare, so buildings across
    // the tile's edge are kept in full.
    const [ax, ay] = net.at(u - width / 2, v - depth / 2);
    if (ax < -0.3 || ax > 1.3 || ay < -0.3 || ay > 1.3) return;
    buildings.push({
      kind,
      heightM,
      shade,
      path: [
        ax,
        ay,
        ...net.at(u + width / 2, v - depth / 2),
        ...net.at(u + width / 2, v + depth / 2),
        ...net.at(u - width / 2, v + depth / 2),
      ],
    });
  };
  // The distance between the first two crossings, which is one cell at stride 1. Tree sizes are
  // given in cells and scaled by it to tile widths.
  const cell = Math.hypot(net.points[2]! - net.points[0]!, net.points[3]! - net.points[1]!);
  const plant = (u: number, v: number, size: number) => {
    const [x, y] = net.at(u, v);
    if (x > -0.1 && x < 1.1 && y > -0.1 && y < 1.1) trees.push(x, y, cell * size);
  };

  if (use === 'homes') {
    const { across, depth } = homeStreets(square);
    // The share of lots with a house: a quarter in thinly settled country, nearly all in town.
    const share = density < 0.14 ? 0.25 : 0.94;
    // Lots of some twenty metres along each street, with gardens behind.
    for (let line = 0; line < CELLS; line += depth) {
      for (let lot = 0; lot < CELLS * 3; lot++) {
        for (const side of [0, 1]) {
          // One draw decides whether the lot is built and how long the house is. Dividing it by
          // `share` spreads the shade of the built ones over 0 to 1 again.
          const chosen = luck(lot, line * 2 + side, 53);
          const setback = 0.3 + luck(lot, line * 2 + side, 52) * 0.06;
          const u = (lot + 0.5) / 3 + (luck(lot, line, 51) - 0.5) * 0.06;
          const v = line + (side ? depth - setback : setback);
          const width = 0.17 + 0.08 * luck(lot, line + side, 54);
          const length = 0.15 + 0.08 * chosen;
          // The street across takes its strip.
          if (chosen < share && Math.abs(u - 4) > 0.18 && u > 0.18 && u < CELLS - 0.18) {
            // u runs along the street and v away from it, so both the place and the size swap when
            // streets run north to south.
            if (across) add('house', 5, chosen / share, u, v, width, length);
            else add('house', 5, chosen / share, v, u, length, width);
          }
          for (let tree = 0; tree < 2 * depth; tree++) {
            const treeU = u + (luck(lot, line + tree, 55 + side) - 0.5) * 0.3;
            // From the middle of the strip to within a tenth of its depth from the house's own
            // street.
            const treeV = line + depth * (0.5 + (side - 0.5) * luck(lot + tree, line, 57) * 0.8);
            if (luck(lot, tree, 59) < 0.7)
              plant(across ? treeU : treeV, across ? treeV : treeU, 0.045 + 0.06 * luck(tree, lot, 56));
          }
        }
      }
    }
  } else if (use === 'centre') {
    // 0 up to density 0.9, then rising to 1 at density 1, so high towers stand only in the core.
    const rise = Math.max(0, density - 0.9) * 10;
    for (let i = 0; i < CELLS; i += 2) {
      for (let j = 0; j < CELLS; j += 2) {
        // A block of two by two cells, without the streets round it.
        for (const [k, [u, v, width, depth]] of BLOCKS[Math.floor(luck(i, j, 57) * BLOCKS.length)]!.entries()) {
          // Between 9 and 35 m, plus a rare extra. At density 0.95 that can add up to 100 m, but
          // the fourth power makes a draw of 0.5 add only 6.25 m.
          const height = 9 + 26 * luck(i, j + k, 58) + 200 * rise * luck(i + k, j, 59) ** 4;
          add(height > 30 ? 'tower' : 'hall', height, luck(i, j + k, 60), i + u, j + v, width, depth);
        }
        // A row of seven along either the north or the south edge of the block, one side drawn for
        // each tree.
        for (let tree = 0; tree < 7; tree++)
          plant(i + 0.2 + 0.25 * tree, j + (luck(i + tree, j, 61) < 0.5 ? 0.14 : 1.86), 0.055);
      }
    }
  } else if (use === 'industry' || use === 'shops' || use === 'school' || use === 'military') {
    // Schools and barracks get 16 small plots of which 45% are built on, the others 4 large ones
    // of which 88% are.
    const size = use === 'school' || use === 'military' ? 2 : 4;
    for (let i = 0; i < CELLS; i += size) {
      for (let j = 0; j < CELLS; j += size) {
        const chosen = luck(i, j, 62);
        if (chosen < (size === 2 ? 0.55 : 0.12)) continue;
        const [u, v] = [i + size / 2, j + size / 2];
        // At most 0.65 of the plot wide and 0.6 deep, centred on it. A plot of 4 cells keeps 0.7
        // cells free on each side, which leaves room for the street at 4.
        add('hall', 9, chosen, u, v, size * (0.45 + 0.2 * luck(i, j, 63)), size * (0.3 + 0.3 * luck(i, j, 64)));
      }
    }
  }
  // Schools come here as well as through the halls above, so their trees aren't kept clear of the
  // buildings.
  if (use === 'park' || use === 'school' || use === 'pond') {
    for (let i = 0; i < (use === 'park' ? 240 : 70); i++) {
      const [u, v] = [luck(i, 1, 65) * CELLS, luck(i, 2, 65) * CELLS];
      plant(u, v, 0.06 + 0.07 * luck(i, 3, 65));
    }
  }
}
