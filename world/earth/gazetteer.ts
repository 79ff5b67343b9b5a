/** The names of the simulated Earth, as geocoders know them. */

import { readFileSync } from 'node:fs';
import { type AdminPack, decodeDeltaRing } from '../../contract/boundaryPacks.ts';
import { type MapBox, mapElementsIn } from './mapElements.ts';
import { REGIONS, SEAS } from './namedAreas.ts';
import { allPlaces, type Place } from './places.ts';
import { distanceM, type Spot } from './sphere.ts';
import { riverLines } from './water.ts';

export interface Entry extends Spot {
  readonly name: string;
  readonly kind: 'country' | 'state' | 'county' | 'city' | 'street' | 'park' | 'peak' | 'house' | 'river' | AreaKind;
  readonly city?: string;
  readonly country?: string;
  readonly box?: MapBox;
}

type AreaKind = 'range' | 'desert' | 'island' | 'sea' | 'ocean';

const PEAKS: readonly Entry[] = [
  { name: 'Mount Everest', kind: 'peak', country: 'Nepal', lat: 27.9881, lon: 86.925 },
  { name: 'Matterhorn', kind: 'peak', country: 'Switzerland', lat: 45.9763, lon: 7.6586 },
];
const countryNames = new Intl.DisplayNames(['en'], { type: 'region' });

/** Areas and towns anywhere; streets and buildings around the town after the comma, else around `near`. */
export function findByName({ text, near }: { text: string; near?: Spot }): Entry[] {
  const [name = '', within] = text.split(',').map(fold);
  const named = entriesNamed(name);
  const inCountry = named.filter(({ country = '' }) => fold(country) === within);
  const town = within && inCountry.length === 0 ? entriesNamed(within).find(({ kind }) => kind === 'city') : undefined;
  if (named.length > 0 && !town) return (inCountry.length > 0 ? inCountry : named).slice(0, 5);
  const centre = town ?? near;
  const local = centre ? placesAround({ ...centre, radiusM: 1_200 }).filter((entry) => fold(entry.name) === name) : [];
  return [...local, ...named].slice(0, 5);
}

/** Named streets, grounds and buildings, the nearest first. */
export function placesAround({ lat, lon, radiusM }: Spot & { radiusM: number }): Entry[] {
  const town = townAt({ lat, lon });
  return mapElementsIn({ box: boxAround({ lat, lon }, Math.min(radiusM, 1_200)), buildings: radiusM <= 1_200 })
    .filter(({ tags }) => tags.name && !tags.place)
    .map(({ tags, points }): Entry => {
      const box = boxOf(points.map((point) => [point.lon, point.lat]));
      const kind = tags.highway ? 'street' : tags.leisure ? 'park' : 'house';
      return { name: tags.name!, kind, city: town?.name, country: town?.country, box, ...middleOf(box) };
    })
    .sort((a, b) => distanceM(a, { lat, lon }) - distanceM(b, { lat, lon }));
}

/** The largest town that reaches the spot, or nearly. */
export function townAt(spot: Spot): Entry | null {
  const town = allPlaces().find(
    (place) => Math.abs(place.lat - spot.lat) < 1 && distanceM(place, spot) < 5_000 + radiusOf(place),
  );
  return town ? townEntry(town) : null;
}

let areas: Entry[] | undefined;
let townNames: string[] | undefined;

