import * as engine from '@cesium/engine';

/** The side of the largest texture that the graphics card takes; 0 before a globe exists. */
export function maxTextureSize(): number {
  return (engine as unknown as { ContextLimits: { maximumTextureSize: number } }).ContextLimits.maximumTextureSize;
}
