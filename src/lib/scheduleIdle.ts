/** Runs when the page has time to spare, at the latest after the timeout. Safari can't tell, and gives no deadline. */
export function scheduleIdle(callback: (deadline?: IdleDeadline) => void, timeoutMs: number): void {
  if ('requestIdleCallback' in globalThis) requestIdleCallback(callback, { timeout: timeoutMs });
  else setTimeout(() => callback(), 16);
}
