import type { Event } from '@cesium/engine';

/** A listener is removed after this many failures in a row: it won't recover, and each failure costs a frame. */
const MAX_FAILURES = 50;

/**
 * Adds a listener to one of the scene's events, and returns a function that removes it.
 * An uncaught exception in such a listener would stop all drawing, so every listener is added through here.
 */
export function listenToScene<Arguments extends unknown[]>(
  event: Event,
  name: string,
  listener: (...args: Arguments) => void,
): () => void {
  let failures = 0;
  const remove = event.addEventListener((...args: Arguments) => {
    try {
      listener(...args);
      failures = 0;
    } catch (error) {
      failures += 1;
      if (failures === 1) console.error(`[Scene] ${name} failed:`, error);
      if (failures === MAX_FAILURES) {
        console.error(`[Scene] ${name} failed ${MAX_FAILURES} times in a row and was switched off.`);
        remove();
      }
    }
  });
  return remove;
}
