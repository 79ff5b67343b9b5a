/** Sent by code that moves the camera on its own, so that a move still waiting for a lookup is cancelled. */
export const NAVIGATION_AUTHORITY_EVENT = 'zlm:navigation-authority-taken';

interface NavigationAuthorityTaken {
  readonly reason: string;
  /** Whether a shared follow that is still pending ends, too. */
  readonly cancelPendingSelection: boolean;
}

declare global {
  interface WindowEventMap {
    [NAVIGATION_AUTHORITY_EVENT]: CustomEvent<NavigationAuthorityTaken>;
  }
}

/** False when nobody can hear it. */
export function announceNavigationAuthority(
  reason?: string | null,
  {
    eventTarget = globalThis.window,
    cancelPendingSelection = true,
  }: { eventTarget?: EventTarget | null; cancelPendingSelection?: boolean } = {},
): boolean {
  if (typeof eventTarget?.dispatchEvent !== 'function') return false;
  const detail: NavigationAuthorityTaken = { reason: reason || 'layer-focus', cancelPendingSelection };
  eventTarget.dispatchEvent(new CustomEvent(NAVIGATION_AUTHORITY_EVENT, { detail }));
  return true;
}
