import type { Settings } from '../settings.ts';
import { UpstreamError } from '../upstream/upstreamError.ts';

const DEFAULT_CALLS_PER_DAY = 500;

/** For the server's own calls. The page's key works too, unless it is restricted to websites. */
export function googleServerKey({ keys }: Settings): string | undefined {
  return keys.GOOGLE_MAPS_SERVER_API_KEY ?? keys.GOOGLE_MAPS_API_KEY;
}

/** Of each paid service. */
export function googleCallsPerDay({ option }: Settings): number {
  const setting = Number.parseInt(option('ZLM_GOOGLE_PLACES_PER_DAY') ?? '', 10);
  return setting >= 0 ? setting : DEFAULT_CALLS_PER_DAY;
}

/** Catches the failure of a call to Google. */
export function explainRefusedGoogleKey(cause: unknown): never {
  if (!(cause instanceof UpstreamError) || cause.status !== 403) throw cause;
  const message =
    "Google refuses the server's key. Places, geocoding and Street View need a GOOGLE_MAPS_SERVER_API_KEY that " +
    "allows them, and that isn't restricted to websites.";
  throw new UpstreamError('refused', message, { status: 403, cause });
}
