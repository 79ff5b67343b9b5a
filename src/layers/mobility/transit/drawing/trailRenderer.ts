/**
 * The selected vehicle's trail. Its body is one primitive, whose pieces are shown as the vehicle passes them and fade
 * with age. Its head is the piece that the vehicle is on, cut off at the vehicle by a material's uniform.
 */
import {
  ArcType,
  type Cartesian3,
  Color,
  ColorGeometryInstanceAttribute,
  GeometryInstance,
  GroundPolylineGeometry,
  GroundPolylinePrimitive,
  Material,
  PolylineColorAppearance,
  PolylineGeometry,
  PolylineMaterialAppearance,
  Primitive,
  type PrimitiveCollection,
  type Scene,
  ShowGeometryInstanceAttribute,
} from '@cesium/engine';
import { clamp } from '../../../../lib/clamp.ts';

export interface TrailSegment {
  readonly fromT: number;
  readonly toT: number;
  readonly positions: Cartesian3[];
}

const BACKING_COLOR = new Color(0.02, 0.03, 0.05);
/** The backing and the line. */
const WIDTHS_PX = [5, 3];
const HIDDEN_ALPHA = 0.55;
const TRAIL_FADE_POINTS = [
  [0, 0.8],
  [120_000, 0.45],
  [600_000, 0.2],
  [900_000, 0.08],
] as const;

const HEAD_SHADER = `
czm_material czm_getMaterial(czm_materialInput materialInput) {
  czm_material material = czm_getDefaultMaterial(materialInput);
  if (materialInput.st.s > fraction) discard;
  bool isEdge = backing > 0.5 && abs(materialInput.st.t - 0.5) > 0.3;
  material.diffuse = czm_gammaCorrect(isEdge ? vec3(0.02, 0.03, 0.05) : color.rgb);
  material.alpha = color.a;
  return material;
}`;

function trailSegmentAlpha(ageMs: number): number {
  const index = TRAIL_FADE_POINTS.findIndex(([age]) => age > ageMs);
  if (index <= 0) return TRAIL_FADE_POINTS.at(index)![1];
  const [[fromAge, from], [toAge, to]] = [TRAIL_FADE_POINTS[index - 1]!, TRAIL_FADE_POINTS[index]!];
  return from + ((to - from) * (ageMs - fromAge)) / (toAge - fromAge);
}

type Line = GroundPolylinePrimitive | Primitive;

