const BEAT_MS = 5_000;
/** Shorter gaps happen in busy pages too. */
const JUMP_MS = 10_000;

export type WakeListener = (awayMs: number) => void;

const listeners = new Set<WakeListener>();
let heartbeat: ReturnType<typeof setInterval> | undefined;
let lastBeatAt = 0;

/**
 * Calls when time has jumped: the device slept, or the page comes back after it was hidden for a while. Place things
 * where they belong now instead of gliding them there, and ask feeds at once. Returns a function that unsubscribes.
 */
export function onWake(listener: WakeListener): () => void {
  // Each call is its own subscription, also of the same function.
  const subscription: WakeListener = (awayMs) => listener(awayMs);
  if (listeners.size === 0) start();
  listeners.add(subscription);
  return () => {
    if (listeners.delete(subscription) && listeners.size === 0) stop();
  };
}

function start(): void {
  lastBeatAt = Date.now();
  heartbeat = setInterval(beat, BEAT_MS);
  globalThis.document?.addEventListener('visibilitychange', beat);
}

function stop(): void {
  clearInterval(heartbeat);
  globalThis.document?.removeEventListener('visibilitychange', beat);
}

function beat(): void {
  // A hidden page's timers are throttled, so its time away is reported when it becomes visible again.
  if (globalThis.document?.hidden) return;
  const awayMs = Date.now() - lastBeatAt;
  lastBeatAt = Date.now();
  if (awayMs < BEAT_MS + JUMP_MS) return;
  for (const listener of [...listeners]) {
    try {
      listener(awayMs);
    } catch (error) {
      console.error('[Wake] A listener failed:', error);
    }
  }
}
