/**
 * What outlives an ordered move. Without it the camera lets go of everything, and a follow that ends is forgotten.
 *
 * - `view`: whatever is followed or shown, as the camera only turns where it is;
 * - `followed`: what is followed, such as the subject of Global Context;
 * - `pending`: the same, and a shared follow that still waits for its contact;
 * - `wish`: the follow ends now, and comes back later;
 * - `flight`: the flight under way, whose end the move waits for.
 */
export type Kept = 'view' | 'followed' | 'pending' | 'wish' | 'flight';

export interface MoveOptions {
  readonly keep?: Kept;
}

/** The right to a move that waits for an answer, such as a search. */
export interface NavigationTicket {
  /** Grows with every move. */
  readonly generation: number;
  /** Nobody has moved the camera since. */
  isCurrent(): boolean;
  /** Whether the move may happen now; if so, the camera is free. */
  claim(): boolean;
}

/**
 * The one way to order a move of the camera. The noun completes "Exit cockpit to fly to a …", which is what the user
 * reads when the move is refused.
 */
export interface Navigation {
  /** Frees the camera and moves it. False when refused. */
  order<T>(noun: string, move: () => T, options?: MoveOptions): T | false;
  /** Null when refused. */
  reserve(noun: string, options?: MoveOptions): NavigationTicket | null;
}

/** Until the page has controls, nothing speaks against a move. */
const unguarded: Navigation = {
  order: (_noun, move) => move(),
  reserve: () => ({ generation: 0, isCurrent: () => true, claim: () => true }),
};

let policy = unguarded;

/** Layers are built before the controls, whose rules hold as soon as they are there. */
export const navigation: Navigation = {
  order: (noun, move, options) => policy.order(noun, move, options),
  reserve: (noun, options) => policy.reserve(noun, options),
};

/** Returns a function that puts the former rules back. */
export function setNavigationPolicy(next: Navigation): () => void {
  const former = policy;
  policy = next;
  return () => {
    policy = former;
  };
}
