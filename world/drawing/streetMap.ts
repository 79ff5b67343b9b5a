/*
 * Paints one 256-pixel map tile in layers, back to front, onto a single canvas. The painters add
 * shapes in tile fractions, where 0 to 1 spans the tile and y runs south, give widths and radii in
 * pixels, and then colour what they gathered with a fill. The order of the calls is the order of
 * the layers, so what comes later covers what came before. Below zoom 11 towns are plain patches;
 * from there on a town plan supplies land uses, streets and buildings.
 */
import { type HighwayKind, highwaysIn } from '../earth/highways.ts';
import { latitudeOfY, longitudeOfX, type TileId, xOfLongitude, yOfLatitude } from '../earth/mercator.ts';
import { placesNear, placesToName } from '../earth/places.ts';
import { type LandUse, type StreetKind, type TownPlan, townPlan } from '../earth/town.ts';
import { bordersIn, lakesIn, landIn, riversIn, tileWidthM } from '../earth/water.ts';
import { Canvas, type Colour } from './canvas.ts';
import { type Text, textWidth, write } from './lettering.ts';

const SIZE = 256;
const SEA: Colour = [178, 205, 217];
const LAND: Colour = [243, 241, 235];
const INK: Colour = [72, 74, 78];
const PAPER: Colour = [250, 249, 246];

const USES: Partial<Record<LandUse, Colour>> = {
  centre: [232, 226, 219],
  homes: [236, 233, 227],
  shops: [240, 228, 222],
  industry: [232, 228, 234],
  military: [238, 224, 220],
  school: [240, 237, 219],
  park: [207, 226, 192],
  field: [240, 240, 224],
  wild: [220, 231, 207],
};

/** Draws the Earth as a quiet street map. */
export function drawStreetMap(tile: TileId): Canvas {
  const { z } = tile;
  const canvas = new Canvas(SIZE);
  const pixelM = tileWidthM(tile) / SIZE;
  canvas.polygon([0, 0, 1, 0, 1, 1, 0, 1]).fill(LAND);
  const plan = z >= 11 ? townPlan(tile, { sideStreets: z >= 13, buildings: z >= 15 }) : undefined;
  if (plan) paintUses(canvas, plan);
  else paintTowns(canvas, tile);
  paintWater(canvas, tile, pixelM);
  for (const path of bordersIn(tile)) canvas.line(path, z < 6 ? 1 : 1.6);
  canvas.fill([160, 146, 166], 0.7);
  if (plan) paintStreets(canvas, plan, pixelM);
  paintHighways(canvas, tile, pixelM);
  // Painted this late, the sea hides the stretches of border and road that run past the shore,
  // while the grid still shows on top.
  paintSea(canvas, tile);
  paintGrid(canvas, tile);
  if (plan && z >= 16) nameStreets(canvas, plan, z);
  namePlaces(canvas, tile);
  return canvas;
}

function paintUses(canvas: Canvas, { parcels, buildings }: TownPlan): void {
  for (const [use, colour] of Object.entries(USES)) {
    for (const parcel of parcels) if (parcel.use === use) canvas.polygon(parcel.path);
    canvas.fill(colour);
  }
  for (const { path } of buildings) canvas.polygon(path);
  canvas.fill([217, 209, 200]);
}

/** From afar a town is a patch as wide as it reaches. */
function paintTowns(canvas: Canvas, tile: TileId): void {
  if (tile.z < 6) return;
  const tiles = 2 ** tile.z;
  for (const { x, y, reach } of placesNear(tile)) {
    // Reach is a fraction of the world's width, as x and y are: 0.0001 at zoom 8 gives 0.0001 *
    // 256 * 256 * 0.7, about 4.6 pixels.
    const radius = reach * tiles * SIZE * 0.7;
    if (radius > 0.7) canvas.disc(x * tiles - tile.x, y * tiles - tile.y, radius);
  }
  canvas.fill([229, 224, 216]);
}

