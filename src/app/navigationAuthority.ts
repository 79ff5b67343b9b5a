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

/** The user's hand on the globe ends the shared view's move and its follow. */
export function stampInitialShareGesture<T>(
  stamp?: ((options: { cancelPendingSelection: true }) => T) | null,
): T | undefined {
  return stamp?.({ cancelPendingSelection: true });
}

interface Guard {
  disposed?: boolean;
  cockpitActive?: boolean;
  /** Completes "Exit cockpit to fly to a …". */
  noun?: string;
  showToast?: (text: string) => void;
}

/** Refuses a move the user ordered while the cockpit owns the camera; else supersedes what is pending, then moves. */
export function runExplicitNavigation<T>({
  noun = 'target',
  stamp,
  release,
  navigate,
  ...guard
}: Guard & { stamp: () => number; release?: () => void; navigate: (generation: number) => T }): T | false {
  if (!mayNavigate({ noun, ...guard })) return false;
  const generation = stamp();
  release?.();
  return navigate(generation);
}

/** The ticket of a move that must wait for an answer; false when refused. */
export function beginDeferredNavigation({ stamp, ...guard }: Guard & { stamp: () => number }): number | false {
  return mayNavigate(guard) && stamp();
}

/** Whether the move with this ticket may happen now: nobody navigated since. */
export function reassertNavigationHandoff({
  generation,
  currentGeneration,
  release,
  ...guard
}: Omit<Guard, 'noun'> & { generation: unknown; currentGeneration: number; release?: () => void }): boolean {
  if (generation !== currentGeneration || !mayNavigate(guard)) return false;
  release?.();
  return true;
}

function mayNavigate({ disposed, cockpitActive, noun = 'location', showToast }: Guard): boolean {
  if (disposed) return false;
  if (cockpitActive) showToast?.(`Exit cockpit to fly to a ${noun}`);
  return !cockpitActive;
}