function entriesNamed(name: string): Entry[] {
  areas ??= [
    ...adminEntries('countries', 'country'),
    ...adminEntries('states_provinces', 'state'),
    ...adminEntries('counties', 'county'),
    ...[...REGIONS, ...SEAS].map(
      ({ name, kind, ring }): Entry => ({
        name: name.toLowerCase().replace(/\b\w/g, (letter) => letter.toUpperCase()),
        kind: kind === 'Range/mtn' ? 'range' : (kind.toLowerCase() as AreaKind),
        box: boxOf(ring),
        ...middleOf(boxOf(ring)),
      }),
    ),
    ...PEAKS,
    ...riverEntries(),
  ];
  townNames ??= allPlaces().map((place) => fold(place.name));
  const found = areas.filter((entry) => fold(entry.name) === name);
  const named = allPlaces().filter((_, index) => townNames![index] === name);
  const towns = (least: number, below = Number.POSITIVE_INFINITY) =>
    named.filter(({ population }) => population >= least && population < below).map(townEntry);
  // "Savannah" means the city, but "Volga" the river, not the small towns of that name.
  return [
    ...found.filter(({ kind }) => kind === 'country'),
    ...towns(200_000),
    ...found.filter(({ kind }) => kind !== 'country' && kind !== 'river'),
    ...towns(50_000, 200_000),
    ...found.filter(({ kind }) => kind === 'river'),
    ...towns(0, 50_000),
  ];
}

/** As with the real services, a box across the antimeridian runs from -180 to 180. */
function adminEntries(file: string, kind: Entry['kind']): Entry[] {
  const { meta, features }: AdminPack = JSON.parse(
    readFileSync(new URL(`../../packs/${file}.json`, import.meta.url), 'utf8'),
  );
  return features
    .filter(({ polygons }) => polygons.length > 0)
    .map(({ name, nameEn, full, iso2, country, label, d, polygons }) => {
      const box = boxOf(polygons.flatMap(([outline]) => decodeDeltaRing(outline!, d ?? meta.decimals)));
      const spot = label
        ? { lon: label[0], lat: label[1] }
        : middleOf(boxOf(decodeDeltaRing(polygons[0]![0]!, d ?? meta.decimals)));
      return {
        name: full ?? (kind === 'country' && iso2 === 'US' ? 'United States' : (nameEn ?? name)),
        kind,
        country: country ?? 'United States',
        box,
        ...spot,
      };
    });
}

/** "Donau (Danube)" goes by both names. Stretches of one name that meet are one river. */
function riverEntries(): Entry[] {
  const rivers: { name: string; box: MapBox }[] = [];
  for (const { properties, geometry } of riverLines()) {
    const box = boxOf(geometry.coordinates.flat());
    for (const name of properties.name.split(/ *[()]/).filter(Boolean)) {
      const other = rivers.find((river) => river.name === name && touches(river.box, box));
      if (other) other.box = boxOf([other.box, box].flatMap(cornersOf));
      else rivers.push({ name, box });
    }
  }
  return rivers.map(({ name, box }) => ({ name, kind: 'river', box, ...middleOf(box) }));
}

function townEntry(place: Place): Entry {
  const { name, lat, lon } = place;
  return {
    name,
    kind: 'city',
    country: countryNames.of(place.country),
    lat,
    lon,
    box: boxAround(place, radiusOf(place)),
  };
}

function radiusOf({ population }: Place): number {
  return 14 * Math.sqrt(population);
}

function boxAround({ lat, lon }: Spot, radiusM: number): MapBox {
  const north = radiusM / 111_195;
  const east = north / Math.cos((lat * Math.PI) / 180);
  return { south: lat - north, north: lat + north, west: Math.max(-180, lon - east), east: Math.min(180, lon + east) };
}

function boxOf(corners: readonly (readonly number[])[]): MapBox {
  const extreme = (pick: typeof Math.min, axis: 0 | 1) =>
    corners.reduce((best, corner) => pick(best, corner[axis]!), corners[0]![axis]!);
  return {
    west: extreme(Math.min, 0),
    east: extreme(Math.max, 0),
    south: extreme(Math.min, 1),
    north: extreme(Math.max, 1),
  };
}

const cornersOf = ({ west, south, east, north }: MapBox) => [
  [west, south],
  [east, north],
];

const touches = (a: MapBox, b: MapBox) =>
  a.west <= b.east && b.west <= a.east && a.south <= b.north && b.south <= a.north;

function middleOf({ south, west, north, east }: MapBox): Spot {
  return { lat: (south + north) / 2, lon: (west + east) / 2 };
}

function fold(text: string): string {
  return text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase().trim();
}
