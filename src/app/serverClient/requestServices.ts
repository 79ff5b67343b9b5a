import type { TerrainHeight } from '../../../contract/core.ts';
import type { LatLon } from '../../../contract/geo.ts';
import type { FeatureSourceOutcome } from './featureOutcome.ts';
import type { FeatureQueries } from './featureQueries.ts';

export interface CallOptions {
  signal?: AbortSignal | null;
}

/** The companion server's core paths, under one set of request rules. */
export interface RequestServices {
  readonly boundaries: { query(queryText: string, options?: CallOptions): Promise<FeatureSourceOutcome> };
  readonly terrain: TerrainSource;
  readonly regional: { getBrief(lat: number, lon: number, options?: CallOptions): Promise<unknown> };
  readonly weather: { getConditions(lat: number, lon: number, options?: CallOptions): Promise<unknown> };
  readonly summary: { summarize(context: unknown, options?: CallOptions): Promise<RequestResult> };
  readonly features: FeatureQueries;
}

export interface TerrainSource {
  getHeights(points: readonly LatLon[], options?: CallOptions): Promise<readonly TerrainHeight[] | undefined>;
}

export interface RequestResult {
  readonly ok: boolean;
  readonly status: number;
  readonly headers: Headers;
  /** Null when the body is empty or not JSON. */
  readonly data: unknown;
}
