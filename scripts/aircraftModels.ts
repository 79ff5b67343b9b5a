// Builds the 3D models of aircraft in public/models: `npx tsx scripts/aircraftModels.ts`.
//
// Metres, Y up, nose towards -X, wheels on the lower face of the box, whose middle is the origin. The page relies on
// each model's radius, its height and where its tail ends: see src/layers/aircraft/drawing/modelSpecs.ts.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './setup.mjs';

const { PI, cos, sin, hypot } = Math;

const MATERIALS = {
  skin: [0.93, 0.94, 0.96, 1],
  metal: [0.55, 0.58, 0.63, 1],
  glass: [0.1, 0.13, 0.18, 1],
  rim: [0.05, 0.09, 0.14, 1],
  rotor: [0.6, 0.63, 0.68, 0.16],
};

type Material = keyof typeof MATERIALS;
type SurfaceMaterial = Exclude<Material, 'rim'>;
type Point = [x: number, y: number, z: number];
type Pair = [number, number];
type Triangle = [number, number, number];
/** A cross-section of a round body. `flat` is its height as a share of its width. */
type Station = [x: number, radius: number, y?: number, flat?: number];
type Wheel = [x: number, z: number, radius: number, legTop: number];

interface Part {
  points: Point[];
  triangles: Triangle[];
}

interface Skin {
  /** As a share of the chord. */
  thickness?: number;
  material?: SurfaceMaterial;
}

/** A wing or a fin: where its leading edge starts, its chord at the root and at the tip, and how far back the tip is. */
interface Blade extends Skin {
  x: number;
  y: number;
  root: number;
  tip: number;
  sweep: number;
}

interface Wing extends Blade {
  /** From the middle of the aircraft to the wing's root, and to its tip. */
  from?: number;
  span: number;
  rise?: number;
}

const AXES = [0, 1, 2] as const;
const byAxis = (compute: (axis: 0 | 1 | 2) => number): Point => [compute(0), compute(1), compute(2)];
const emptyPart = (): Part => ({ points: [], triangles: [] });

/** Triangles by material. */
class Shape {
  parts = { skin: emptyPart(), metal: emptyPart(), glass: emptyPart(), rotor: emptyPart() };

  /** Skins rings of equally many points, one after the other, and closes both ends. */
  loft(rings: Point[][], material: SurfaceMaterial = 'skin') {
    const { points, triangles } = this.parts[material];
    const size = rings[0]!.length;
    const start = points.length;
    points.push(...rings.flat());
    for (let ring = 0; ring < rings.length - 1; ring++) {
      for (let i = 0; i < size; i++) {
        const a = start + ring * size + i;
        const b = start + ring * size + ((i + 1) % size);
        triangles.push([a, b, a + size], [b, b + size, a + size]);
      }
    }
    for (const [ring, flips] of [
      [rings[0]!, false],
      [rings.at(-1)!, true],
    ] as const) {
      const first = start + (flips ? (rings.length - 1) * size : 0);
      const middle = points.push(byAxis((axis) => ring.reduce((sum, point) => sum + point[axis], 0) / size)) - 1;
      for (let i = 0; i < size; i++) {
        const [a, b] = [first + i, first + ((i + 1) % size)];
        triangles.push(flips ? [a, b, middle] : [b, a, middle]);
      }
    }
  }

  /** A round body along X. */
  body(stations: Station[], { z = 0, sides = 20, material }: Skin & { z?: number; sides?: number } = {}) {
    this.loft(
      stations.map(([x, radius, y = 0, flat = 1]) =>
        circle(sides, (up, side) => [x, y + radius * flat * up, z + radius * side]),
      ),
      material,
    );
  }

  /** Both wings, or both halves of a tailplane. */
  wing(part: Wing) {
    this.wingThrough(wingSections(part), part);
  }

  /** In one piece, since the rim would show where two of them meet. */
  wingThrough(sections: ReturnType<typeof wingSections>, { thickness = 0.12, material }: Skin = {}) {
    for (const side of [1, -1]) {
      this.loft(
        sections.map(({ x, y, z, chord }) => {
          const ring = profile(chord, thickness).map(([along, up]): Point => [x + along, y + up, side * z]);
          return side < 0 ? ring : ring.reverse(); // so that the mirrored half isn't inside out
        }),
        material,
      );
    }
  }

