import { enlarged } from '../earth/enlarged.ts';
import { groundColours } from '../earth/groundColour.ts';
import { type HighwayKind, highwaysIn } from '../earth/highways.ts';
import { latitudeOfY, longitudeOfX, type TileId } from '../earth/mercator.ts';
import { noiseSquare } from '../earth/noise.ts';
import { townDensityNear } from '../earth/places.ts';
import { HILLS, massif } from '../earth/terrain.ts';
import { type Building, type LandUse, type TownPlan, townPlan } from '../earth/town.ts';
import { lakesIn, landIn, landShare, riversIn, tileWidthM } from '../earth/water.ts';
import { Canvas, type Colour } from './canvas.ts';

const SIZE = 256;

interface Frame {
  readonly canvas: Canvas;
  readonly tile: TileId;
  readonly pixelM: number;
  /** The tile's place and width in the world. */
  readonly left: number;
  readonly top: number;
  readonly width: number;
  /** 0 from space, where the picture keeps its map colours, to 1 where it shows soil and leaves. */
  readonly nearness: number;
}

/** Draws the Earth as an aerial picture. */
export function drawAerial(tile: TileId): Canvas {
  const width = 2 ** -tile.z;
  const frame: Frame = {
    canvas: new Canvas(SIZE),
    tile,
    pixelM: tileWidthM(tile) / SIZE,
    left: tile.x * width,
    top: tile.y * width,
    width,
    nearness: Math.max(0, Math.min(1, (tile.z - 4) / 7)),
  };
  const cells = tile.z < 4 ? SIZE : tile.z < 6 ? 64 : 16;
  const colours = groundColours(frame.left, frame.top, width, cells);
  const channel = (wanted: number, result: Float32Array) =>
    enlarged(
      Float32Array.from({ length: (cells + 1) ** 2 }, (_, corner) => colours[corner * 6 + wanted]!),
      cells,
      SIZE,
      result,
    );
  noiseSquare(frame.left, frame.top, width, SIZE, { salt: 13, first: 17, last: 22, gain: 1 }, speckle);
  paintGround(frame, [channel(0, first), channel(1, second), channel(2, third)]);
  const ground = frame.canvas.pixels.slice();
  const plan = tile.z >= 11 && townPlan(tile, { sideStreets: tile.z >= 13, buildings: tile.z >= 15 });
  if (plan) paintTown(frame, plan);
  paintRivers(frame, ground);
  if (plan) paintStreets(frame, plan, ['tertiary', 'secondary']);
  paintHighways(frame);
  paintSea(frame, () => [channel(3, first), channel(4, second), channel(5, third)]);
  return frame.canvas;
}

// Every picture is finished before the next begins, so they share these.
const [speckle, tone, woods, hills, first, second, third, fourth] = Array.from(
  { length: 8 },
  () => new Float32Array(SIZE * SIZE),
) as [Pixels, Pixels, Pixels, Pixels, Pixels, Pixels, Pixels, Pixels];
type Pixels = Float32Array;

/** Paints land everywhere. */
function paintGround(frame: Frame, [landRed, landGreen, landBlue]: [Pixels, Pixels, Pixels]): void {
  const { left, top, width, tile, nearness, canvas } = frame;
  const { z } = tile;
  noiseSquare(left, top, width, SIZE, { salt: 11, first: 8, last: 24, gain: 0.96 }, tone);
  noiseSquare(left, top, width, SIZE, { salt: 12, first: 12, last: 20, gain: 0.9 }, woods);
  const light = z < 5 ? undefined : lightOnHills(frame);
  const town = z > 5 && z < 11 ? atCorners(frame, 32, townDensityNear(tile), fourth) : undefined;
  const { pixels } = canvas;
  for (let i = 0, at = 0; i < SIZE * SIZE; i++, at += 4) {
    const [red, green, blue] = [
      deepened(landRed[i]!, nearness),
      deepened(landGreen[i]!, nearness),
      deepened(landBlue[i]!, nearness),
    ];
    const grey = 0.3 * red + 0.59 * green + 0.11 * blue;
    // How green the map is here: ice, rock and sand stay bare.
    const lush = clamp((green - red * 0.55 - blue * 0.4) / 60);
    const leaves = nearness * lush * clamp(0.12 + woods[i]! * 0.5 + lush * 0.55 + speckle[i]! * 0.3);
    const shade =
      (1 + 0.035 * nearness * tone[i]!) *
      (light ? light[i]! : 1) *
      (1 - nearness * (0.2 * lush - leaves * 0.1 * speckle[i]!));
    const built = town ? clamp(1.1 * town[i]! + 0.3 * town[i]! * tone[i]!) * 0.9 * nearness : 0;
    pixels[at] = mix((red + (grey * 0.98 - red) * 0.7 * nearness) * (1 - 0.5 * leaves) * shade, 146, built);
    pixels[at + 1] = mix((green + (grey * 0.95 - green) * 0.7 * nearness) * (1 - 0.38 * leaves) * shade, 142, built);
    pixels[at + 2] = mix((blue + (grey * 0.76 - blue) * 0.6 * nearness) * (1 - 0.44 * leaves) * shade, 132, built);
  }
}

