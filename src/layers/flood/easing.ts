import { clamp } from '../../lib/clamp.ts';
import { smoothstep } from '../../lib/smoothstep.ts';

export const clamp01 = (value: number): number => clamp(value || 0, 0, 1);

export const mix = (from: number, to: number, share: number): number => from + (to - from) * share;

/** Rises smoothly from 0 to 1 between the two edges. */
export function smoothstepBetween(edge0: number, edge1: number, x: number): number {
  if (edge1 <= edge0) return x >= edge1 ? 1 : 0;
  const t = clamp01((x - edge0) / (edge1 - edge0));
  return smoothstep(t);
}