  fin({
    x,
    y,
    root,
    tip,
    height,
    sweep,
    z = 0,
    lean = 0,
    thickness = 0.1,
  }: Blade & { height: number; z?: number; lean?: number }) {
    this.loft(
      [0, 0.5, 1].map((share) =>
        profile(root + (tip - root) * share, thickness).map(([along, side]) => [
          x + sweep * share + along,
          y + height * share,
          z + lean * share + side,
        ]),
      ),
    );
  }

  engines({ x, y, z, radius, length }: Record<'x' | 'y' | 'z' | 'radius' | 'length', number>) {
    for (const side of [z, -z]) {
      this.body(
        [
          [x, radius * 0.82, y],
          [x + length * 0.08, radius * 0.97, y],
          [x + length * 0.3, radius, y],
          [x + length * 0.7, radius * 0.88, y],
          [x + length, radius * 0.5, y],
        ],
        { z: side, sides: 16 },
      );
      this.body(
        [
          [x - 0.02, radius * 0.72, y],
          [x + 0.05, radius * 0.72, y],
        ],
        { z: side, sides: 16, material: 'glass' },
      );
    }
  }

  /** A propeller that turns, seen from the front. */
  propeller({ x, y, z = 0, radius }: { x: number; y: number; z?: number; radius: number }) {
    this.body(
      [
        [x - 0.02, radius, y],
        [x + 0.02, radius, y],
      ],
      { z, sides: 24, material: 'rotor' },
    );
    this.body(
      [
        [x - radius * 0.22, 0.02, y],
        [x, radius * 0.12, y],
      ],
      { z, sides: 10, material: 'metal' },
    );
  }

  /** Wheels that stand on the ground, each with its leg up to the hull. */
  gear(ground: number, wheels: Wheel[]) {
    for (const [x, z, radius, top] of wheels) {
      const wheel = (offset: number) =>
        circle(14, (up, along) => [x + radius * along, ground + radius + radius * up, z + offset]);
      this.loft([wheel(-radius * 0.45), wheel(radius * 0.45)], 'glass');
      const leg = (y: number) => circle(8, (along, side) => [x + radius * 0.2 * along, y, z + radius * 0.2 * side]);
      this.loft([leg(ground + radius), leg(top)], 'metal');
    }
  }

  /** A windscreen: a dark patch that lies close over the nose. */
  windscreen(stations: Station[]) {
    this.body(stations, { sides: 16, material: 'glass' });
  }
}

function circle(sides: number, place: (cosine: number, sine: number) => Point): Point[] {
  return Array.from({ length: sides }, (_, i) => place(cos((2 * PI * i) / sides), sin((2 * PI * i) / sides)));
}

/** An aerofoil: points along its chord and across it. */
function profile(chord: number, thickness: number): Pair[] {
  const upperSide: Pair[] = [
    [0, 0],
    [0.02, 0.35],
    [0.1, 0.75],
    [0.3, 1],
    [0.6, 0.7],
    [1, 0.04],
  ];
  const shape = upperSide.map(([along, up]): Pair => [along * chord, (up * thickness * chord) / 2]);
  const below = shape.slice(1).reverse();
  return [...shape, ...below.map(([along, up]): Pair => [along, -up])];
}

function wingSections({ x, y, root, tip, from = 0, span, sweep, rise = 0 }: Wing) {
  return [0, 0.35, 0.7, 1].map((share) => ({
    x: x + sweep * share,
    y: y + rise * share,
    z: from + (span - from) * share,
    chord: root + (tip - root) * share,
  }));
}

