import type { AdminPack } from '../../../contract/boundaryPacks.ts';
import type { LatLon } from '../../../contract/geo.ts';
import type { LonLatRing } from '../../../contract/rings.ts';
import { isInPolygon } from '../../app/vectorTiles/polygons.ts';
import { pause } from '../../lib/abort.ts';
import { singleFlight } from '../../lib/singleFlight.ts';
import { type AdminGeometry, decodeAdminGeometry, distanceToBoxKm } from './adminGeometry.ts';
import {
  type AdminEntry,
  type AdminKind,
  buildAdminIndex,
  type Candidate,
  COUNTRY_ALIASES,
  findCounties,
  findCountries,
  findStates,
  isProminent,
} from './adminIndexes.ts';
import { adminKey, type BoundaryQuery, parseBoundaryQuery } from './boundaryQuery.ts';
import type { LoadPack } from './packLoader.ts';

export interface AdminBoundary extends AdminGeometry {
  readonly kind: AdminKind;
  readonly name: string;
  readonly localName?: string;
  readonly type?: string;
  /** A county's state. */
  readonly region: string | null;
  readonly regionCode: string | null;
  readonly country?: string;
  readonly id: string | null;
  readonly source: 'us-census' | 'natural-earth';
  /** The outline of the first part. */
  readonly ring: LonLatRing;
  /** How many units bore the name. */
  readonly candidates: number;
}

/** Finds countries, states and provinces, and US counties. */
export function createAdminLookup(load: LoadPack) {
  const indexOf = (kind: AdminKind, pack: string) =>
    singleFlight(async () => {
      const parsed = (await load(pack)) as AdminPack;
      await pause(0); // a frame may be drawn between parsing and indexing
      return buildAdminIndex(kind, parsed);
    });
  const countries = indexOf('country', 'countries');
  const states = indexOf('state', 'states_provinces');
  const counties = indexOf('county', 'counties');

  async function candidatesFor(query: BoundaryQuery, near: LatLon | null): Promise<Candidate[]> {
    if (query.kind === 'country') return findCountries(await countries(), query);
    if (query.kind === 'county') {
      const [countyIndex, stateIndex] = await Promise.all([counties(), states()]);
      return [...findCounties(countyIndex, query), ...findStates(stateIndex, { ...query, kind: 'state' })];
    }
    const isBare = query.kind === 'any' && query.qualifiers.length === 0;
    // "Mexico" is the country, not its own state of that name.
    const isRival = ({ entry }: Candidate) => !isBare || adminKey(entry.feature.country ?? '') !== query.name;
    // Belgium's province is what "Luxembourg" means only to those who look at it.
    const mayBeMeant = ({ entry }: Candidate) => !isBare || !near || isProminent(entry) || contains(entry, near);
    const found = findStates(await states(), query).filter(isRival);
    if (query.kind === 'any' && (found.length === 0 || COUNTRY_ALIASES.has(query.name))) {
      const nations = findCountries(await countries(), query);
      if (nations.length > 0) {
        const namesakes = findStates(await states(), query, { allowAmbiguous: true }).filter(isRival);
        const isUndecided = namesakes.length > 0 && !near && query.qualifiers.length === 0;
        return isUndecided ? [] : [...nations, ...namesakes.filter(mayBeMeant)];
      }
    }
    return found.length === 0 && query.name.endsWith(' city') ? findCounties(await counties(), query) : found;
  }

  return {
    /** `near` decides among namesakes. */
    async lookupBoundaryByName(
      text: string,
      { near = null }: { near?: LatLon | null } = {},
    ): Promise<AdminBoundary | null> {
      const query = parseBoundaryQuery(text);
      return query && bestBoundary(await candidatesFor(query, near), near);
    },

    /** Among the units that bear one of the names. Any kind but "country" and "county" means states. */
    async boundaryContainingPoint(
      names: readonly (string | null)[],
      lat: number,
      lon: number,
      kind: string,
    ): Promise<AdminBoundary | null> {
      const point = { lat, lon };
      const queries = names
        .flatMap((name) => parseBoundaryQuery(name ?? '') ?? [])
        .map((query) => ({ ...query, qualifiers: [] }));
      if (queries.length === 0) return null;
      const containing = (find: (query: BoundaryQuery) => Candidate[]) => {
        const distinct = queries
          .flatMap(find)
          .filter(({ entry }, i, all) => all.findIndex((other) => other.entry === entry) === i);
        return bestBoundary(
          distinct.filter(({ entry }) => contains(entry, point)),
          point,
        );
      };
      if (kind === 'country') {
        const index = await countries();
        return containing((query) => findCountries(index, query));
      }
      if (kind === 'county' && mayLieInUsCounty(point)) {
        const index = await counties();
        const county = containing((query) => findCounties(index, { countyWord: 'county', ...query }));
        if (county) return county;
      }
      const index = await states();
      return containing((query) => findStates(index, query, { allowAmbiguous: true }));
    },

    /** Null at sea. */
    async countryAt(point: LatLon): Promise<AdminBoundary | null> {
      const around = (await countries()).entries.filter(
        (entry) => entry.feature.type !== 'Map unit' && packedBoxHolds(entry, point) && contains(entry, point),
      );
      return bestBoundary(
        around.map((entry) => ({ entry, tier: 0 })),
        point,
      );
    },
  };
}

