import { ColorBlendMode, CustomShader, LightingModel, Model } from '@cesium/engine';
import type { ModelSpec } from './modelSpecs.ts';

/** After so many failures a file isn't asked for any more, see `giveNewChance`. */
export const MAX_MODEL_FAILURES = 3;
const FIRST_RETRY_MS = 1_500;

/**
 * Lit by the sky and a little from the camera. The sun would leave half of all aircraft in the dark, while the maps
 * under them are always bright.
 */
const SKYLIGHT = `
void fragmentMain(FragmentInput fsInput, inout czm_modelMaterial material) {
  vec3 normal = normalize(fsInput.attributes.normalEC);
  vec3 up = normalize(czm_viewRotation * fsInput.attributes.positionWC);
  material.diffuse *= 0.66 + 0.24 * dot(normal, up) + 0.14 * abs(normal.z);
}`;

/**
 * Like the icons, models are pale with a dark rim, so that they are seen on snow and sea. It is a second hull inside out,
 * which the file marks by its texture coordinates; here it gets its width on the screen.
 */
const RIM = `
void vertexMain(VertexInput vsInput, inout czm_modelVertexOutput vsOutput) {
  float rim = vsInput.attributes.texCoord_0.x;
  if (rim == 0.0) return;
  float metres = czm_metersPerPixel(czm_modelView * vec4(vsOutput.positionMC, 1.0));
  vsOutput.positionMC += vsInput.attributes.normalMC * metres / length(czm_model[0].xyz);
}`;

interface ModelFile {
  /** It has been loaded once, so the engine answers from its memory. */
  isProven: boolean;
  isAsked: boolean;
  failures: number;
  retryAt: number;
}

export interface ModelFilesOptions {
  resolveAsset: (path: string) => string;
  now: () => number;
}

export type ModelFiles = ReturnType<typeof createModelFiles>;

/** Loads 3D models, and leaves a file that is missing or broken alone for longer and longer. */
export function createModelFiles({ resolveAsset, now }: ModelFilesOptions) {
  const files = new Map<string, ModelFile>();

  async function loadFile({ url, scale }: ModelSpec, id: string): Promise<Model> {
    const file = files.get(url) ?? { isProven: false, isAsked: false, failures: 0, retryAt: 0 };
    files.set(url, file);
    file.isAsked = true;
    try {
      const model = await Model.fromGltfAsync({
        url: resolveAsset(url),
        id,
        show: false,
        scale,
        asynchronous: false,
        environmentMapOptions: { enabled: false },
      });
      file.isProven = true;
      return model;
    } catch (error) {
      file.isProven = false;
      file.failures += 1;
      file.retryAt = now() + FIRST_RETRY_MS * 4 ** (file.failures - 1);
      throw error;
    } finally {
      file.isAsked = false;
    }
  }

  return Object.freeze({
    load: loadFile,
    /** The first aircraft of a class finds out whether there is a file; the others wait for that. */
    mayLoad(url: string): boolean {
      const file = files.get(url);
      if (!file || file.isProven) return true;
      return !file.isAsked && file.failures < MAX_MODEL_FAILURES && now() >= file.retryAt;
    },
    hasGivenUp: (url: string) => (files.get(url)?.failures ?? 0) >= MAX_MODEL_FAILURES && !files.get(url)!.isProven,
    giveNewChance(url?: string): void {
      for (const [each, { isProven, isAsked }] of files) {
        if (!isProven && !isAsked && (!url || url === each)) files.delete(each);
      }
    },
    getDiagnostics: () => Object.fromEntries([...files].map(([url, file]) => [url, { ...file }])),
  });
}

// One of each for all models, so that they share their programs.
let skylight: CustomShader | undefined;
let infrared: CustomShader | undefined;

/** For the usual styles, or white and without shadows for the infrared ones. */
export function dressModel(model: Model, isHot: boolean): void {
  const lightingModel = LightingModel.UNLIT;
  if (isHot) {
    infrared ??= new CustomShader({ lightingModel, vertexShaderText: RIM });
    model.customShader = infrared;
    model.colorBlendMode = ColorBlendMode.REPLACE;
  } else {
    skylight ??= new CustomShader({ lightingModel, vertexShaderText: RIM, fragmentShaderText: SKYLIGHT });
    model.customShader = skylight;
    model.colorBlendMode = ColorBlendMode.HIGHLIGHT;
  }
}
