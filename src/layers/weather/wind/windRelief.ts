import { Material } from '@cesium/engine';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';

const MAX_OPACITY = 0.28;

// The engine ignores a globe material that names the terrain's normal when the terrain has none.
const MODES = {
  'terrain relief': { type: 'ZLMWindTerrainRelief', normal: 'materialInput.normalEC' },
  'globe curvature': {
    type: 'ZLMWindGlobeCurvature',
    normal: `czm_viewRotation * czm_geodeticSurfaceNormal(
      (czm_inverseView * vec4(-materialInput.positionToEyeEC, 1.0)).xyz, vec3(0.0), czm_ellipsoidInverseRadii * czm_ellipsoidInverseRadii)`,
  },
};

const shaderFor = (normal: string) => `
czm_material czm_getMaterial(czm_materialInput materialInput) {
  czm_material material = czm_getDefaultMaterial(materialInput);
  float lit = dot(normalize(${normal}), normalize(vec3(-0.45, 0.55, 0.8)));
  material.diffuse = vec3(0.0);
  material.alpha = clamp((1.0 - lit) * 0.32, 0.0, ${MAX_OPACITY});
  return material;
}`;

/** Darkens the globe where it turns away from a light that moves with the view, so that the light lines stand out. */
export function createWindReliefShading({ scene }: GlobeViewer) {
  let own: { material: Material; mode: keyof typeof MODES } | null = null;
  let reason: string | null = 'Not attached';
  const isActive = () => own !== null && !scene.isDestroyed() && scene.globe.material === own.material;

  function clear(): void {
    if (isActive()) scene.globe.material = undefined;
    own?.material.destroy();
    [own, reason] = [null, 'Not attached'];
  }

  return {
    /** Never replaces another's material. */
    attach(): boolean {
      const mode = scene.globe.terrainProvider?.hasVertexNormals ? 'terrain relief' : 'globe curvature';
      if (isActive() && own?.mode === mode) return true;
      clear();
      reason = scene.globe.material ? 'Globe material already owned' : null;
      if (reason) return false;
      const { type, normal } = MODES[mode];
      own = { material: new Material({ fabric: { type, source: shaderFor(normal) }, translucent: true }), mode };
      scene.globe.material = own.material;
      return true;
    },
    clear,
    getDiagnostics: () => ({
      active: isActive(),
      reason: own && !isActive() ? 'Globe material replaced' : reason,
      lighting: 'View-directed display shading',
      mode: own?.mode ?? null,
      maxOpacity: MAX_OPACITY,
    }),
  };
}