function mayLieInUsCounty({ lat, lon }: LatLon): boolean {
  return (lat >= 13 && lat <= 72 && (lon <= -64 || lon >= 144)) || (lat >= -15 && lat <= -10 && lon <= -168);
}

function contains(entry: AdminEntry, point: LatLon): boolean {
  return decodeAdminGeometry(entry).polygons.some((polygon) => isInPolygon([point.lon, point.lat], polygon));
}

/** Whether the box of one of its outlines holds the point; spares decoding every country of the pack. */
function packedBoxHolds({ feature, decimals }: AdminEntry, { lat, lon }: LatLon): boolean {
  const scale = 10 ** (feature.d ?? decimals);
  return feature.polygons.some(([ring = []]) => {
    let x = -lon * scale;
    let y = -lat * scale;
    let sides = 0;
    for (let i = 0; i < ring.length && sides !== 15; i += 2) {
      x += ring[i]!;
      y += ring[i + 1]!;
      sides |= (x < 0 ? 1 : 2) | (y < 0 ? 4 : 8);
    }
    return sides === 15;
  });
}

/** One that contains the point comes first, then the better name, the nearer one, the larger one. */
function bestBoundary(candidates: readonly Candidate[], near: LatLon | null): AdminBoundary | null {
  const [best] = candidates
    .map(({ entry, tier }) => {
      const { bbox, areaKm2 } = decodeAdminGeometry(entry);
      const isInside = near !== null && contains(entry, near);
      return { entry, tier, areaKm2, isInside, distanceKm: near && !isInside ? distanceToBoxKm(bbox, near) : 0 };
    })
    .sort(
      (a, b) =>
        Number(b.isInside) - Number(a.isInside) ||
        a.tier - b.tier ||
        a.distanceKm - b.distanceKm ||
        b.areaKm2 - a.areaKm2,
    );
  return best ? toBoundary(best.entry, candidates.length) : null;
}

function toBoundary(entry: AdminEntry, candidates: number): AdminBoundary {
  const { kind, feature } = entry;
  const geometry = decodeAdminGeometry(entry);
  const common = { ...geometry, kind, candidates, ring: geometry.polygons[0]?.[0] ?? [] };
  if (kind === 'county') {
    const { name, full, state = null, st = null, geoid = null } = feature;
    return {
      ...common,
      name: full ?? name,
      region: state,
      regionCode: st,
      country: 'United States of America',
      id: geoid,
      source: 'us-census',
    };
  }
  const { name, nameEn, type, country, postal = null, iso = null } = feature;
  return {
    ...common,
    name: nameEn ?? name,
    localName: name,
    type,
    region: null,
    regionCode: postal,
    country,
    id: iso,
    source: 'natural-earth',
  };
}
