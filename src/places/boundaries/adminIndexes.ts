/** The name indexes of countries, states and counties, and which of their entries answer a query. */

import type { AdminPack } from '../../../contract/boundaryPacks.ts';
import type { PackedFeature } from './adminGeometry.ts';
import { adminKey, type BoundaryQuery } from './boundaryQuery.ts';

export type AdminKind = 'country' | 'state' | 'county';

export interface AdminEntry extends PackedFeature {
  readonly kind: AdminKind;
  /** Every key that it is indexed under. */
  readonly keys: Set<string>;
}

export interface Candidate {
  readonly entry: AdminEntry;
  /** 0 for its own name; higher for other names. */
  readonly tier: number;
}

export interface AdminIndex {
  readonly entries: readonly AdminEntry[];
  readonly byKey: ReadonlyMap<string, readonly Candidate[]>;
}

const USA = 'united states of america';
const UK = 'united kingdom';
export const COUNTRY_ALIASES: ReadonlyMap<string, string> = new Map([
  ...['usa', 'us', 'u s', 'u s a', 'united states', 'america'].map((alias) => [alias, USA] as const),
  ...['uk', 'u k', 'great britain', 'britain'].map((alias) => [alias, UK] as const),
  ['russian federation', 'russia'],
  ['korea', 'south korea'],
  ['czechia', 'czech republic'],
  ['tanzania', 'united republic of tanzania'],
  ['drc', 'democratic republic of the congo'],
]);
const QUALIFIER_ALIASES: ReadonlyMap<string, string> = new Map([
  ...COUNTRY_ALIASES,
  ...['england', 'scotland', 'wales', 'northern ireland'].map((alias) => [alias, UK] as const),
]);
/** Many countries have a province of such a name. */
const REGION_WORDS = new Set(
  (
    'north,south,east,west,northern,southern,eastern,western,north east,north west,south east,south west,northeast,' +
    'northwest,southeast,southwest,far north,far west,central,centre,center,capital,coast,island,islands,lakes,' +
    'highland,highlands,interior,upper,lower,valley,plateau,plateaux,littoral,oriental,occidental'
  ).split(','),
);
/** A bare name finds only states that a map labels by this zoom level. */
const MAX_BARE_RANK = 7;

export function buildAdminIndex(kind: AdminKind, pack: Partial<AdminPack>): AdminIndex {
  const decimals = pack.meta?.decimals ?? (kind === 'county' ? 4 : 3);
  // A few units are too small to have kept an outline.
  const entries = (pack.features ?? [])
    .filter(({ polygons }) => polygons.length > 0)
    .map((feature): AdminEntry => ({ kind, feature, decimals, keys: new Set() }));
  const byKey = new Map<string, Candidate[]>();
  for (const entry of entries) {
    for (const [key, tier] of keysOf(entry)) {
      if (!key || entry.keys.has(key)) continue;
      entry.keys.add(key);
      byKey.set(key, [...(byKey.get(key) ?? []), { entry, tier }]);
    }
  }
  return { entries, byKey };
}

function keysOf({ kind, feature }: AdminEntry): (readonly [key: string, tier: number])[] {
  const { name, nameEn = '', full = '', alt = [], postal, iso2 } = feature;
  if (kind === 'county')
    return [
      [adminKey(full), 0],
      [`name:${adminKey(name)}`, 1],
    ];
  if (kind === 'country') return [name, ...alt].map((each) => [adminKey(each), 0]);
  const postalKey = postal && (iso2 === 'US' || iso2 === 'CA') ? `postal:${postal.toLowerCase()}` : '';
  return [
    [adminKey(name), 0],
    [adminKey(nameEn), 1],
    ...alt.map((each) => [adminKey(each), 2] as const),
    [postalKey, 2],
  ];
}

export function findCountries({ byKey }: AdminIndex, { name, qualifiers }: BoundaryQuery): Candidate[] {
  const named = byKey.get(COUNTRY_ALIASES.get(name) ?? name) ?? [];
  return named.filter(({ entry }) => qualifiers.every((qualifier) => matchesQualifier(entry, qualifier)));
}

export function findCounties(
  { byKey, entries }: AdminIndex,
  { name, full, countyWord, qualifiers }: BoundaryQuery,
): Candidate[] {
  const named = countyWord
    ? (byKey.get(full ?? `${name} ${countyWord}`) ?? byKey.get(`name:${name}`))
    : byKey.get(name);
  if (!named) return [];
  const states = qualifiers.filter((qualifier) => QUALIFIER_ALIASES.get(qualifier) !== USA && qualifier !== USA);
  const liesIn = ({ feature }: AdminEntry, state: string) =>
    feature.st?.toLowerCase() === state || adminKey(feature.state ?? '') === state;
  if (!states.every((state) => entries.some((entry) => liesIn(entry, state)))) return [];
  return named.filter(({ entry }) => states.length === 0 || states.some((state) => liesIn(entry, state)));
}

export function findStates({ byKey }: AdminIndex, query: BoundaryQuery, { allowAmbiguous = false } = {}): Candidate[] {
  const { name, full, postal, qualifiers } = query;
  const found = new Map<AdminEntry, Candidate & { key: string }>();
  for (const key of [full, name, postal && `postal:${postal}`]) {
    if (!key) continue;
    for (const { entry, tier } of byKey.get(key) ?? []) {
      if (!found.has(entry)) found.set(entry, { entry, key, tier: key === full ? 0 : tier });
    }
  }
  return [...found.values()].filter(
    ({ entry, key }) =>
      qualifiers.every((qualifier) => matchesQualifier(entry, qualifier)) &&
      (allowAmbiguous || isMeant(entry, key, query)),
  );
}

/** Whether the query names this state, rather than a city or a country of the same name. */
function isMeant(
  entry: AdminEntry,
  key: string,
  { kind, name, full, form, qualifiers, abbreviation }: BoundaryQuery,
): boolean {
  const { amb, ambAbroad } = entry.feature;
  const isAmbiguous = amb?.includes(key) ?? false;
  if (kind !== 'any') return form !== 'suffix' || key === full || isAmbiguous;
  if (name === 'la' || name === 'ny' || (name.replaceAll(' ', '').length <= 3 && !abbreviation)) return false;
  if (qualifiers.length > 0) return !isAmbiguous || qualifiers.some((qualifier) => isNamed(entry, qualifier));
  return !REGION_WORDS.has(name) && !isAmbiguous && !ambAbroad?.includes(key) && isProminent(entry);
}

export function isProminent({ feature: { rank = Number.POSITIVE_INFINITY, cityState = false } }: AdminEntry): boolean {
  return rank <= MAX_BARE_RANK || cityState;
}

function matchesQualifier(entry: AdminEntry, qualifier: string): boolean {
  const { country = '', iso2 } = entry.feature;
  const meant = QUALIFIER_ALIASES.get(qualifier) ?? qualifier;
  return meant === adminKey(country) || meant === iso2?.toLowerCase() || isNamed(entry, qualifier);
}

function isNamed({ keys }: AdminEntry, text: string): boolean {
  return keys.has(text) || keys.has(`postal:${text}`);
}
