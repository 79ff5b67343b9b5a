import type { CallOptions } from '../../app/serverClient/requestServices.ts';

/** Answers the parsed pack of a name such as `countries`. */
export type LoadPack = (name: string) => Promise<unknown>;

export async function loadPackJson(address: string, { signal }: CallOptions = {}): Promise<unknown> {
  const response = await fetch(address, { signal });
  if (!response.ok) throw new Error(`HTTP ${response.status} for ${address}`);
  return response.json();
}

export interface SingleFlightOptions {
  /** After the first failure; it doubles with each further one. */
  cooldownMs?: number;
  maxCooldownMs?: number;
  now?: () => number;
}

/** One load for all callers, kept for good. After a failure they get its error until the cool-down is over. */
export function singleFlight<T>(
  loader: () => Promise<T>,
  { cooldownMs = 5_000, maxCooldownMs = 300_000, now = Date.now }: SingleFlightOptions = {},
): () => Promise<T> {
  let current: Promise<T> | undefined;
  let retryAt = Number.POSITIVE_INFINITY;
  let failures = 0;
  return () => {
    if (current && now() < retryAt) return current;
    retryAt = Number.POSITIVE_INFINITY;
    current = loader().catch((error: unknown) => {
      retryAt = now() + Math.min(cooldownMs * 2 ** failures++, maxCooldownMs);
      throw error;
    });
    return current;
  };
}
