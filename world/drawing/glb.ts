/*
 * Collects triangles corner by corner and packs them with a JPEG into one binary glTF. Corners
 * come first, since quads refer to them by the numbers handed back. Packing then turns the axes,
 * lays five blocks of bytes in a row, describes them in JSON and writes both behind a header. The
 * order of those blocks holds it together: views, accessors and the image name them by index.
 */
import type { Point } from '../earth/ellipsoid.ts';

/** Triangles with a picture: where its corners lie in it, and how much darker they are. */
export class Mesh {
  /**
   * Three numbers for each corner, two in places and one in shades; the lists grow together, and
   * the length of shades is the count of corners.
   */
  readonly positions: number[] = [];
  readonly places: number[] = [];
  readonly shades: number[] = [];
  readonly triangles: number[] = [];

  constructor(readonly centre: Point) {}

  /** Returns the corner's number. */
  corner([x, y, z]: Point, u: number, v: number, shade: number): number {
    // Subtracted while the numbers are still doubles: millions of metres from the middle of the
    // Earth, 32-bit floats would be half a metre apart.
    this.positions.push(x - this.centre[0], y - this.centre[1], z - this.centre[2]);
    this.places.push(u, v);
    this.shades.push(shade);
    return this.shades.length - 1;
  }

  /**
   * Takes the corners in order round the edge and cuts from a to c: 0, 1, 2, 3 gives 0, 1, 2 and
   * 0, 2, 3.
   */
  quad(a: number, b: number, c: number, d: number): void {
    this.triangles.push(a, b, c, a, c, d);
  }
}

const [BYTES, FLOATS, WHOLES] = [5121, 5126, 5125];
const [CLAMP, LINEAR, MIPMAPS] = [33071, 9729, 9987];

/** Packs one mesh with its picture as binary glTF. */
export function glb({ centre, positions, places, shades, triangles }: Mesh, jpeg: Uint8Array): Uint8Array<ArrayBuffer> {
  // Here up is y, not z.
  const upright = new Float32Array(positions.length);
  // A turn and no mirroring, so triangles keep their winding. The node's translation must swap the
  // centre's axes in the same way.
  for (let i = 0; i < positions.length; i += 3) {
    upright[i] = positions[i]!;
    upright[i + 1] = positions[i + 2]!;
    upright[i + 2] = -positions[i + 1]!;
  }
  const colours = new Uint8Array(shades.length * 4);
  for (const [i, shade] of shades.entries())
    colours.fill(Math.round(255 * shade), 4 * i, 4 * i + 3).fill(255, 4 * i + 3, 4 * i + 4);
  // Starts from the first corner, so the mesh must have at least one.
  const range = (pick: (a: number, b: number) => number) =>
    [0, 1, 2].map((axis) =>
      upright.reduce((best, value, i) => (i % 3 === axis ? pick(best, value) : best), upright[axis]!),
    );

  const parts = [upright, new Float32Array(places), colours, new Uint32Array(triangles), jpeg];
  let length = 0;
  const bufferViews = parts.map(({ byteLength }) => {
    const view = { buffer: 0, byteOffset: length, byteLength };
    // Blocks start at multiples of four, as floats and whole numbers need. A block of 10 bytes
    // takes up 12, though its view still says 10.
    length += Math.ceil(byteLength / 4) * 4;
    return view;
  });
  const json = {
    asset: { version: '2.0', copyright: 'Simulated Earth' },
    extensionsUsed: ['KHR_materials_unlit'],
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0, translation: [centre[0], centre[2], -centre[1]] }],
    meshes: [{ primitives: [{ attributes: { POSITION: 0, TEXCOORD_0: 1, COLOR_0: 2 }, indices: 3, material: 0 }] }],
    materials: [
      {
        doubleSided: true,
        pbrMetallicRoughness: { baseColorTexture: { index: 0 }, metallicFactor: 0 },
        extensions: { KHR_materials_unlit: {} },
      },
    ],
    textures: [{ source: 0, sampler: 0 }],
    samplers: [{ wrapS: CLAMP, wrapT: CLAMP, magFilter: LINEAR, minFilter: MIPMAPS }],
    images: [{ bufferView: 4, mimeType: 'image/jpeg' }],
    accessors: [
      {
        bufferView: 0,
        componentType: FLOATS,
        count: shades.length,
        type: 'VEC3',
        min: range(Math.min),
        max: range(Math.max),
      },
      { bufferView: 1, componentType: FLOATS, count: shades.length, type: 'VEC2' },
      { bufferView: 2, componentType: BYTES, normalized: true, count: shades.length, type: 'VEC4' },
      { bufferView: 3, componentType: WHOLES, count: triangles.length, type: 'SCALAR' },
    ],
    bufferViews,
    buffers: [{ byteLength: length }],
  };
  return container(JSON.stringify(json), parts, length);
}

function container(json: string, parts: readonly ArrayBufferView[], length: number): Uint8Array<ArrayBuffer> {
  // Padded with spaces to a multiple of four. Counting characters is enough, as the JSON holds
  // only ASCII.
  const text = new TextEncoder().encode(json.padEnd(Math.ceil(json.length / 4) * 4));
  const file = new Uint8Array(28 + text.length + length);
  const header = new DataView(file.buffer);
  for (const [i, value] of [0x46546c67, 2, file.length, text.length, 0x4e4f534a].entries())
    header.setUint32(4 * i, value, true);
  file.set(text, 20);
  header.setUint32(20 + text.length, length, true);
  header.setUint32(24 + text.length, 0x004e4942, true);
  let at = 28 + text.length;
  for (const { buffer, byteOffset, byteLength } of parts) {
    file.set(new Uint8Array(buffer, byteOffset, byteLength), at);
    // Must round just as the views' offsets did, or they would point at the wrong bytes.
    at += Math.ceil(byteLength / 4) * 4;
  }
  return file;
}
