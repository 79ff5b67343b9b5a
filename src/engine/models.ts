import type { Model } from '@cesium/engine';

/** The scale at which a model is drawn, which its least size on the screen may make larger than its own. */
export function drawnScale(model: Model): number {
  return (model as unknown as { computedScale?: number }).computedScale || model.scale;
}
