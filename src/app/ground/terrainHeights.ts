/** Metres above the ellipsoid, and where the number comes from. */
export interface GroundHeight {
  readonly ellipsoid: number | null;
  readonly source: 'reearth' | 'geoid-fallback' | 'unresolved';
}

export interface GroundPoint {
  readonly lat: number;
  readonly lon: number;
  /** Height above mean sea level that the caller knows; it improves the fallback. */
  readonly sourceOrthometricM?: number | null;
}

export interface TerrainHeights {
  /** The known height, even if it is only an estimate. */
  cachedEllipsoidalGround(lat: number, lon: number): number | null;
  /** Only what the terrain source answered. */
  cachedRealEllipsoidalGround(lat: number, lon: number): number | null;
  /** One answer per point, in order. */
  resolveEllipsoidalGround(
    points: readonly GroundPoint[],
    options?: { signal?: AbortSignal | null },
  ): Promise<GroundHeight[]>;
}