/** Two or more jet engines under a low wing. `tail` is where the hull ends. */
function airliner({
  length,
  span,
  height,
  radius,
  axis,
  tail,
}: Record<'length' | 'span' | 'height' | 'radius' | 'axis' | 'tail', number>) {
  const shape = new Shape();
  const [nose, end, ground, top] = [-length / 2, length / 2, -height / 2, height / 2];
  const station = (share: number, size: number, y = 0): Station => [
    nose + length * share,
    radius * size,
    axis + radius * y,
  ];
  shape.body(
    [
      station(0, 0.04, -0.3),
      station(0.006, 0.28, -0.28),
      station(0.02, 0.52, -0.22),
      station(0.045, 0.76, -0.13),
      station(0.08, 0.94, -0.04),
      station(0.12, 1),
      station(0.64, 1),
      station(0.76, 0.86, 0.1),
      station(0.88, 0.52, 0.3),
      [end - length * 0.03, radius * 0.2, tail * 0.85 + (axis + radius * 0.4) * 0.15],
      [end, radius * 0.07, tail],
    ],
    { sides: 24 },
  );
  shape.windscreen([
    station(0.024, 0.3, 0.2),
    station(0.034, 0.42, 0.22),
    station(0.05, 0.44, 0.27),
    station(0.06, 0.3, 0.4),
  ]);
  const wingY = axis - radius * 0.5;
  const half = span / 2;
  const inner = wingSections({
    x: -length * 0.13,
    y: wingY,
    root: length * 0.2,
    tip: length * 0.085,
    span: half * 0.38,
    sweep: length * 0.1,
    rise: half * 0.03,
  });
  const outer = wingSections({
    x: -length * 0.03,
    y: wingY + half * 0.03,
    root: length * 0.085,
    tip: length * 0.032,
    from: half * 0.38,
    span: half,
    sweep: length * 0.15,
    rise: half * 0.07,
  });
  shape.wingThrough([...inner, ...outer.slice(1)]);
  const tailplane = { x: end - length * 0.125, y: axis + radius * 0.45, root: length * 0.085, tip: length * 0.034 };
  shape.wing({ ...tailplane, span: span * 0.17, sweep: length * 0.07, rise: span * 0.012, thickness: 0.09 });
  const finFoot = axis + radius * 0.55;
  shape.fin({
    x: end - length * 0.17,
    y: finFoot,
    root: length * 0.135,
    tip: length * 0.05,
    height: top - finFoot,
    sweep: length * 0.115,
  });
  shape.engines({
    x: -length * 0.1,
    y: axis - radius * 0.98,
    z: span * 0.165,
    radius: radius * 0.52,
    length: length * 0.095,
  });
  shape.gear(ground, [
    [nose + length * 0.12, 0, radius * 0.2, axis - radius * 0.7],
    [length * 0.05, radius * 1.2, radius * 0.27, axis - radius * 0.4],
    [length * 0.05, -radius * 1.2, radius * 0.27, axis - radius * 0.4],
  ]);
  return shape;
}

function turboprop() {
  const shape = new Shape();
  const axis = -1.75;
  shape.body([
    [-13.6, 0.08, axis - 0.35],
    [-13.2, 0.5, axis - 0.3],
    [-12.3, 0.95, axis - 0.18],
    [-10.9, 1.4, axis],
    [4, 1.4, axis],
    [8.4, 1, axis + 0.15],
    [12, 0.4, axis + 0.38],
    [13.6, 0.1, -1.29],
  ]);
  shape.windscreen([
    [-12.5, 0.45, axis + 0.28],
    [-12, 0.72, axis + 0.26],
    [-11.5, 0.74, axis + 0.36],
    [-11.2, 0.4, axis + 0.75],
  ]);
  shape.wing({ x: -2.3, y: axis + 1.45, root: 2.6, tip: 1.5, span: 13.52, sweep: 0.7, thickness: 0.15 });
  shape.fin({ x: 8.2, y: axis + 0.7, root: 4.6, tip: 2.1, height: 4.6, sweep: 2.6 });
  shape.wing({ x: 10.8, y: 3.6, root: 2, tip: 1.2, span: 3.7, sweep: 0.6, thickness: 0.1 });
  for (const z of [4, -4]) {
    shape.body(
      [
        [-4.6, 0.35, axis + 1.2],
        [-4, 0.6, axis + 1.2],
        [-1.5, 0.62, axis + 1.2],
        [1, 0.25, axis + 1.3],
      ],
      { z, sides: 14 },
    );
    shape.propeller({ x: -4.7, y: axis + 1.2, z, radius: 1.95 });
  }
  shape.gear(-3.81, [
    [-11, 0, 0.3, axis - 1],
    [0.3, 1.9, 0.42, axis - 0.6],
    [0.3, -1.9, 0.42, axis - 0.6],
  ]);
  return shape;
}