const clamp = (value: number) => (value < 0 ? 0 : Math.min(value, 1));
const mix = (a: number, b: number, t: number) => a + (b - a) * t;

/** Haze makes the globe pale from space, so the picture begins darker there. */
const deepened = (value: number, nearness: number) => value * mix(0.68 + 0.32 * (value / 255), 1, nearness);

/** Brightness of slopes under light from the north-west, as maps have it. */
function lightOnHills(frame: Frame): Float32Array {
  const { left, top, width, tile, pixelM } = frame;
  noiseSquare(left, top, width, SIZE, HILLS, hills);
  const roughness = atCorners(frame, 16, (x, y) => massif(latitudeOfY(y), longitudeOfX(x)).roughnessM, fourth);
  // Slopes seem flatter from afar.
  const steepness = (0.45 + (1.5 * Math.max(0, 12 - tile.z)) / 7) / pixelM;
  for (let i = 0; i < SIZE * SIZE; i++) {
    // The last row and column take over their neighbours' slopes.
    const at = i - (i >= SIZE * (SIZE - 1) ? SIZE : 0) - (i % SIZE === SIZE - 1 ? 1 : 0);
    const rise = roughness[at]! * (2 * hills[at]! - hills[at + 1]! - hills[at + SIZE]!);
    slopes[i] = Math.max(0.55, Math.min(1.4, 1 - steepness * rise));
  }
  return slopes;
}
const slopes = new Float32Array(SIZE * SIZE);

/** What the town lays over the ground; `roofs` is how much single roofs and trees stand out before they are drawn. */
const PARCELS: Partial<Record<LandUse, { tint: Colour; opacity: number; roofs: number }>> = {
  centre: { tint: [141, 138, 132], opacity: 0.85, roofs: 16 },
  homes: { tint: [139, 136, 118], opacity: 0.42, roofs: 15 },
  shops: { tint: [146, 142, 134], opacity: 0.65, roofs: 14 },
  industry: { tint: [154, 150, 141], opacity: 0.7, roofs: 14 },
  military: { tint: [146, 142, 118], opacity: 0.55, roofs: 6 },
  school: { tint: [128, 136, 98], opacity: 0.5, roofs: 6 },
  park: { tint: [106, 122, 76], opacity: 0.5, roofs: 4 },
};

/** Crops as coloured glass over the ground, so that they fit every country. */
const CROPS: readonly Colour[] = [
  [1.14, 1.1, 0.98],
  [0.86, 0.98, 0.82],
  [1.08, 1, 0.9],
  [0.94, 1.04, 0.86],
  [1.22, 1.16, 1.06],
  [0.8, 0.9, 0.78],
];

const ROOFS: readonly Colour[] = [
  [176, 170, 160],
  [142, 130, 120],
  [158, 118, 100],
  [196, 193, 187],
  [121, 118, 116],
];
const FLAT_ROOFS: readonly Colour[] = [
  [188, 185, 177],
  [163, 159, 152],
  [207, 205, 199],
  [139, 136, 131],
  [172, 161, 147],
];

