export const FNV_OFFSET_BASIS = 2166136261;

/** Adds one unit, such as a character code, to a 32-bit FNV-1a hash. */
export function fnvStep(hash: number, unit: number): number {
  return Math.imul(hash ^ unit, 16777619) >>> 0;
}

/** The 32-bit FNV-1a hash of a text, continued from `start`. Quick and stable, but not for secrets. */
export function fnv1a(text: string, start = FNV_OFFSET_BASIS): number {
  let hash = start;
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 16777619);
  return hash >>> 0;
}
