import {
  ArcType,
  Cartesian3,
  Color,
  ColorGeometryInstanceAttribute,
  GeometryInstance,
  PolylineColorAppearance,
  PolylineGeometry,
  Primitive,
} from '@cesium/engine';
import { governorRequestRender } from '../../app/renderGovernor.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { registerPickOwner } from '../picking/pickOwners.ts';

/** The line behind a followed or selected contact. Its layer decides which places form it. */
export interface Trail {
  /** Earth-fixed places, oldest first. Fewer than two draw nothing. */
  setPositions(points: readonly (Cartesian3 | null | undefined)[]): void;
  setVisible(visible: boolean): void;
  clear(): void;
  destroy(): void;
}

export interface TrailOptions {
  /** A CSS colour. */
  color: string;
  /** Pixels. */
  width?: number;
}

/** Ids of everything that belongs to a trail begin so, also where a layer draws the last stretch itself. */
export const TRAIL_PICK_PREFIX = 'zlm-trail:';

const OPEN_ALPHA = 0.85;
/** Behind mountains and buildings. */
const HIDDEN_ALPHA = 0.4;
const LEAST_STEP_M = 0.1;

let trailCount = 0;

registerPickOwner('trails', (pickedId) => pickedId.startsWith(TRAIL_PICK_PREFIX));

export function createTrail(viewer: GlobeViewer, { color, width = 2.5 }: TrailOptions): Trail {
  const colour = Color.fromCssColorString(color) ?? Color.WHITE;
  let id: string | null = null;
  let line: Primitive | null = null;
  let visible = true;
  let destroyed = false;

  const removeLine = () => {
    if (line && !viewer.isDestroyed()) viewer.scene.primitives.remove(line);
    line = null;
    governorRequestRender('trail');
  };

  return {
    setPositions(points) {
      if (destroyed || viewer.isDestroyed()) return;
      const places = distinctPlaces(points);
      removeLine();
      if (places.length < 2) return;
      if (!id) {
        trailCount += 1;
        id = `${TRAIL_PICK_PREFIX}${trailCount}`;
      }
      line = createLine(id, places, colour, width);
      line.show = visible;
      // First in the list, so that sprites are drawn over it.
      viewer.scene.primitives.add(line, 0);
    },
    setVisible(show) {
      visible = show !== false;
      if (line) line.show = visible;
      governorRequestRender('trail');
    },
    clear: removeLine,
    destroy() {
      destroyed = true;
      removeLine();
    },
  };
}

/** Copies, since layers go on moving their points. */
function distinctPlaces(points: readonly (Cartesian3 | null | undefined)[]): Cartesian3[] {
  const places: Cartesian3[] = [];
  for (const point of points) {
    if (!point || !Number.isFinite(point.x + point.y + point.z)) continue;
    const last = places.at(-1);
    if (!last || Cartesian3.distanceSquared(last, point) >= LEAST_STEP_M ** 2) places.push(Cartesian3.clone(point));
  }
  return places;
}

/** Built at once: a line made in the background would be missing for a few frames at every change. */
function createLine(id: string, positions: Cartesian3[], colour: Color, width: number): Primitive {
  const colourAt = (alpha: number) => ColorGeometryInstanceAttribute.fromColor(colour.withAlpha(alpha));
  return new Primitive({
    geometryInstances: new GeometryInstance({
      id,
      geometry: new PolylineGeometry({
        positions,
        width,
        arcType: ArcType.GEODESIC,
        vertexFormat: PolylineColorAppearance.VERTEX_FORMAT,
      }),
      attributes: { color: colourAt(OPEN_ALPHA), depthFailColor: colourAt(HIDDEN_ALPHA) },
    }),
    appearance: new PolylineColorAppearance({ translucent: true }),
    depthFailAppearance: new PolylineColorAppearance({ translucent: true, vertexShaderSource: beforeHorizonShader() }),
    asynchronous: false,
  });
}

/** The engine's own shader, but what the Earth itself hides stays hidden. */
function beforeHorizonShader(): string {
  const { vertexShaderSource } = new PolylineColorAppearance();
  return vertexShaderSource.replace(
    'v_color = color;',
    `v_color = color;
    vec3 eye = czm_viewerPositionWC * czm_ellipsoidInverseRadii;
    vec3 sight = p.xyz * czm_ellipsoidInverseRadii;
    float reach = dot(eye, eye) - 1.0;
    float depth = -dot(sight, eye);
    if (depth > reach && depth * depth > reach * dot(sight, sight)) v_color.a = 0.0;`,
  );
}

/** For layers that are handed what they need. */
export const trails = Object.freeze({ createTrail });

export type Trails = typeof trails;