function paintTown(frame: Frame, plan: TownPlan): void {
  const { canvas } = frame;
  for (const [use, { tint, opacity, roofs }] of Object.entries(PARCELS)) {
    for (const parcel of plan.parcels) if (parcel.use === use) canvas.polygon(parcel.path);
    canvas.paint((pixels, at, share) => {
      const mottle = roofs * speckle[at / 4]! * (plan.buildings.length ? 0.4 : 1);
      for (let channel = 0; channel < 3; channel++) {
        const value = pixels[at + channel]!;
        pixels[at + channel] = value + ((tint[channel]! - value) * opacity + mottle) * share;
      }
    });
  }
  CROPS.forEach((crop, i) => {
    for (const { use, shade, path } of plan.parcels) {
      if (use === 'field' && Math.floor(shade * CROPS.length) === i) canvas.polygon(path);
    }
    canvas.tint(crop, 0.85);
  });
  paintStreets(frame, plan, ['minor']);
  paintTrees(frame, plan.trees);
  paintBuildings(frame, plan.buildings);
}

function paintTrees({ canvas, pixelM }: Frame, trees: readonly number[]): void {
  if (pixelM > 3) return;
  for (const { shift, share, colour, opacity } of [
    { shift: 1.6, share: 1, colour: [30, 36, 28], opacity: 0.4 },
    { shift: 0, share: 1, colour: [66, 84, 50], opacity: 0.95 },
    { shift: -0.8, share: 0.6, colour: [88, 107, 64], opacity: 0.8 },
  ] as const) {
    const offset = shift / pixelM / SIZE;
    for (let i = 0; i < trees.length; i += 3) {
      canvas.disc(trees[i]! + offset, trees[i + 1]! + offset, trees[i + 2]! * SIZE * share);
    }
    canvas.fill(colour, opacity);
  }
}

function paintBuildings({ canvas, pixelM }: Frame, buildings: readonly Building[]): void {
  for (const { path, heightM } of buildings) canvas.polygon(shadow(path, (heightM * 0.5) / pixelM / SIZE));
  canvas.fill([28, 31, 36], 0.42);
  for (const [kinds, roofs] of [
    [['house'], ROOFS],
    [['hall', 'tower'], FLAT_ROOFS],
  ] as const) {
    roofs.forEach((roof, i) => {
      for (const { kind, shade, path } of buildings) {
        if ((kinds as readonly string[]).includes(kind) && Math.floor(shade * 41) % roofs.length === i)
          canvas.polygon(path);
      }
      canvas.fill(roof);
    });
  }
}

/** What a block of four corners, given clockwise, covers while it moves south-east by `reach` both ways. */
function shadow(path: readonly number[], reach: number): number[] {
  const isFront = (corner: number) => {
    const at = (corner & 3) * 2;
    const next = ((corner + 1) & 3) * 2;
    return path[next + 1]! - path[at + 1]! - (path[next]! - path[at]!) > 0;
  };
  const result: number[] = [];
  for (let corner = 0; corner < 4; corner++) {
    const [x, y] = [path[corner * 2]!, path[corner * 2 + 1]!];
    const [before, after] = [isFront(corner + 3), isFront(corner)];
    if (!before) result.push(x, y);
    if (before || after) result.push(x + reach, y + reach);
    if (before && !after) result.push(x, y);
  }
  return result;
}

const STREETS = {
  secondary: { widthM: 17, colour: [158, 155, 147] },
  tertiary: { widthM: 12, colour: [152, 149, 142] },
  minor: { widthM: 8, colour: [148, 145, 138] },
} as const;

function paintStreets(
  { canvas, pixelM }: Frame,
  { streets }: TownPlan,
  kinds: readonly (keyof typeof STREETS)[],
): void {
  for (const wanted of kinds) {
    const { widthM, colour } = STREETS[wanted];
    const width = widthM / pixelM;
    for (const { kind, path } of streets) if (kind === wanted) canvas.line(path, Math.max(0.7, width));
    // Thinner than a pixel they are a texture, not lines.
    canvas.fill(colour, Math.min(1, (wanted === 'minor' ? 0 : 0.3) + width));
  }
}

const HIGHWAYS: readonly { kind: HighwayKind; widthM: number; from: number }[] = [
  { kind: 'primary', widthM: 14, from: 10 },
  { kind: 'trunk', widthM: 22, from: 8 },
  { kind: 'motorway', widthM: 36, from: 7 },
];