function businessJet() {
  const shape = new Shape();
  const axis = -1.1;
  shape.body([
    [-7.2, 0.04, axis - 0.2],
    [-6.7, 0.34, axis - 0.16],
    [-5.6, 0.62, axis - 0.06],
    [-4.2, 0.82, axis],
    [1.6, 0.82, axis],
    [4.6, 0.52, axis + 0.12],
    [7.2, 0.08, -0.61],
  ]);
  shape.windscreen([
    [-5.6, 0.25, axis + 0.3],
    [-5.1, 0.46, axis + 0.28],
    [-4.6, 0.5, axis + 0.34],
    [-4.3, 0.3, axis + 0.55],
  ]);
  shape.wing({ x: -1, y: axis - 0.55, root: 2.6, tip: 0.95, span: 7.95, sweep: 1.1, rise: 0.5 });
  shape.fin({ x: 3.4, y: axis + 0.4, root: 3, tip: 1.3, height: 3.55, sweep: 2.2 });
  shape.wing({ x: 5.1, y: 1.4, root: 1.4, tip: 0.7, span: 2.9, sweep: 0.7, rise: 0.2, thickness: 0.1 });
  shape.engines({ x: 1.1, y: axis + 0.45, z: 1.32, radius: 0.44, length: 2.5 });
  shape.gear(-2.86, [
    [-4.6, 0, 0.22, axis - 0.5],
    [0.5, 1.8, 0.28, axis - 0.4],
    [0.5, -1.8, 0.28, axis - 0.4],
  ]);
  return shape;
}

function lightAircraft() {
  const shape = new Shape();
  const axis = -0.25;
  shape.body(
    [
      [-4, 0.14, axis],
      [-3.8, 0.42, axis],
      [-2.6, 0.52, axis, 0.95],
      [-1.7, 0.62, axis + 0.1, 1.05],
      [-0.2, 0.58, axis + 0.12, 1.1],
      [1.2, 0.34, axis + 0.06],
      [3.8, 0.1, axis + 0.05],
      [4.1, 0.04, -0.24],
    ],
    { sides: 16 },
  );
  shape.body(
    [
      [-2.1, 0.3, axis + 0.45],
      [-1.7, 0.56, axis + 0.32],
      [-0.5, 0.6, axis + 0.3],
      [0.3, 0.35, axis + 0.4],
    ],
    { sides: 14, material: 'glass' },
  );
  shape.wing({ x: -1.9, y: axis + 0.82, root: 1.6, tip: 1.15, span: 5.5, sweep: 0.12, thickness: 0.13 });
  shape.fin({ x: 2.5, y: axis + 0.1, root: 1.5, tip: 0.7, height: 1.5, sweep: 0.75 });
  shape.wing({ x: 2.85, y: axis + 0.1, root: 1.05, tip: 0.75, span: 1.7, sweep: 0.2 });
  shape.propeller({ x: -4.05, y: axis, radius: 0.95 });
  shape.gear(-1.36, [
    [-3.1, 0, 0.19, axis - 0.3],
    [-0.9, 1.25, 0.2, axis - 0.4],
    [-0.9, -1.25, 0.2, axis - 0.4],
  ]);
  return shape;
}

function drone() {
  const shape = new Shape();
  const axis = -0.7;
  shape.body(
    [
      [-5.5, 0.1, axis + 0.1],
      [-5, 0.5, axis + 0.16],
      [-4, 0.64, axis + 0.18],
      [-2.7, 0.48, axis],
      [3.4, 0.45, axis],
      [5, 0.3, axis - 0.2],
      [5.3, 0.1, -1.15],
    ],
    { sides: 16 },
  );
  shape.wing({ x: -0.6, y: axis + 0.2, root: 1.5, tip: 0.6, span: 10.05, sweep: 0.45, rise: 0.4, thickness: 0.14 });
  for (const side of [1, -1])
    shape.fin({ x: 3.5, y: axis + 0.2, root: 1.3, tip: 0.8, height: 2.5, sweep: 0.7, z: side * 0.2, lean: side * 2.1 });
  shape.propeller({ x: 5.42, y: -1.15, radius: 0.85 });
  shape.gear(-2.02, [
    [-3.7, 0, 0.2, axis],
    [0.3, 1.2, 0.22, axis],
    [0.3, -1.2, 0.22, axis],
  ]);
  return shape;
}

