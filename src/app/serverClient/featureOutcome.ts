import type { LatLon } from '../../../contract/geo.ts';

/** An element of an Overpass answer. Points outside the asked box come as null. */
export interface OsmElement {
  readonly type: string;
  readonly id: number;
  readonly lat?: number;
  readonly lon?: number;
  readonly center?: LatLon;
  readonly bounds?: Readonly<Record<'minlat' | 'minlon' | 'maxlat' | 'maxlon', number>>;
  readonly tags?: Readonly<Record<string, string>>;
  readonly geometry?: readonly (LatLon | null)[];
  readonly members?: readonly OsmMember[];
}

interface OsmMember {
  readonly type: string;
  readonly ref: number;
  readonly role?: string;
  readonly geometry?: readonly (LatLon | null)[];
}

/** The source can't serve at all: asking again is of no use. */
export interface FeatureSourceUnavailable {
  readonly unavailable: true;
  readonly code: string;
  readonly retryable: false;
}

export interface FeatureSourceRateLimited {
  readonly rateLimited: true;
  readonly retryAfterMs: number | null;
}

/** Null: failed for another reason, worth asking again later. */
export type FeatureSourceOutcome<Item = OsmElement> =
  readonly Item[] | FeatureSourceUnavailable | FeatureSourceRateLimited | null;

const NOT_CONFIGURED = 'OVERPASS_NOT_CONFIGURED';

export function featureSourceUnavailable(code = NOT_CONFIGURED): FeatureSourceUnavailable {
  return { unavailable: true, code, retryable: false };
}

/** Whether an answer or an error, of whatever kind, says that the source can't serve at all. */
export function isFeatureSourceUnavailable(value: unknown): boolean {
  const { code, unavailable, retryable } = (value ?? {}) as Record<string, unknown>;
  return code === NOT_CONFIGURED || unavailable === true || retryable === false;
}

/** What callers throw when a server that answers features failed; its fields tell whether and when to ask again. */
export interface FeatureQueryError extends Error {
  code?: string;
  retryable: boolean;
  retryAfterMs: number;
}

export function featureQueryError(
  result: unknown,
  response: Pick<Response, 'headers'> | null | undefined,
  message: string,
): FeatureQueryError {
  const { code, retryable, retryAfterMs } = (result ?? {}) as Record<string, unknown>;
  const askedMs = retryAfterDelayMs(response?.headers.get('retry-after')) ?? 0;
  return Object.assign(new Error(message), {
    code: code as string | undefined,
    retryable: retryable !== false,
    retryAfterMs: Math.max(Number(retryAfterMs) || 0, askedMs),
  });
}

/** Reads a Retry-After header, which holds seconds or a date. */
export function retryAfterDelayMs(value: string | null | undefined, now = Date.now()): number | null {
  if (!value?.trim()) return null;
  const seconds = Number(value);
  if (seconds >= 0) return Math.ceil(seconds * 1000);
  const date = Number.isNaN(seconds) ? Date.parse(value) : Number.NaN;
  return Number.isNaN(date) ? null : Math.max(0, date - now);
}
