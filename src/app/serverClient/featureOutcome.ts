import type { LatLon } from './requestServices.ts';

/** An element of an Overpass answer. Points outside the asked box come as null. */
export interface OsmElement {
  readonly type: string;
  readonly id: number;
  readonly lat?: number;
  readonly lon?: number;
  readonly center?: LatLon;
  readonly tags?: Readonly<Record<string, string>>;
  readonly geometry?: readonly (LatLon | null)[];
  readonly members?: readonly OsmMember[];
}

export interface OsmMember {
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
