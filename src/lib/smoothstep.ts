/** Eases a share from 0 to 1, slowly at both ends. The caller keeps the share within that range. */
export function smoothstep(share: number): number {
  return share * share * (3 - 2 * share);
}