function paintWater(canvas: Canvas, tile: TileId, pixelM: number): void {
  for (const { path, widthM } of riversIn(tile)) {
    const width = widthM / pixelM;
    if (width > 0.03) canvas.line(path, Math.max(0.8, width));
  }
  canvas.fill(SEA);
  for (const path of lakesIn(tile)) canvas.polygon(path);
  canvas.fill(SEA);
}

function paintSea(canvas: Canvas, tile: TileId): void {
  // The square reaches a tile beyond each side and winds against the land rings, so the two cancel
  // over land and the fill colours just the sea. A tile without land becomes sea all over.
  canvas.polygon([-1, -1, -1, 2, 2, 2, 2, -1]);
  for (const path of landIn(tile)) canvas.polygon(path);
  canvas.fill(SEA);
}

const STREETS: Record<StreetKind, { widthM: number; least: number; colour: Colour }> = {
  minor: { widthM: 9, least: 0.8, colour: [255, 255, 255] },
  tertiary: { widthM: 13, least: 1.2, colour: [255, 255, 255] },
  secondary: { widthM: 18, least: 1.6, colour: [251, 240, 200] },
};

function paintStreets(canvas: Canvas, { streets }: TownPlan, pixelM: number): void {
  const kinds = Object.entries(STREETS) as [StreetKind, (typeof STREETS)[StreetKind]][];
  const widthOf = (kind: StreetKind) => Math.max(STREETS[kind].least, STREETS[kind].widthM / pixelM);
  // The edges of all streets come first, in one fill, so that no edge cuts across another street's
  // surface at a junction. Of 1.6 extra pixels, 0.8 show on either side.
  for (const { kind, path } of streets) canvas.line(path, widthOf(kind) + (pixelM < 8 ? 1.6 : 0.7));
  canvas.fill([208, 203, 195], 0.9);
  // The order of STREETS decides what lies on top: secondary streets come last and cover the
  // others where they cross.
  for (const [wanted, { colour }] of kinds) {
    for (const { kind, path } of streets) if (kind === wanted) canvas.line(path, widthOf(kind));
    canvas.fill(colour);
  }
}

const HIGHWAYS: readonly {
  kind: HighwayKind;
  widthM: number;
  least: number;
  from: number;
  colour: Colour;
  edge: Colour;
}[] = [
  { kind: 'primary', widthM: 20, least: 1.4, from: 9, colour: [250, 226, 176], edge: [214, 185, 130] },
  { kind: 'trunk', widthM: 26, least: 1.5, from: 7, colour: [247, 207, 160], edge: [212, 165, 112] },
  { kind: 'motorway', widthM: 36, least: 1.8, from: 5, colour: [237, 176, 146], edge: [201, 128, 98] },
];

function paintHighways(canvas: Canvas, tile: TileId, pixelM: number): void {
  for (const { kind, widthM, least, from, colour, edge } of HIGHWAYS) {
    if (tile.z < from) continue;
    const roads = highwaysIn(tile, [kind]);
    // In its first two zooms a kind is thinner and has no edge: primary roads get at least 0.98
    // pixels at zooms 9 and 10, then at least 1.4 and an edge from 11.
    const width = Math.max(tile.z < from + 2 ? least * 0.7 : least, widthM / pixelM);
    if (tile.z > from + 1) {
      for (const { path } of roads) canvas.line(path, width + 1.6);
      canvas.fill(edge);
    }
    for (const { path } of roads) canvas.line(path, width);
    canvas.fill(colour);
  }
}

const STEPS = [30, 20, 10, 5, 2, 1, 0.5, 0.2, 0.1, 0.05, 0.02, 0.01, 0.005, 0.002, 0.001, 0.0005];

