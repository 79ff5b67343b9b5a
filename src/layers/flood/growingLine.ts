import {
  Cartesian3,
  ClassificationType,
  type Color,
  GeometryInstance,
  GroundPolylineGeometry,
  GroundPolylinePrimitive,
  Material,
  PolylineMaterialAppearance,
  type Scene,
} from '@cesium/engine';
import { clamp01, mix } from './easing.ts';

export interface Stroke {
  readonly id: string;
  readonly widthPx: number;
  readonly color: Color;
  readonly look: keyof typeof LOOKS;
}

export interface GrowingLine {
  /** Draws this share of the line's points, and returns where it ends: a point that is reused, or null. */
  draw(fraction: number): Cartesian3 | null;
  /** On 3D tiles too, or on terrain only. */
  setOnTiles(onTiles: boolean): void;
  destroy(): void;
}

/** `along` runs from 0 to 1 over the part that is drawn. */
const LOOKS = {
  solid: '',
  soft: `
    paint.a *= smoothstep(0.0, 1.0, 1.0 - abs(2.0 * materialInput.st.t - 1.0));`,
  glowing: `
    float glow = 0.24 / max(abs(materialInput.st.t - 0.5), 1e-4) - 0.48;
    glow *= min(1.0, 1.4 / max(1.0 - along, 1e-4) - 1.4);
    paint = vec4(max(vec3(glow - 1.0) + paint.rgb, paint.rgb), paint.a * clamp(glow, 0.0, 1.0));`,
};

/** To be awaited once before the first line: they are built at once, which needs the engine's table of heights. */
export function prepareGrowingLines(): Promise<void> {
  return GroundPolylinePrimitive.initializeTerrainHeights();
}

/**
 * A line on the ground that grows. Rebuilding a ground line in every frame is slow, so the whole line is built once,
 * and its material hides what lies beyond the head.
 */
export function createGrowingLine(
  scene: Scene,
  points: readonly Cartesian3[],
  strokes: readonly Stroke[],
): GrowingLine {
  const lengths = [0];
  for (let i = 1; i < points.length; i++)
    lengths.push(lengths[i - 1]! + Cartesian3.distance(points[i - 1]!, points[i]!));
  const totalM = lengths.at(-1)!;
  const lines = totalM > 0 ? strokes.map((stroke) => buildStroke(points, stroke)) : [];
  for (const line of lines) scene.groundPrimitives.add(line);
  const head = new Cartesian3();

  return {
    draw(fraction) {
      if (lines.length === 0) return null;
      const at = clamp01(fraction) * (points.length - 1);
      const i = Math.min(points.length - 2, Math.floor(at));
      const drawn = mix(lengths[i]!, lengths[i + 1]!, at - i) / totalM;
      for (const line of lines) {
        line.show = at > 0;
        line.appearance.material.uniforms.drawn = drawn;
      }
      return at > 0 ? Cartesian3.lerp(points[i]!, points[i + 1]!, at - i, head) : null;
    },
    setOnTiles(onTiles) {
      for (const line of lines)
        line.classificationType = onTiles ? ClassificationType.BOTH : ClassificationType.TERRAIN;
    },
    destroy() {
      for (const line of lines.splice(0)) if (!scene.isDestroyed()) scene.groundPrimitives.remove(line);
    },
  };
}

function buildStroke(points: readonly Cartesian3[], { id, widthPx, color, look }: Stroke): GroundPolylinePrimitive {
  const source = `
    czm_material czm_getMaterial(czm_materialInput materialInput) {
      czm_material material = czm_getDefaultMaterial(materialInput);
      float along = min(materialInput.st.s, 1.0) / max(drawn, 1e-6);
      vec4 paint = color;
      ${LOOKS[look]}
      material.diffuse = czm_gammaCorrect(paint.rgb);
      material.alpha = paint.a * step(along, 1.0001);
      return material;
    }`;
  const material = new Material({
    fabric: { type: `GrowingLine-${look}`, uniforms: { color: color.clone(), drawn: 0 }, source },
  });
  return new GroundPolylinePrimitive({
    geometryInstances: new GeometryInstance({
      id,
      geometry: new GroundPolylineGeometry({ positions: [...points], width: widthPx }),
    }),
    appearance: new PolylineMaterialAppearance({ material }),
    asynchronous: false,
    allowPicking: false,
    show: false,
  });
}