function helicopter() {
  const shape = new Shape();
  const axis = -0.35;
  shape.body(
    [
      [-4.5, 0.12, axis - 0.4],
      [-4, 0.6, axis - 0.3],
      [-3.1, 0.86, axis - 0.12],
      [-1.7, 0.93, axis],
      [-0.3, 0.76, axis + 0.08],
      [0.8, 0.4, axis + 0.2],
      [4.9, 0.16, axis + 0.33],
      [5.3, 0.07, 0],
    ],
    { sides: 18 },
  );
  shape.body(
    [
      [-4.3, 0.2, axis - 0.1],
      [-3.7, 0.6, axis - 0.02],
      [-2.8, 0.78, axis + 0.1],
      [-2.2, 0.6, axis + 0.3],
    ],
    { sides: 16, material: 'glass' },
  );
  shape.body(
    [
      [-2, 0.25, axis + 0.95],
      [-1.3, 0.42, axis + 1],
      [0.3, 0.36, axis + 0.95],
      [1, 0.1, axis + 0.75],
    ],
    { sides: 12 },
  );
  const mast = (y: number) => circle(8, (along, side) => [-0.9 + 0.09 * along, y, 0.09 * side]);
  shape.loft([mast(axis + 1.2), mast(1.63)], 'metal');
  const rotor = (y: number) => circle(40, (along, side) => [-0.9 + 5.1 * along, y, 5.4 * side]);
  shape.loft([rotor(1.6), rotor(1.63)], 'rotor');
  for (const angle of [0.6, 0.6 + PI]) {
    const [along, across] = [cos(angle), sin(angle)];
    const section: Pair[] = [
      [0.16, 1.66],
      [0.16, 1.6],
      [-0.16, 1.6],
      [-0.16, 1.66],
    ];
    const blade = (reach: number) =>
      section.map(([off, y]): Point => [-0.9 + reach * along - off * across, y, reach * across + off * along]);
    shape.loft([blade(0.2), blade(5.1)], 'metal');
  }
  shape.fin({ x: 4.6, y: -0.7, root: 0.5, tip: 0.6, height: 2, sweep: 0.5 });
  const tailRotor = (z: number) => circle(20, (along, up) => [5.1 + 0.8 * along, 0.15 + 0.8 * up, z]);
  shape.loft([tailRotor(0.25), tailRotor(0.28)], 'rotor');
  shape.wing({ x: 3, y: axis + 0.3, root: 0.5, tip: 0.4, span: 1, sweep: 0 });
  for (const side of [0.95, -0.95]) {
    shape.body(
      [
        [-3.3, 0.05, -1.42],
        [-2.9, 0.05, -1.61],
        [1, 0.05, -1.61],
        [1.2, 0.05, -1.56],
      ],
      { z: side, sides: 8, material: 'metal' },
    );
    for (const x of [-2.2, 0]) {
      const strut = (y: number, z: number) => circle(8, (along, across) => [x + 0.05 * along, y, z + 0.05 * across]);
      shape.loft([strut(-1.6, side), strut(axis - 0.5, side * 0.5)], 'metal');
    }
  }
  return shape;
}

