import type { LatLon } from '../../../contract/geo.ts';
import type { LowHighBox } from '../../../contract/places.ts';
import type { AreaFeature } from '../../app/serverClient/areaFeatures.ts';
import type { FeatureQueries } from '../../app/serverClient/featureQueries.ts';
import { bestOf, countSharedTokens, nameTokens } from '../names.ts';
import type { PlaceFinder } from '../search/placeSearch.ts';
import { cellKey, featuresOf, ResolverCache } from './lookups.ts';
import { distanceKm } from './proximity.ts';

const PLACES_SEARCH_RADIUS_M = 6_000;
export const PLACES_ACCEPT_RADIUS_M = 8_000;

export interface PlaceHit extends LatLon {
  readonly label: string | null;
  /** From the centre of the search. */
  readonly distanceM: number;
  readonly viewport: LowHighBox | null;
  readonly id: string;
  readonly primaryType: string | null;
  readonly types: readonly string[];
}

export type NearView = ReturnType<typeof createNearView>;

/** Finds a name near the centre of the view. A failure counts as not found, and is not cached. */
export function createNearView(source: FeatureQueries) {
  const hits = new WeakMap<PlaceFinder, ResolverCache<PlaceHit>>();
  const monuments = new Map<string, Promise<readonly AreaFeature[]>>();

  return {
    searchPlacesNear(
      text: string,
      centre: LatLon,
      signal: AbortSignal | null | undefined,
      placeSearch: PlaceFinder,
    ): Promise<PlaceHit | null> {
      if (!hits.has(placeSearch)) hits.set(placeSearch, new ResolverCache());
      const search = async () => {
        const circle = { latitude: centre.lat, longitude: centre.lon, radiusM: PLACES_SEARCH_RADIUS_M };
        const [first] = (await placeSearch.textSearch?.(text, circle, { signal })) ?? [];
        if (!first) return null;
        const { latitude: lat, longitude: lon, name, viewport = null, id, primaryType, types = [] } = first;
        return {
          lat,
          lon,
          label: name || null,
          distanceM: 1000 * distanceKm(centre, { lat, lon }),
          viewport,
          id,
          primaryType,
          types,
        };
      };
      return hits
        .get(placeSearch)!
        .get(`${text.toLowerCase()}|${cellKey(centre, 3)}`, search)
        .catch(() => null);
    },

    /** Callers in one cell share a query, so no caller's signal may end it. */
    async snapToNearbyMonument(centre: LatLon, text: string): Promise<(LatLon & { label: string }) | null> {
      const key = cellKey(centre, 2);
      if (!monuments.has(key)) monuments.set(key, featuresOf(source.getMonuments(centre)));
      const features = await monuments.get(key)!.catch(() => void monuments.delete(key));
      const named = (features ?? []).flatMap(({ point, names }) => {
        const label = names.primary || names.english || names.official || names.alternate;
        return point && label ? [{ lat: point.lat, lon: point.lon, label }] : [];
      });
      const asked = nameTokens(text);
      return bestOf(named, ({ label }) => {
        const words = nameTokens(label);
        const shared = countSharedTokens(asked, words);
        return shared / words.size >= 0.6 ? shared * 10 + shared / words.size : null;
      });
    },
  };
}
