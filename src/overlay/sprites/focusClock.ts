/** Stands in for the time of day while pictures are taken, so that the dimming can be stepped. */
let evidenceNowMs: number | null = null;

export function focusNowMs(fallbackMs: number): number {
  return evidenceNowMs ?? fallbackMs;
}

/**
 * Anything but a number gives the clock back.
 * @public
 */
export function setFocusEvidenceNowMs(ms: number | null | undefined): number | null {
  evidenceNowMs = typeof ms === 'number' && Number.isFinite(ms) ? ms : null;
  return evidenceNowMs;
}

/**
 * Null while the clock isn't set.
 * @public
 */
export function advanceFocusEvidenceNowMs(deltaMs: number): number | null {
  if (evidenceNowMs !== null && Number.isFinite(deltaMs)) evidenceNowMs += deltaMs;
  return evidenceNowMs;
}
