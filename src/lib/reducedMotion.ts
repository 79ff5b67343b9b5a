/** The user's system setting for less motion. Undefined outside a page. */
export function reducedMotionQuery(): MediaQueryList | undefined {
  return globalThis.matchMedia?.('(prefers-reduced-motion: reduce)');
}

export function prefersReducedMotion(): boolean {
  return reducedMotionQuery()?.matches ?? false;
}
