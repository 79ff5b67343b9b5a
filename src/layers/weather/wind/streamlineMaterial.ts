import { Material, PolylineMaterialAppearance } from '@cesium/engine';

// The whole part of s names the path, and its fraction is the place along it. A faint trace shows the whole line; a
// bright tip with a tail runs along it, each line at a phase of its own. The phases must not step by the golden ratio:
// the seeds' longitudes do, so all lines of one region would pulse together.
const PULSE_SHADER = `
in float v_windFacing;
czm_material czm_getMaterial(czm_materialInput materialInput) {
  czm_material material = czm_getDefaultMaterial(materialInput);
  float along = fract(materialInput.st.s);
  float offset = fract((floor(materialInput.st.s) + 1.0) * 0.7548776662);
  float behind = fract(phaseTime * 0.16 + offset - along);
  float tail = 1.0 - smoothstep(0.0, 0.32, behind);
  float tip = 1.0 - smoothstep(0.0, 0.045, behind);
  float ends = smoothstep(0.0, 0.055, along) * (1.0 - smoothstep(0.945, 1.0, along));
  float edge = 1.0 - smoothstep(0.26, 0.5, abs(materialInput.st.t - 0.5));
  float horizon = smoothstep(0.0, 0.065, v_windFacing);
  material.diffuse = mix(vec3(0.50, 0.79, 0.90), vec3(0.91, 0.99, 1.0), tip);
  material.alpha = (ghostAlpha + 0.64 * tail + 0.16 * tip) * ends * edge * horizon * heightFade;
  return material;
}`;

const MAIN = /void\s+main\s*\(\s*\)\s*\{/;
const ALONG = /v_st\.s\s*=\s*st\.s\s*;/;
const MAIN_WITH_FACING = `out float v_windFacing;
void main() {
  vec3 windPosition = position3DHigh + position3DLow;
  v_windFacing = dot(normalize(windPosition), normalize(czm_viewerPositionWC - windPosition));`;

/** Lines drawn with it need a float attribute `windSeed` on each instance. */
export function createStreamlineAppearance(): PolylineMaterialAppearance {
  const source = new PolylineMaterialAppearance().vertexShaderSource;
  if (!MAIN.test(source) || !ALONG.test(source)) throw new Error('Wind polyline shader entry unavailable');
  const uniforms = { phaseTime: 0, ghostAlpha: 0, heightFade: 0 };
  return new PolylineMaterialAppearance({
    material: new Material({
      fabric: { type: 'ZlmWindStreamline', uniforms, source: PULSE_SHADER },
      translucent: true,
    }),
    vertexShaderSource: source
      .replace(MAIN, MAIN_WITH_FACING)
      .replace(ALONG, 'v_st.s = st.s * 0.999 + czm_batchTable_windSeed(batchId);'),
  });
}
