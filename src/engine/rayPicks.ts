import type { Cartesian3, Ray, Scene } from '@cesium/engine';
import { attempt } from '../lib/attempt.ts';

interface UntypedScene {
  pickFromRay(ray: Ray): { readonly position?: Cartesian3 } | undefined;
}

/** Where a ray first meets what is loaded of the scene; undefined also when the engine can't tell. */
export function pickAlongRay(scene: Scene, ray: Ray): Cartesian3 | undefined {
  return attempt(() => (scene as unknown as UntypedScene).pickFromRay(ray)?.position);
}