export class TransitTrailRenderer {
  /** Whether the engine lays the lines on the ground itself, so that their heights don't matter. */
  readonly drapes: boolean;
  readonly #collection: PrimitiveCollection;
  readonly #headMaterials = [1, 0].map(
    (backing) =>
      new Material({
        translucent: true,
        fabric: { uniforms: { color: new Color(), fraction: 0, backing }, source: HEAD_SHADER },
      }),
  );
  #color = Color.WHITE;
  #segments: readonly TrailSegment[] = [];
  #body: Line | null = null;
  /** Stays until the new body is built, so that the trail doesn't blink at each poll. */
  #oldBody: Line | null = null;
  #head: { segment: TrailSegment; line: Line } | null = null;
  #painted = { second: -1, travelled: -1 };

  constructor(scene: Scene) {
    this.drapes = GroundPolylinePrimitive.isSupported(scene);
    this.#collection = this.drapes ? scene.groundPrimitives : scene.primitives;
  }

  /** Sorted by time. */
  replaceHistory(segments: readonly TrailSegment[]): void {
    const isBuilt = this.#body?.ready === true;
    this.#collection.remove(isBuilt ? this.#oldBody : this.#body);
    if (isBuilt) this.#oldBody = this.#body;
    this.#segments = segments;
    this.#painted.second = -1;
    const instances = segments.flatMap((segment, index) =>
      WIDTHS_PX.map(
        (width, layer) =>
          new GeometryInstance({
            id: `${index}:${layer}`,
            geometry: this.#geometryOf(segment, width, PolylineColorAppearance.VERTEX_FORMAT),
            attributes: {
              color: ColorGeometryInstanceAttribute.fromColor(this.#color),
              show: new ShowGeometryInstanceAttribute(false),
              ...(!this.drapes && { depthFailColor: ColorGeometryInstanceAttribute.fromColor(this.#color) }),
            },
          }),
      ),
    );
    this.#body = instances.length > 0 ? this.#addLine(instances, () => new PolylineColorAppearance()) : null;
  }

  setColor(cssColor: string): void {
    this.#color = Color.fromCssColorString(cssColor);
    this.#painted.second = -1;
  }

  setDisplayTime(displayT: number): void {
    const segments = this.#segments;
    const travelled = segments.findLastIndex(({ toT }) => toT <= displayT) + 1;
    const second = Math.floor(displayT / 1000);
    if (this.#body?.ready !== false && (second !== this.#painted.second || travelled !== this.#painted.travelled)) {
      this.#painted = { second, travelled };
      this.#collection.remove(this.#oldBody);
      this.#oldBody = null;
      this.#paintBody(displayT, travelled);
    }
    const next = segments[travelled];
    this.#showHead(next && next.fromT <= displayT ? next : null, displayT);
  }

  destroy(): void {
    for (const line of [this.#body, this.#oldBody, this.#head?.line]) this.#collection.remove(line);
    for (const material of this.#headMaterials) material.destroy();
  }

  #paintBody(displayT: number, travelled: number): void {
    for (const [index, { toT }] of this.#segments.entries()) {
      const alpha = trailSegmentAlpha(displayT - toT);
      for (const [layer, color] of [BACKING_COLOR, this.#color].entries()) {
        const attributes = this.#body!.getGeometryInstanceAttributes(`${index}:${layer}`);
        if (!attributes) continue;
        attributes.show = ShowGeometryInstanceAttribute.toValue(index < travelled);
        attributes.color = ColorGeometryInstanceAttribute.toValue(color.withAlpha(alpha));
        if (this.drapes) continue;
        attributes.depthFailColor = ColorGeometryInstanceAttribute.toValue(this.#color.withAlpha(HIDDEN_ALPHA));
      }
    }
  }

  #showHead(segment: TrailSegment | null, displayT: number): void {
    if (this.#head?.segment.fromT !== segment?.fromT) {
      this.#collection.remove(this.#head?.line);
      this.#head = null;
    }
    if (!segment) return;
    this.#head ??= {
      segment,
      line: this.#addLine(
        [new GeometryInstance({ geometry: this.#geometryOf(segment, 5, PolylineMaterialAppearance.VERTEX_FORMAT) })],
        (layer) => new PolylineMaterialAppearance({ material: this.#headMaterials[layer] }),
      ),
    };
    for (const { uniforms } of this.#headMaterials) {
      uniforms.fraction = clamp((displayT - segment.fromT) / (segment.toT - segment.fromT), 0, 1);
      Color.fromAlpha(this.#color, uniforms.backing ? 0.8 : HIDDEN_ALPHA, uniforms.color);
    }
  }

  #geometryOf({ positions }: TrailSegment, width: number, vertexFormat: typeof PolylineColorAppearance.VERTEX_FORMAT) {
    return this.drapes
      ? new GroundPolylineGeometry({ positions, width })
      : new PolylineGeometry({ positions, width, vertexFormat, arcType: ArcType.NONE });
  }

  /** Appearance 0 is for what is in sight, 1 for what terrain or buildings hide. */
  #addLine(
    geometryInstances: GeometryInstance[],
    appearanceOf: (layer: number) => PolylineColorAppearance | PolylineMaterialAppearance,
  ): Line {
    const common = { geometryInstances, appearance: appearanceOf(0), allowPicking: false };
    return this.#collection.add(
      this.drapes
        ? new GroundPolylinePrimitive(common)
        : new Primitive({ ...common, depthFailAppearance: appearanceOf(1), asynchronous: false }),
    );
  }
}
