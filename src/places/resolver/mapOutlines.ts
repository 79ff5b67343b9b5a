import type { LatLon } from '../../../contract/geo.ts';
import type { AreaFeature } from '../../app/serverClient/areaFeatures.ts';
import { bufferLine, closeRing, simplifyLonLatRing, stitchWays } from '../../app/serverClient/areaGeometry.ts';
import type { FeatureQueries } from '../../app/serverClient/featureQueries.ts';
import { countSharedTokens, nameTokens } from '../names.ts';
import {
  area,
  exceedsFootprintCap,
  type Footprint,
  type FootprintMode,
  lineOf,
  selectEnclosingArea,
  selectFootprint,
  selectNeighbourhood,
  selectStreetArea,
} from './footprints.ts';
import { cellKey, featuresOf, nullIfFailed, OUTLINE_FAILED, ResolverCache, SetbackError } from './lookups.ts';
import type { ResolverScope } from './scopes.ts';

const MAX_GEOMETRY_FETCHES = 4;
const STREET_HALF_WIDTH_M = 11;
const TOLERANCES_M: Partial<Record<ResolverScope, number>> = { neighborhood: 6, city: 12, county: 40 };

export interface OutlineQuestion {
  readonly point: LatLon;
  readonly name: string;
  readonly signal?: AbortSignal | null;
}

export type MapOutlines = ReturnType<typeof createMapOutlines>;

/** Outlines from OpenStreetMap. Null means that there is none; a query without an answer throws a `SetbackError`. */
export function createMapOutlines(source: FeatureQueries) {
  const cache = new ResolverCache<Footprint>();
  const cached = (
    kind: string,
    decimals: number,
    { point, name }: OutlineQuestion,
    lookUp: () => Promise<Footprint | null>,
  ) => cache.get(`${kind}|${cellKey(point, decimals)}|${name.toLowerCase()}`, lookUp);

  async function administrative({ point, name, signal }: OutlineQuestion, scope: ResolverScope) {
    const isNeighbourhood = scope === 'neighborhood';
    const ranked = rankAreas(await featuresOf(source.getAdministrativeAreas(point, { signal })), name, scope);
    const isDoubtful = isNeighbourhood && (ranked[0]?.coverage ?? 0) < 0.8;
    for (const { id } of isDoubtful ? [] : ranked.slice(0, MAX_GEOMETRY_FETCHES)) {
      const [geometry] = await featuresOf(source.getAreaGeometry(id, { signal }));
      if (!geometry || geometry.coordinates.length < 3) continue;
      const outline = area(simplifyLonLatRing(closeRing(lineOf(geometry)), TOLERANCES_M[scope] ?? 120));
      if (!exceedsFootprintCap(outline, scope)) return outline;
      if (isNeighbourhood) break;
    }
    if (!isNeighbourhood) return null;
    return selectNeighbourhood(await featuresOf(source.getNeighborhoodAreas(point, { signal })), point, name);
  }

  async function street({ point, name, signal }: OutlineQuestion) {
    const areas = await featuresOf(source.getStreetAreas(point, { signal })).catch(nullIfFailed);
    const quarter = areas && selectStreetArea(areas, point, name);
    if (quarter) return quarter;
    const asked = nameTokens(name);
    const ways = (await featuresOf(source.getStreetLines(point, { signal }))).filter(
      ({ names, coordinates }) =>
        coordinates.length >= 2 && countSharedTokens(asked, nameTokens(names.primary, names.english)) > 0,
    );
    if (ways.length > 0) return area(bufferLine(stitchWays(ways.map(lineOf)), STREET_HALF_WIDTH_M));
    if (!areas) throw new SetbackError(OUTLINE_FAILED);
    return null;
  }

  return {
    findAdministrativeOutline: (question: OutlineQuestion, scope: ResolverScope) =>
      cached(`admin|${scope}`, 4, question, () => administrative(question, scope)),

    findStreetOutline: (question: OutlineQuestion) => cached('street', 4, question, () => street(question)),

    findFootprintOutline: ({ point, name, signal }: OutlineQuestion, mode: FootprintMode) =>
      cached(`fp|${mode}`, 5, { point, name }, async () =>
        selectFootprint(await featuresOf(source.getFootprints(point, { signal })), point.lat, point.lon, name, mode),
      ),

    /** One answer serves a hundredth of a degree, whatever the name. */
    findEnclosingArea: ({ point, name, signal }: OutlineQuestion) =>
      cached('enclosing', 2, { point, name: '' }, async () =>
        selectEnclosingArea(await featuresOf(source.getEnclosingAreas(point, { signal })), point, name),
      ),
  };
}

/** The areas that bear the name, the best first: by how well the name fits, and by how the level suits the scope. */
function rankAreas(features: readonly AreaFeature[], name: string, scope: ResolverScope) {
  const asked = nameTokens(name);
  return features
    .filter(({ category }) => category === 'administrative')
    .map(({ id, level, names: { primary, english, official } }) => {
      const shown = nameTokens(primary, english);
      const sharedShown = countSharedTokens(asked, shown);
      const coverage = countSharedTokens(asked, nameTokens(primary, english, official)) / (asked.size || 1);
      const isExact = shown.size === asked.size && sharedShown === asked.size;
      const fit = scope === 'county' ? -Math.abs(level - 6) : scope === 'state' || scope === 'country' ? -level : level;
      return {
        id,
        coverage,
        score: coverage * 1200 + (sharedShown / (shown.size || 1)) * 500 + (isExact ? 900 : 0) + fit * 14,
      };
    })
    .filter(({ coverage }) => coverage >= 0.5)
    .sort((a, b) => b.score - a.score || a.id - b.id);
}