function fighter() {
  const shape = new Shape();
  const axis = -0.6;
  shape.body([
    [-19.6, 0.05, axis - 0.2],
    [-17, 0.72, axis - 0.1],
    [-13.5, 1.3, axis + 0.1],
    [-10, 1.8, axis + 0.2, 0.9],
    [-2, 2.3, axis, 0.75],
    [10, 2.2, axis, 0.7],
    [17, 1.6, axis + 0.3, 0.6],
    [19.6, 1, 0.13, 0.6],
  ]);
  shape.body(
    [
      [-14.5, 0.3, axis + 1.1],
      [-13, 0.85, axis + 1.2],
      [-10.5, 0.9, axis + 1.5],
      [-8, 0.3, axis + 1.7],
    ],
    { sides: 14, material: 'glass' },
  );
  shape.wing({ x: -8, y: axis, root: 18, tip: 2.6, span: 21.6, sweep: 16.5, thickness: 0.05 });
  shape.wing({ x: 12, y: axis + 0.1, root: 5.8, tip: 2, from: 1, span: 9, sweep: 5, thickness: 0.06 });
  for (const side of [2.2, -2.2])
    shape.fin({
      x: 9.5,
      y: axis + 0.8,
      root: 7,
      tip: 2.6,
      height: 5.43,
      sweep: 5.4,
      z: side,
      lean: side * 0.45,
      thickness: 0.06,
    });
  shape.engines({ x: -3, y: axis - 0.7, z: 2.3, radius: 1.1, length: 21 });
  shape.gear(-5.631, [
    [-11, 0, 0.5, axis - 0.8],
    [3, 3.2, 0.65, axis - 0.4],
    [3, -3.2, 0.65, axis - 0.4],
  ]);
  return shape;
}

/** Each with its radius and its height above the ground, to which it is scaled exactly. */
const MODELS = {
  airplane: {
    radius: 34.41,
    belly: 6.719,
    shape: airliner({ length: 48.2, span: 47.2, height: 13.438, radius: 2.35, axis: -2.95, tail: -2.2163 }),
  },
  b789: {
    radius: 44.08,
    belly: 7.81,
    shape: airliner({ length: 60.2, span: 61.9, height: 15.62, radius: 2.95, axis: -3.95, tail: -3.4814 }),
  },
  atr72: { radius: 19.49, belly: 3.81, shape: turboprop() },
  citation2: { radius: 11.24, belly: 2.86, shape: businessJet() },
  c172: { radius: 7, belly: 1.36, shape: lightAircraft() },
  mq9: { radius: 12, belly: 2.02, shape: drone() },
  bell206: { radius: 8.24, belly: 1.66, shape: helicopter() },
  jet: { radius: 29.83, belly: 5.631, shape: fighter() },
};

for (const [name, { shape, radius, belly }] of Object.entries(MODELS)) {
  fitToSize(shape, radius, belly);
  writeFileSync(join(root, 'public/models', `${name}.glb`), toGlb(name, shape));
}

/** Moves the middle of the box to the origin and gives it the height and the radius that are asked for. */
function fitToSize({ parts }: Shape, radius: number, belly: number) {
  const points = Object.values(parts).flatMap((part) => part.points);
  const low = byAxis((axis) => Math.min(...points.map((point) => point[axis])));
  const high = byAxis((axis) => Math.max(...points.map((point) => point[axis])));
  const half = byAxis((axis) => (high[axis] - low[axis]) / 2);
  const flat = Math.sqrt(radius ** 2 - belly ** 2) / hypot(half[0], half[2]);
  const scale: Point = [flat, belly / half[1], flat];
  for (const point of points) {
    for (const axis of AXES) point[axis] = (point[axis] - (low[axis] + high[axis]) / 2) * scale[axis];
  }
}

/** Corners that are nearly flat are shaded as one surface; `minCosine` says how nearly. */
function shade({ points, triangles }: Part, minCosine = 0.6) {
  const normals = triangles.map(([a, b, c]) => {
    const edgeTo = (corner: number) => byAxis((axis) => points[corner]![axis] - points[a]![axis]);
    const [u, v] = [edgeTo(b), edgeTo(c)];
    const normal: Point = [u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]];
    const length = hypot(...normal);
    return length > 1e-9 ? byAxis((axis) => normal[axis] / length) : null;
  });
  const faces = new Map<number, number[]>();
  triangles.forEach((triangle, face) => {
    if (normals[face]) for (const corner of triangle) faces.set(corner, [...(faces.get(corner) ?? []), face]);
  });
  const vertices: Record<'positions' | 'normals' | 'indices', number[]> = { positions: [], normals: [], indices: [] };
  const known = new Map<string, number>();
  triangles.forEach((triangle, face) => {
    const own = normals[face];
    if (!own) return;
    for (const corner of triangle) {
      const near = faces
        .get(corner)!
        .map((each) => normals[each]!)
        .filter((each) => each.reduce((sum, value, axis) => sum + value * own[axis]!, 0) > minCosine);
      const sum = byAxis((axis) => near.reduce((total, each) => total + each[axis], 0));
      const normal = sum.map((value) => Math.round((127 * value) / hypot(...sum)));
      const key = `${corner}|${normal}`;
      if (!known.has(key)) {
        known.set(key, vertices.positions.length / 3);
        vertices.positions.push(...points[corner]!);
        vertices.normals.push(...normal, 0);
      }
      vertices.indices.push(known.get(key)!);
    }
  });
  return vertices;
}

