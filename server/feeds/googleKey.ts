import type { Settings } from '../settings.ts';
import { UpstreamError } from '../upstream/upstreamError.ts';

/** For what this server asks Google by itself. The page's key does too, unless it is restricted to websites. */
export function googleServerKey({ keys }: Settings): string | undefined {
  return keys.GOOGLE_MAPS_SERVER_API_KEY ?? keys.GOOGLE_MAPS_API_KEY;
}

export function explainRefusedGoogleKey(cause: unknown): unknown {
  if (!(cause instanceof UpstreamError) || cause.status !== 403) return cause;
  const message =
    "Google refuses the server's key. Places and Street View need a GOOGLE_MAPS_SERVER_API_KEY that allows them, " +
    "and that isn't restricted to websites.";
  return new UpstreamError('refused', message, { status: 403, cause });
}
