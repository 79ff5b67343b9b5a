import {
  type AdminFeature,
  type AdminPack,
  type DeltaRing,
  decodeDeltaRing,
  type PlainRingFeature,
  type PlainRingPack,
} from '../../contract/boundaryPacks.ts';
import type { RegionalPlace } from '../../contract/core.ts';
import type { LonLat } from '../../contract/geo.ts';
import { type LonLatRing, pointInLonLatRing, ringAreaKm2 } from '../../contract/rings.ts';
import type { Point } from '../http/query.ts';
import { readPack } from '../packs/packFiles.ts';
import type { Settings } from '../settings.ts';

export interface PlaceNames {
  /** Null where no outline covers the point. */
  find(point: Point): Promise<NamedPlace | null>;
}

interface NamedPlace {
  readonly place: RegionalPlace;
  /** What to search the news for. */
  readonly searchText: string;
}

/** Names places from the boundary packs. A missing pack holds nothing, and is looked for again at the next call. */
export function createPlaceNames(settings: Settings): PlaceNames {
  function outlinesOf<Pack, Feature>(name: string, read: (pack: Pack) => Outline<Feature>[]) {
    let outlines: Promise<Outline<Feature>[]> | undefined;
    return () =>
      (outlines ??= readPack<Pack>(settings, `${name}.json`).then((pack) => {
        if (!pack) outlines = undefined;
        return pack ? read(pack) : [];
      }));
  }
  const countries = outlinesOf('countries', adminOutlines);
  const states = outlinesOf('states_provinces', adminOutlines);
  const counties = outlinesOf('counties', adminOutlines);
  const seas = outlinesOf('marine', plainOutlines);
  const regions = outlinesOf('regions', plainOutlines);
  return {
    async find(point) {
      const outlines = {
        countries: (await countries()).filter(({ feature }) => feature.type !== 'Map unit'),
        states: await states(),
        counties: await counties(),
        seas: await seas(),
        regions: await regions(),
      };
      return nameOf(outlines, point);
    },
  };
}

type Outlines = Record<'countries' | 'states' | 'counties', Outline<AdminFeature>[]> &
  Record<'seas' | 'regions', Outline<PlainRingFeature>[]>;

function nameOf({ countries, states, counties, seas, regions }: Outlines, point: Point): NamedPlace | null {
  const around = smallestAt(countries, point);
  const country = around?.feature;
  let state = smallestAt(states, point);
  if (!country && !state) return nameOfSea(smallestAt(seas, point)?.feature);
  // The Vatican lies in Rome, but belongs to no province of Italy.
  if (around && state && state.areaKm2 > around.areaKm2 * 1.01) state = undefined;

  const countryName = readCountryName(country ?? state!.feature);
  if (!state) {
    const label = countryName ?? country!.name;
    return { place: { label, locality: null, region: null, country: countryName, kind: 'country' }, searchText: label };
  }
  const { feature } = state;
  const region = feature.nameEn ?? feature.name;
  const county = smallestAt(counties, point)?.feature;
  const island = smallestAt(regions, point);
  // Greater ones, such as a mountain range, are no place within the state.
  const isWithin = island !== undefined && island.areaKm2 < state.areaKm2;
  const locality = county?.full ?? (isWithin ? island.feature.name : null);
  const names = new Set([locality, region, countryName].filter((name) => name !== null));
  const kind = county?.lsad ?? (isWithin ? island.feature.featurecla : feature.type) ?? 'region';
  const isAmbiguous = feature.amb !== undefined || feature.ambAbroad !== undefined;
  return {
    place: {
      label: [...names].slice(0, 2).join(', '),
      locality,
      region,
      country: countryName,
      kind: kind.toLowerCase(),
    },
    searchText: isAmbiguous && countryName ? `${region} ${countryName}` : region,
  };
}

function nameOfSea(sea: PlainRingFeature | undefined): NamedPlace | null {
  if (!sea) return null;
  const { name: label, featurecla: kind } = sea;
  return { place: { label, locality: null, region: null, country: null, kind }, searchText: label };
}

const regionNames = new Intl.DisplayNames(['en'], { type: 'region', fallback: 'none' });

/** The everyday name: "United States", not "United States of America". */
function readCountryName({ iso2, country }: AdminFeature): string | null {
  const isCode = iso2 !== undefined && /^[A-Z]{2}$/.test(iso2);
  return (isCode && regionNames.of(iso2)) || country || null;
}

/** Decoded only where its box holds a point that is looked for: the packs have a million corners. */
interface Outline<Feature> {
  readonly feature: Feature;
  readonly box: Box;
  /** Each an outline and its holes. */
  readonly polygons: () => readonly (readonly LonLatRing[])[];
}

type Box = [west: number, south: number, east: number, north: number];

/** The smallest: what lies within something greater says more. */
function smallestAt<Feature>(outlines: readonly Outline<Feature>[], { lat, lon }: Point) {
  let smallest: { feature: Feature; areaKm2: number } | undefined;
  for (const { feature, box, polygons } of outlines) {
    if (lon < box[0] || lat < box[1] || lon > box[2] || lat > box[3]) continue;
    const rings = polygons();
    if (!rings.some((polygon) => polygon.filter((ring) => pointInLonLatRing(lon, lat, ring)).length === 1)) continue;
    const areaKm2 = rings.reduce((sum, [outline]) => sum + ringAreaKm2(outline!), 0);
    if (!smallest || areaKm2 < smallest.areaKm2) smallest = { feature, areaKm2 };
  }
  return smallest;
}

function adminOutlines(pack: AdminPack): Outline<AdminFeature>[] {
  return (pack.features ?? []).map((feature) => {
    const decimals = feature.d ?? pack.meta.decimals;
    return {
      feature,
      box: deltaBox(
        feature.polygons.map(([outline]) => outline!),
        decimals,
      ),
      polygons: () => feature.polygons.map((rings) => rings.map((ring) => decodeDeltaRing(ring, decimals))),
    };
  });
}

function plainOutlines(pack: PlainRingPack): Outline<PlainRingFeature>[] {
  return (pack.features ?? []).map((feature) => ({
    feature,
    box: boxOf(feature.polygons.flat()),
    polygons: () => feature.polygons.map((ring) => [ring]),
  }));
}

function boxOf(corners: Iterable<LonLat>): Box {
  const box: Box = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [lon, lat] of corners) {
    if (lon < box[0]) box[0] = lon;
    if (lat < box[1]) box[1] = lat;
    if (lon > box[2]) box[2] = lon;
    if (lat > box[3]) box[3] = lat;
  }
  return box;
}

function deltaBox(rings: readonly DeltaRing[], decimals: number): Box {
  const boxes = rings.map((ring) => boxOf(decodeDeltaRing(ring, decimals)));
  return boxOf(
    boxes.flatMap(([west, south, east, north]): LonLat[] => [
      [west, south],
      [east, north],
    ]),
  );
}