function toGlb(name: string, { parts }: Shape) {
  const bufferViews: object[] = [];
  const accessors: object[] = [];
  const chunks: Buffer[] = [];
  let offset = 0;
  const add = (array: ArrayBufferView, target: number, accessor: object, byteStride?: number) => {
    const bytes = Buffer.from(array.buffer);
    const padded = Buffer.concat([bytes, Buffer.alloc((4 - (bytes.length % 4)) % 4)]);
    bufferViews.push({
      buffer: 0,
      byteOffset: offset,
      byteLength: bytes.length,
      target,
      ...(byteStride && { byteStride }),
    });
    chunks.push(padded);
    offset += padded.length;
    return accessors.push({ bufferView: bufferViews.length - 1, ...accessor }) - 1;
  };
  const hull = shade(parts.skin, -1);
  const surfaces = Object.entries(parts)
    .filter(([, { triangles }]) => triangles.length > 0)
    .map(([material, part]) => ({ material: material as Material, ...shade(part) }));
  // Once more, inside out: the page widens it by a pixel, so that the aircraft gets a dark rim.
  surfaces.push({ ...hull, material: 'rim', indices: hull.indices.toReversed() });
  const primitives = surfaces.map(({ material, positions, normals, indices }, index) => {
    const floats = new Float32Array(positions);
    const count = floats.length / 3;
    const bound = (pick: typeof Math.min) =>
      byAxis((axis) => floats.filter((_, i) => i % 3 === axis).reduce((a, b) => pick(a, b)));
    return {
      attributes: {
        POSITION: add(floats, 34962, {
          componentType: 5126,
          count,
          type: 'VEC3',
          min: bound(Math.min),
          max: bound(Math.max),
        }),
        NORMAL: add(Int8Array.from(normals), 34962, { componentType: 5120, normalized: true, count, type: 'VEC3' }, 4),
        ...(material === 'rim' && {
          TEXCOORD_0: add(
            Uint8Array.from({ length: count * 4 }, (_, i) => (i % 4 === 0 ? 255 : 0)),
            34962,
            { componentType: 5121, normalized: true, count, type: 'VEC2' },
            4,
          ),
        }),
      },
      indices: add(new Uint16Array(indices), 34963, { componentType: 5123, count: indices.length, type: 'SCALAR' }),
      material: index,
    };
  });
  const gltf = {
    asset: { version: '2.0', generator: 'Zelmora' },
    extensionsUsed: ['KHR_mesh_quantization'],
    extensionsRequired: ['KHR_mesh_quantization'],
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0, name }],
    meshes: [{ primitives }],
    materials: surfaces.map(({ material }) => ({
      name: material,
      pbrMetallicRoughness: { baseColorFactor: MATERIALS[material], metallicFactor: 0, roughnessFactor: 0.6 },
      doubleSided: material !== 'rim',
      ...(MATERIALS[material][3]! < 1 && { alphaMode: 'BLEND' }),
    })),
    buffers: [{ byteLength: offset }],
    bufferViews,
    accessors,
  };
  const text = Buffer.from(JSON.stringify(gltf));
  const json = Buffer.concat([text, Buffer.alloc((4 - (text.length % 4)) % 4, ' ')]);
  const binary = Buffer.concat(chunks);
  const header = Buffer.alloc(12);
  header.write('glTF');
  header.writeUInt32LE(2, 4);
  header.writeUInt32LE(28 + json.length + binary.length, 8);
  const chunk = (type: string, data: Buffer) => {
    const head = Buffer.alloc(8);
    head.writeUInt32LE(data.length, 0);
    head.write(type, 4, 'latin1');
    return Buffer.concat([head, data]);
  };
  return Buffer.concat([header, chunk('JSON', json), chunk('BIN\0', binary)]);
}
