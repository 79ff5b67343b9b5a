import type { VesselSnapshot } from './vesselsSource.ts';

/** What a snapshot says about the server's connection to the AIS service, in words for the layer's row. */

export const AIS_KEY_REJECTED_TEXT = 'API key rejected — check AISSTREAM_API_KEY';

export const AIS_TRANSPORT_STATUS_TEXT: ReadonlyMap<string, string> = new Map([
  ['missing-key', 'AISSTREAM_API_KEY not set'],
  ['unsupported', 'live feed unsupported'],
  ['connecting', 'connecting to feed…'],
  ['closed', 'feed disconnected'],
  ['error', 'feed down'],
  ['idle', 'feed idle'],
]);

const NO_POSITIONS_TEXT = 'awaiting usable AIS positions…';

export interface AisFeedClassification {
  /** The feed works, and there is simply no vessel in the area. */
  readonly emptyCoverage: boolean;
  readonly error: string | null;
}

export function classifyAisFeedSnapshot(snapshot: VesselSnapshot): AisFeedClassification {
  const { records, rawRowCount, complete, freshness, transportStatus, lastMessageAt } = snapshot;
  const isTrusted = complete && freshness === 'current' && isLive(transportStatus) && lastMessageAt !== null;
  if (isTrusted && rawRowCount === 0 && records.length === 0) return { emptyCoverage: true, error: null };
  const error = deriveAisFeedError(snapshot) ?? (records.length === 0 ? NO_POSITIONS_TEXT : null);
  return { emptyCoverage: false, error };
}

function deriveAisFeedError(snapshot: VesselSnapshot): string | null {
  const { records, transportStatus, lastMessageAt } = snapshot;
  const degraded = describeDegradedAisFeed(snapshot);
  if (degraded) return degraded;
  if (records.length > 0 || !transportStatus) return null;
  if (isLive(transportStatus)) return describeWaiting(lastMessageAt);
  return AIS_TRANSPORT_STATUS_TEXT.get(transportStatus) ?? 'feed unavailable';
}

export function describeWaiting(lastMessageAt: number | null): string {
  return lastMessageAt ? NO_POSITIONS_TEXT : 'awaiting first AIS message…';
}

/** Positions may yet come. */
export function isGraceEligibleTransport(status: string | null): boolean {
  return isLive(status) || status === 'connecting';
}

export function isDefinitiveTransportFailure(status: string | null): boolean {
  return Boolean(status) && !isGraceEligibleTransport(status);
}

function describeDegradedAisFeed({ transportStatus, silentForMs, reconnectAttempt }: VesselSnapshot): string | null {
  const attempt = (reconnectAttempt ?? 0) >= 1 ? ` (attempt ${reconnectAttempt})` : '';
  const silentS = Math.round((silentForMs ?? 0) / 1000);
  switch (transportStatus) {
    case 'auth-failed':
      return AIS_KEY_REJECTED_TEXT;
    case 'stale':
      return silentS > 0 ? `feed silent ${silentS}s — no AIS data` : 'feed silent — no AIS data';
    case 'down':
      return `feed down — retrying slowly${attempt}`;
    case 'reconnecting':
      return `reconnecting to feed…${attempt}`;
    default:
      return null;
  }
}

function isLive(status: string | null): boolean {
  return status === 'live' || status === 'open';
}
