import {
  ArcType,
  BoundingSphere,
  Cartesian3,
  type Color,
  ColorGeometryInstanceAttribute,
  ComponentDatatype,
  Geometry,
  GeometryAttribute,
  GeometryAttributes,
  GeometryInstance,
  Material,
  PerInstanceColorAppearance,
  PolylineGeometry,
  PolylineMaterialAppearance,
  Primitive,
  PrimitiveType,
} from '@cesium/engine';
import type { FrustumPositions } from '../model/frustum.ts';

/** All shapes are built at once, not in a worker, so that they follow a drag without a frame's gap. */

export interface LineStyle {
  readonly color: Color;
  readonly width: number;
  readonly pattern?: 'dashed' | 'arrow';
  /** Where something stands before the line. Without it the line is hidden there. */
  readonly hiddenColor?: Color;
}

/** Straight lines of one style, by the id that picking gives. */
export function createLines(lines: Readonly<Record<string, Cartesian3[]>>, style: LineStyle): Primitive {
  const { color, width, pattern, hiddenColor } = style;
  const type = pattern
    ? { dashed: Material.PolylineDashType, arrow: Material.PolylineArrowType }[pattern]
    : Material.ColorType;
  const appearance = (color: Color) => new PolylineMaterialAppearance({ material: Material.fromType(type, { color }) });
  const { VERTEX_FORMAT: vertexFormat } = PolylineMaterialAppearance;
  return new Primitive({
    geometryInstances: Object.entries(lines).map(
      ([id, positions]) =>
        new GeometryInstance({
          id,
          geometry: new PolylineGeometry({ positions, width, vertexFormat, arcType: ArcType.NONE }),
        }),
    ),
    appearance: appearance(color),
    depthFailAppearance: hiddenColor && appearance(hiddenColor),
    asynchronous: false,
  });
}

/** The frustum as a translucent body: four sides and the cap. */
export function createViewshedPrimitive({ mount, tl, tr, br, bl }: FrustumPositions, color: Color): Primitive {
  const values = Cartesian3.packArray([mount, tl, tr, br, bl]);
  const attributes = new GeometryAttributes();
  attributes.position = new GeometryAttribute({
    componentDatatype: ComponentDatatype.DOUBLE,
    componentsPerAttribute: 3,
    values: new Float64Array(values),
  });
  const geometry = new Geometry({
    attributes,
    indices: Uint16Array.of(0, 1, 2, 0, 2, 3, 0, 3, 4, 0, 4, 1, 1, 2, 3, 1, 3, 4),
    primitiveType: PrimitiveType.TRIANGLES,
    boundingSphere: BoundingSphere.fromVertices(values),
  });
  return new Primitive({
    geometryInstances: new GeometryInstance({
      geometry,
      attributes: { color: ColorGeometryInstanceAttribute.fromColor(color) },
    }),
    appearance: new PerInstanceColorAppearance({ flat: true, translucent: true, closed: false }),
    asynchronous: false,
    allowPicking: false,
  });
}
