import type { Settings } from '../settings.ts';
import { UpstreamError } from '../upstream/upstreamError.ts';

const DEFAULT_CALLS_PER_DAY = 500;

/** For what this server asks Google by itself. The page's key does too, unless it is restricted to websites. */
export function googleServerKey({ keys }: Settings): string | undefined {
  return keys.GOOGLE_MAPS_SERVER_API_KEY ?? keys.GOOGLE_MAPS_API_KEY;
}

/** Of each paid service. */
export function googleCallsPerDay({ option }: Settings): number {
  const setting = Number.parseInt(option('ZLM_GOOGLE_PLACES_PER_DAY') ?? '', 10);
  return setting >= 0 ? setting : DEFAULT_CALLS_PER_DAY;
}

export function explainRefusedGoogleKey(cause: unknown): unknown {
  if (!(cause instanceof UpstreamError) || cause.status !== 403) return cause;
  const message =
    "Google refuses the server's key. Places, geocoding and Street View need a GOOGLE_MAPS_SERVER_API_KEY that " +
    "allows them, and that isn't restricted to websites.";
  return new UpstreamError('refused', message, { status: 403, cause });
}
