import { Color, Event, Material, type MaterialProperty } from '@cesium/engine';
import { MISSION_ACCENT, PROJECTED_COLOR } from '../launchTexts.ts';

const ORBIT_TYPE = 'ZlmMissionOrbitTactical';
const ORBIT_PATTERN = { groupCount: 4, dashCount: 100 };

/** Groups of thin dashes, each led by a bright dot. */
const ORBIT_SHADER = /* glsl */ `
czm_material czm_getMaterial(czm_materialInput materialInput) {
  czm_material material = czm_getDefaultMaterial(materialInput);
  float marks = materialInput.st.s * groupCount * (dashCount + 1.0);
  float isDot = 1.0 - step(1.0, mod(marks, dashCount + 1.0));
  vec2 offset = abs(vec2(fract(marks), materialInput.st.t) - 0.5);
  float edge = max(1.35 * fwidth(marks), 0.012);
  float dotCoverage = 1.0 - smoothstep(0.78, 1.0, length(offset / vec2(0.32, 0.5)));
  float dashCoverage = (1.0 - smoothstep(0.27 - edge, 0.27 + edge, offset.x)) * (1.0 - smoothstep(0.12, 0.24, offset.y));
  material.diffuse = color.rgb;
  material.emission = color.rgb * mix(0.07, 0.65, isDot);
  material.alpha = color.a * mix(0.58 * dashCoverage, dotCoverage, isDot);
  return material;
}`;

/** A faint disc with a bright rim. */
const PAD_ZONE_SHADER = /* glsl */ `
czm_material czm_getMaterial(czm_materialInput materialInput) {
  czm_material material = czm_getDefaultMaterial(materialInput);
  float radius = length((materialInput.st - 0.5) * 2.0);
  float inside = 1.0 - smoothstep(0.985, 1.0, radius);
  float rim = smoothstep(0.952, 0.985, radius) * inside;
  material.diffuse = color.rgb;
  material.emission = color.rgb * rim * 0.35;
  material.alpha = color.a * inside * mix(fillAlpha, rimAlpha, rim);
  return material;
}`;

export const tint = (css: string, alpha = 1) => Color.fromCssColorString(css).withAlpha(alpha);

export function createMissionOrbitPatternMaterial(): Material {
  const uniforms = { color: tint(MISSION_ACCENT, 0.95), ...ORBIT_PATTERN };
  return new Material({ translucent: true, fabric: { type: ORBIT_TYPE, uniforms, source: ORBIT_SHADER } });
}

export function createLaunchPadZoneMaterial(): Material {
  const uniforms = { color: tint(MISSION_ACCENT), fillAlpha: 0.105, rimAlpha: 0.72 };
  return new Material({ translucent: true, fabric: { type: 'ZlmLaunchPadZone', uniforms, source: PAD_ZONE_SHADER } });
}

let projectedOrbit: MaterialProperty | undefined;

/** The orbit pattern for entities. All share one, so that the engine draws them in one batch. */
export function projectedOrbitMaterial(): MaterialProperty {
  if (projectedOrbit) return projectedOrbit;
  // The engine learns a type from the first material that has it.
  createMissionOrbitPatternMaterial().destroy();
  const uniforms = { color: tint(PROJECTED_COLOR, 0.95), ...ORBIT_PATTERN };
  projectedOrbit = {
    isConstant: true,
    definitionChanged: new Event(),
    getType: () => ORBIT_TYPE,
    getValue: (_time, result = {}) => Object.assign(result, uniforms),
    equals: (other) => other === projectedOrbit,
  };
  return projectedOrbit;
}

/** Four corner brackets, for the mission that the roster points at. */
export function drawHoverReticle(): string {
  const canvas = Object.assign(document.createElement('canvas'), { width: 48, height: 48 });
  const pen = canvas.getContext('2d')!;
  pen.strokeStyle = MISSION_ACCENT;
  pen.lineWidth = 2;
  pen.lineCap = 'square';
  pen.shadowBlur = 5;
  pen.shadowColor = tint(MISSION_ACCENT, 0.72).toCssColorString();
  pen.stroke(new Path2D('M6 18V6H18 M30 6H42V18 M42 30V42H30 M18 42H6V30'));
  return canvas.toDataURL();
}
