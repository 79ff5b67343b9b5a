/** How the visual settings speak to the page's link. */
export interface ShareChannel {
  /** The user changed something: a shared view that still waits to be restored leaves the visual settings alone. */
  claim(): void;
  /** A setting has changed, so the link has to tell of it. */
  publish(): void;
}

/** What an operation that a tool may call reports, beside the state after the call. It never throws. */
export type Outcome<State> = State & { ok: boolean; error?: string };
