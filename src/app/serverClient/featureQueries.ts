import type { AreaFeature } from './areaFeatures.ts';
import type { FeatureSourceOutcome } from './featureOutcome.ts';
import type { CallOptions, LatLon } from './requestServices.ts';

export const FEATURE_QUERY_METHODS = [
  'getAdministrativeAreas',
  'getAreaGeometry',
  'getNeighborhoodAreas',
  'getStreetAreas',
  'getStreetLines',
  'getFootprints',
  'getEnclosingAreas',
  'getMonuments',
  'getFocusFootprints',
] as const;

export type FeatureQueryMethod = (typeof FEATURE_QUERY_METHODS)[number];

type PointQuery = (point: LatLon, options?: CallOptions) => Promise<FeatureSourceOutcome<AreaFeature>>;
type AreaQuery = (areaId: number, options?: CallOptions) => Promise<FeatureSourceOutcome<AreaFeature>>;

/** What OpenStreetMap knows around a point. Wrong arguments throw at once; after that every outcome resolves. */
export type FeatureQueries = {
  readonly [Method in FeatureQueryMethod]: Method extends 'getAreaGeometry' ? AreaQuery : PointQuery;
};
