import type { RequestErrorEvent, Resource } from '@cesium/engine';
import { parseRetryAfterMs } from '../../../contract/retryAfter.ts';
import { pause } from '../../lib/abort.ts';

const TERRAIN_RETRY_ATTEMPTS = 3;
const TERRAIN_RETRY_STATUSES: readonly number[] = [429, 502, 503, 504];
/** Doubled with each earlier retry of the same tile. */
const TERRAIN_RETRY_BASE_DELAY_MS = 750;
const TERRAIN_RETRY_MAX_DELAY_MS = 15_000;
const TERRAIN_RETRY_JITTER_MS = 1_500;
/** The engine's state of a cancelled request. */
const REQUEST_STATE_CANCELLED = 4;

/** A tile waits again when others were throttled meanwhile, but not for ever. */
const MAX_WAITS = 32;

type FailedRequest = Pick<Resource, 'request'>;
type FailedAnswer = Pick<RequestErrorEvent, 'statusCode' | 'responseHeaders'>;

export interface Throttle {
  statusCode: number;
  /** Counts the retries of this tile, from 1. */
  attempt: number;
  /** How long the shared window lasts from now. */
  delayMs: number;
  /** Counts the throttled answers of this window, from 1. */
  inWindow: number;
}

export interface TerrainRetryOptions {
  random?: () => number;
  onThrottle?: (throttle: Throttle) => void;
}

/**
 * Retries tiles that a busy terrain server turned away. All tiles share one cool-down window, and each leaves it at a
 * moment of its own, so that they do not return as one crowd.
 */
export function createTerrainRetry({ random = Math.random, onThrottle }: TerrainRetryOptions = {}) {
  const retries = new WeakMap<FailedRequest, number>();
  let windowEnd = 0;
  let inWindow = 0;

  const shouldRetry = (error?: FailedAnswer) => TERRAIN_RETRY_STATUSES.includes(error?.statusCode ?? 0);

  async function retryCallback(resource?: FailedRequest, error?: FailedAnswer): Promise<boolean> {
    if (!resource || !error || !shouldRetry(error) || isCancelled(resource)) return false;
    const earlier = retries.get(resource) ?? 0;
    retries.set(resource, earlier + 1);

    const startedAt = Date.now();
    const backoffMs = Math.min(TERRAIN_RETRY_MAX_DELAY_MS, TERRAIN_RETRY_BASE_DELAY_MS * 2 ** earlier);
    const askedMs = parseRetryAfterMs(findHeader(error.responseHeaders, 'retry-after'), startedAt) ?? 0;
    const delayMs = Math.min(TERRAIN_RETRY_MAX_DELAY_MS, Math.max(backoffMs, askedMs));
    if (windowEnd <= startedAt) inWindow = 0;
    inWindow += 1;
    windowEnd = Math.max(windowEnd, startedAt + delayMs);
    onThrottle?.({ statusCode: error.statusCode!, attempt: earlier + 1, delayMs: windowEnd - startedAt, inWindow });

    const jitterMs = random() * TERRAIN_RETRY_JITTER_MS;
    const latest = startedAt + TERRAIN_RETRY_MAX_DELAY_MS + TERRAIN_RETRY_JITTER_MS;
    for (let waits = 0; waits < MAX_WAITS; waits++) {
      const leftMs = Math.min(windowEnd + jitterMs, latest) - Date.now();
      if (leftMs <= 0) break;
      await pause(leftMs);
      if (isCancelled(resource)) return false;
    }
    return !isCancelled(resource);
  }

  return { retryCallback, retryAttempts: TERRAIN_RETRY_ATTEMPTS, shouldRetry, cooldownUntil: () => windowEnd };
}

function isCancelled(resource: FailedRequest): boolean {
  const request = resource.request as { cancelled?: boolean; state?: number } | undefined;
  return request?.cancelled === true || request?.state === REQUEST_STATE_CANCELLED;
}

function findHeader(headers: unknown, name: string): string | undefined {
  const found = Object.entries((headers ?? {}) as Record<string, string>).find(([key]) => key.toLowerCase() === name);
  return found && String(found[1]);
}
