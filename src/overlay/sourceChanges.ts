import { Listeners } from '../lib/listeners.ts';

/** Whoever paints over the layers' objects hears here that they are others now, and why. */
export const sourceChanges = new Listeners<string>('[Detection] source listener');

export function markSourcesChanged(reason: string): void {
  sourceChanges.publish(reason);
}
