import {
  ArcType,
  Cartesian3,
  Color,
  ColorGeometryInstanceAttribute,
  GeometryInstance,
  GroundPolylineGeometry,
  GroundPolylinePrimitive,
  PolylineColorAppearance,
  PolylineGeometry,
  Primitive,
  type Scene,
} from '@cesium/engine';
import type { LonLat } from '../../../../../contract/geo.ts';
import { positionsOf } from '../../../../engine/inDegrees.ts';
import { SELECTED_COLOR } from '../streetProvider.ts';
import type { CoverageSequence } from './decodeCoverageTile.ts';
import { MAPILLARY_COLOR, SEQUENCE_PICK_PREFIX } from './mapillaryLook.ts';

const LINES_PER_BATCH = 120;
const LINE_WIDTH_PX = 2.5;
const PLAIN = Color.fromCssColorString(MAPILLARY_COLOR).withAlpha(0.92);
const SELECTED = Color.fromCssColorString(SELECTED_COLOR);

interface Line {
  readonly sequenceId: string;
  readonly instance: GeometryInstance;
}

/** Gives a line its heights, as longitude, latitude and height in one list; null leaves it draped. */
export type LineCaster = (line: readonly LonLat[]) => number[] | null;

export function buildLines(sequences: readonly CoverageSequence[], selectedId: string | null, cast?: LineCaster) {
  const lines = { draped: [] as Line[], cast: [] as Line[] };
  for (const { id, parts } of sequences) {
    for (const [index, part] of parts.entries()) {
      const heights = cast?.(part);
      const geometry = heights
        ? new PolylineGeometry({
            positions: Cartesian3.fromDegreesArrayHeights(heights),
            width: LINE_WIDTH_PX,
            arcType: ArcType.NONE,
            vertexFormat: PolylineColorAppearance.VERTEX_FORMAT,
          })
        : new GroundPolylineGeometry({
            positions: positionsOf(part),
            width: LINE_WIDTH_PX,
          });
      const instance = new GeometryInstance({
        id: `${SEQUENCE_PICK_PREFIX}${id}${index > 0 ? `~${index}` : ''}`,
        geometry,
        attributes: { color: ColorGeometryInstanceAttribute.fromColor(id === selectedId ? SELECTED : PLAIN) },
      });
      lines[heights ? 'cast' : 'draped'].push({ sequenceId: id, instance });
    }
  }
  return lines;
}

export function addLineBatches(scene: Scene, lines: readonly Line[], onGround: boolean, selectedId: string | null) {
  return Array.from({ length: Math.ceil(lines.length / LINES_PER_BATCH) }, (_, index) => {
    const share = lines.slice(index * LINES_PER_BATCH, (index + 1) * LINES_PER_BATCH);
    return new LineBatch(scene, share, onGround, selectedId);
  });
}

/** Lines that the engine builds together in a worker, and draws together. */
export class LineBatch {
  readonly #primitive: Primitive | GroundPolylinePrimitive;
  readonly #lines: readonly { sequenceId: string; pickId: string }[];
  #selectedId: string | null;
  readonly remove: () => void;

  constructor(scene: Scene, lines: readonly Line[], onGround: boolean, selectedId: string | null) {
    const options = {
      geometryInstances: lines.map(({ instance }) => instance),
      appearance: new PolylineColorAppearance(),
    };
    const collection = onGround ? scene.groundPrimitives : scene.primitives;
    this.#primitive = collection.add(onGround ? new GroundPolylinePrimitive(options) : new Primitive(options));
    this.#lines = lines.map(({ sequenceId, instance }) => ({ sequenceId, pickId: instance.id }));
    this.#selectedId = selectedId;
    this.remove = () => collection.remove(this.#primitive);
  }

  get isReady(): boolean {
    return this.#primitive.ready;
  }

  /** Does nothing while the lines are being built. */
  highlight(selectedId: string | null): void {
    if (!this.isReady || selectedId === this.#selectedId) return;
    for (const { sequenceId, pickId } of this.#lines) {
      if (sequenceId !== selectedId && sequenceId !== this.#selectedId) continue;
      const attributes = this.#primitive.getGeometryInstanceAttributes(pickId);
      const color = sequenceId === selectedId ? SELECTED : PLAIN;
      if (attributes) attributes.color = ColorGeometryInstanceAttribute.toValue(color);
    }
    this.#selectedId = selectedId;
  }
}