/** Meridians and parallels, with their degrees where they cross: over sea and desert little else tells where one is. */
function paintGrid(canvas: Canvas, { z, x, y }: TileId): void {
  const tiles = 2 ** z;
  // STEPS must fall, because findLast then returns the finest step whose meridians lie more than
  // 0.9 tiles apart. At zoom 5 a step of 10 gives 0.89 and 20 gives 1.78, so 20 is taken; up to
  // zoom 3 none fits and 30 is used.
  const step = STEPS.findLast((degrees) => (degrees / 360) * tiles > 0.9) ?? 30;
  // A step of 0.05 needs two decimals. The tiny subtraction keeps a logarithm that lands a hair
  // above a whole number from adding another.
  const digits = Math.max(0, Math.ceil(-Math.log10(step) - 1e-9));
  const [west, east] = [longitudeOfX(x / tiles), longitudeOfX((x + 1) / tiles)];
  const [north, south] = [latitudeOfY(y / tiles), latitudeOfY((y + 1) / tiles)];
  const labels: Text[] = [];
  for (let i = Math.floor(west / step) - 1; i <= Math.ceil(east / step) + 1; i++) {
    const u = xOfLongitude(i * step) * tiles - x;
    canvas.line([u, 0, u, 1], 0.8);
    for (let j = Math.floor(south / step) - 1; j <= Math.ceil(north / step) + 1; j++) {
      if (Math.abs(j * step) > 85) continue;
      const v = yOfLatitude(j * step) * tiles - y;
      // Parallels don't depend on i, so a single round of the outer loop draws them.
      if (i === Math.floor(west / step)) canvas.line([0, v, 1, v], 0.8);
      // Wraps longitudes past the date line: 190 becomes 730 % 360 - 180 = -170, shown as 170°W.
      const [lon, lat] = [(((i * step + 540) % 360) - 180).toFixed(digits), (j * step).toFixed(digits)];
      labels.push({
        text: `${lat.replace('-', '')}°${j < 0 ? 'S' : 'N'} ${lon.replace('-', '')}°${lon.startsWith('-') ? 'W' : 'E'}`,
        x: u + (textWidth('00°N 00°W') * 9) / SIZE / 1.6,
        y: v + 8 / SIZE,
      });
    }
  }
  canvas.fill([110, 125, 140], 0.2);
  write(canvas, labels, { sizePx: 9, colour: [134, 148, 157] });
}

function nameStreets(canvas: Canvas, { streets }: TownPlan, z: number): void {
  const labels: Text[] = [];
  for (const { kind, name, path } of streets) {
    if (kind === 'minor' && z < 17) continue;
    // Paths are flat x, y lists, so this index must be even: with five points it is 4, and the
    // slice takes the second and third.
    const middle = 2 * Math.floor(path.length / 4);
    const [ax, ay, bx, by] = path.slice(middle - 2, middle + 2) as [number, number, number, number];
    const angle = Math.atan2(by - ay, bx - ax);
    // Turns a name that would stand on its head by half a circle: 150 degrees becomes -30.
    const upright = Math.abs(angle) > Math.PI / 2 ? angle - Math.PI * Math.sign(angle) : angle;
    labels.push({ text: name, x: (ax + bx) / 2, y: (ay + by) / 2, angle: upright });
  }
  write(canvas, labels, { sizePx: 9, colour: [104, 100, 96], halo: [255, 255, 255] });
}

function namePlaces(canvas: Canvas, tile: TileId): void {
  const tiles = 2 ** tile.z;
  const groups = new Map<number, Text[]>();
  for (const { name, population, x, y } of placesToName(tile)) {
    // A town of 100,000 gets 9 + 1.5 * 1.6 = 11.4, so 11 pixels up to zoom 9 and 13 at zoom 13. A
    // population of 0 is harmless, as the inner maximum turns minus infinity into 0.
    const sizePx = Math.round(
      Math.min(16, 9 + Math.max(0, Math.log10(population) - 3.5) * 1.6 + Math.max(0, tile.z - 9) * 0.5),
    );
    const group = groups.get(sizePx) ?? [];
    groups.set(sizePx, group);
    group.push({ text: name, x: x * tiles - tile.x, y: y * tiles - tile.y });
  }
  for (const [sizePx, texts] of groups) write(canvas, texts, { sizePx, colour: INK, halo: PAPER });
}