function paintHighways({ canvas, tile, pixelM }: Frame): void {
  for (const { kind, widthM, from } of HIGHWAYS) {
    if (tile.z < from) continue;
    const roads = highwaysIn(tile, [kind]);
    const width = widthM / pixelM;
    if (width > 2) {
      for (const { path } of roads) canvas.line(path, width * 1.8);
      canvas.fill([108, 116, 80], 0.75);
    }
    for (const { path } of roads) canvas.line(path, Math.max(0.9, width));
    canvas.fill([166, 162, 152], Math.min(1, 0.3 + width));
    if (width > 8) {
      for (const { path } of roads) canvas.line(path, width * 0.08);
      canvas.fill([112, 118, 88], 0.9);
    }
  }
}

const FRESH_WATER: Colour = [62, 84, 86];

/** Woods along the banks take back what the town had covered. */
function paintRivers({ canvas, tile, pixelM }: Frame, ground: Uint8ClampedArray): void {
  const rivers = riversIn(tile);
  if (tile.z > 10) {
    for (const { path, widthM } of rivers) canvas.line(path, (widthM * 1.3 + 70) / pixelM);
    canvas.paint((pixels, at, share) => {
      for (let channel = 0; channel < 3; channel++) {
        pixels[at + channel] = pixels[at + channel]! * (1 - share) + ground[at + channel]! * 0.8 * share;
      }
    });
  }
  for (const { path, widthM } of rivers) {
    const width = widthM / pixelM;
    if (width > 0.05) canvas.line(path, Math.max(Math.min(0.9, 0.3 + width), width));
  }
  canvas.fill(FRESH_WATER, tile.z < 8 ? 0.6 : 0.95);
}

const DEEP_BRIGHTNESS = 70;
const DEEP_SEA: Colour = [12, 38, 72];
const SHELF_SEA: Colour = [42, 96, 140];
/** Added near the shore. */
const SHALLOWS: Colour = [30, 40, 28];

function paintSea(frame: Frame, readColours: () => [Pixels, Pixels, Pixels]): void {
  const { canvas, tile, left, top, width, nearness } = frame;
  let colours: [Pixels, Pixels, Pixels] | undefined;
  const water = (pixels: Uint8ClampedArray, at: number, share: number) => {
    // Most pictures have no sea at all.
    if (!colours) {
      colours = readColours();
      noiseSquare(left, top, width, SIZE, { salt: 14, first: 10, last: 22, gain: 0.95 }, tone);
      atCorners(frame, 64, tile.z < 10 ? () => 0 : landShare, fourth);
    }
    const i = at / 4;
    const shallow = clamp(fourth[i]! * 1.8) ** 2;
    const shade = (1 + 0.03 * nearness * tone[i]!) * share;
    // The stored hues are blotched, so only the brightness counts.
    const bright = 0.3 * colours[0][i]! + 0.59 * colours[1][i]! + 0.11 * colours[2][i]!;
    const shelf = clamp((bright - DEEP_BRIGHTNESS) / 60);
    for (let channel = 0; channel < 3; channel++) {
      const sea = mix(DEEP_SEA[channel]!, SHELF_SEA[channel]!, shelf) + SHALLOWS[channel]! * shallow;
      pixels[at + channel] = pixels[at + channel]! * (1 - share) + sea * (1 - 0.2 * nearness) * shade;
    }
  };
  // All but the land, whose outline runs the other way round.
  canvas.polygon([-1, -1, -1, 2, 2, 2, 2, -1]);
  for (const path of landIn(tile)) canvas.polygon(path);
  canvas.paint(water);
  for (const path of lakesIn(tile)) canvas.polygon(path);
  canvas.paint(water);
}

/** A value for every pixel from a function of place that is asked only at the corners of a coarse net. */
function atCorners(
  { left, top, width }: Frame,
  cells: number,
  valueAt: (x: number, y: number) => number,
  result: Pixels,
): Pixels {
  const corners = new Float32Array((cells + 1) ** 2);
  for (let j = 0, i = 0; j <= cells; j++) {
    for (let k = 0; k <= cells; k++, i++) corners[i] = valueAt(left + (k / cells) * width, top + (j / cells) * width);
  }
  return enlarged(corners, cells, SIZE, result);
}
