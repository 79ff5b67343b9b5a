/**
 * One load for all callers, whose result stays. After a failure they get its error for a while, twice as long each
 * time, before it is tried again.
 */
export function singleFlight<T>(
  load: () => Promise<T>,
  { cooldownMs = 5_000, maxCooldownMs = 300_000, now = Date.now } = {},
): () => Promise<T> {
  let latest: Promise<T> | null = null;
  let retryAt = Number.POSITIVE_INFINITY;
  let failures = 0;
  return () => {
    if (latest && now() < retryAt) return latest;
    retryAt = Number.POSITIVE_INFINITY;
    latest = load();
    latest.catch(() => {
      retryAt = now() + Math.min(maxCooldownMs, cooldownMs * 2 ** failures++);
    });
    return latest;
  };
}
