import {
  ArcType,
  Cartesian3,
  type Color,
  ColorGeometryInstanceAttribute,
  GeometryInstance,
  Matrix3,
  Matrix4,
  PolylineColorAppearance,
  PolylineGeometry,
  Primitive,
} from '@cesium/engine';

export interface TrailLineOptions {
  /** Found again when the line is picked. */
  id: string;
  color: Color;
  /** Pixels. */
  width: number;
}

const OPEN_ALPHA = 0.85;
/** Behind mountains and buildings. */
const HIDDEN_ALPHA = 0.4;
/** As an angle of the Earth: about 20 km. */
const MAX_PIECE_RAD = 0.003;
/** As a share of its length, how far before the camera a piece is cut off. */
const CUT_BEFORE_CAMERA = 0.004;

/** A line along the round Earth. Built at once: one made in the background would be missing for a few frames. */
export function createTrailLine(
  positions: Cartesian3[],
  { id, color, width }: TrailLineOptions,
  arcType = ArcType.GEODESIC,
): Primitive {
  const colorAt = (alpha: number) => ColorGeometryInstanceAttribute.fromColor(color.withAlpha(alpha));
  return new Primitive({
    geometryInstances: new GeometryInstance({
      id,
      geometry: new PolylineGeometry({
        positions,
        width,
        arcType,
        granularity: MAX_PIECE_RAD,
        vertexFormat: PolylineColorAppearance.VERTEX_FORMAT,
      }),
      attributes: { color: colorAt(OPEN_ALPHA), depthFailColor: colorAt(HIDDEN_ALPHA) },
    }),
    appearance: new PolylineColorAppearance({ translucent: true, vertexShaderSource: steadyShader() }),
    depthFailAppearance: new PolylineColorAppearance({ translucent: true, vertexShaderSource: beforeHorizonShader() }),
    asynchronous: false,
  });
}

// Anywhere but in the middle of the Earth, where the engine finds no latitude.
const PIECE_M = 1_000;
const PIECE_START = new Cartesian3(7_000_000, 0, 0);
const PIECE_END = new Cartesian3(PIECE_START.x + PIECE_M, 0, 0);

const along = new Cartesian3();
const aside = new Cartesian3();
const across = new Cartesian3();
const turn = new Matrix3();
const origin = new Cartesian3();

/** A straight piece that `layTrailPiece` puts into place in every frame, without building it anew. */
export function createTrailPiece(options: TrailLineOptions): Primitive {
  return createTrailLine([PIECE_START, PIECE_END], options, ArcType.NONE);
}

/** False when the places are too close together to see anything between them. */
export function layTrailPiece({ modelMatrix }: Primitive, from: Cartesian3, to: Cartesian3): boolean {
  Cartesian3.subtract(to, from, along);
  const lengthM = Cartesian3.magnitude(along);
  if (!(lengthM > 1)) return false;
  Cartesian3.divideByScalar(along, lengthM, along);
  Cartesian3.cross(along, Cartesian3.mostOrthogonalAxis(along, aside), aside);
  Cartesian3.normalize(aside, aside);
  Cartesian3.cross(along, aside, across);
  Matrix3.setColumn(turn, 0, along, turn);
  Matrix3.setColumn(turn, 1, aside, turn);
  Matrix3.setColumn(turn, 2, across, turn);
  Matrix3.multiplyByScalar(turn, lengthM / PIECE_M, turn);
  Cartesian3.subtract(from, Matrix3.multiplyByVector(turn, PIECE_START, origin), origin);
  Matrix4.fromRotationTranslation(turn, origin, modelMatrix);
  return true;
}

/**
 * The engine's own shader cuts a line that passes the camera right before the lens. Its end then lies millions of pixels
 * away, where some drivers lose the whole line in every other frame.
 */
function steadyShader(): string {
  const { vertexShaderSource } = new PolylineColorAppearance();
  return vertexShaderSource.replaceAll(
    'czm_currentFrustum.x',
    `max(czm_currentFrustum.x, ${CUT_BEFORE_CAMERA} * length(p1 - p0))`,
  );
}

/** The same, but what the Earth itself hides stays hidden. */
function beforeHorizonShader(): string {
  return steadyShader().replace(
    'v_color = color;',
    `v_color = color;
    vec3 eye = czm_viewerPositionWC * czm_ellipsoidInverseRadii;
    vec3 sight = mat3(czm_model) * p.xyz * czm_ellipsoidInverseRadii;
    float reach = dot(eye, eye) - 1.0;
    float depth = -dot(sight, eye);
    if (depth > reach && depth * depth > reach * dot(sight, sight)) v_color.a = 0.0;`,
  );
}
