/*
 * Turns the generated world into tagged map elements, for a box or for a single spot.
 * mapElementsIn picks a tile level to suit the box, gathers cities, town features and airports
 * tile by tile, and merges what several tiles report. Nothing is stored between calls: ids are
 * worked out from positions and names from repeatable random numbers, so the same thing looks the
 * same in each answer. Tile paths are turned back into latitude and longitude on the way out.
 */
import { allAirports } from './air/airports.ts';
import { standingBuildings } from './buildingGround.ts';
import { highwaysIn } from './highways.ts';
import { latitudeOfY, longitudeOfX, type TileId, xOfLongitude, yOfLatitude } from './mercator.ts';
import { chance } from './noise.ts';
import { placesNear, townDensityNear } from './places.ts';
import { type Spot, spotAt } from './sphere.ts';
import { type Building, type LandUse, type Parcel, type Street, townPlan } from './town.ts';
import { isLand, type Path } from './water.ts';

/** What a map knows of one thing, tagged as OpenStreetMap does. Outlines end where they begin. */
export interface MapElement {
  readonly type: 'node' | 'way' | 'relation';
  readonly id: number;
  readonly tags: Readonly<Record<string, string>>;
  readonly points: readonly Spot[];
}

export interface MapBox {
  readonly south: number;
  readonly west: number;
  readonly north: number;
  readonly east: number;
}

/** Everything in a box that shows at its size: over ten kilometres only airports and cities. */
export function mapElementsIn({ box, buildings }: { box: MapBox; buildings: boolean }): MapElement[] {
  const [left, right] = [xOfLongitude(box.west), xOfLongitude(box.east)];
  const [top, bottom] = [yOfLatitude(box.north), yOfLatitude(box.south)];
  // Picks the finest level, up to 16, at which the box is no larger than one tile, so that it
  // touches at most two tiles each way. A box 0.01 of the world wide gives 6.64, hence level 6.
  // The 1e-9 keeps the logarithm finite for a box without size.
  const z = Math.max(0, Math.min(16, Math.floor(-Math.log2(Math.max(right - left, bottom - top, 1e-9)))));
  // Neighbouring tiles report the same city, road or quarter; keyed by type and id, it is kept
  // once. The type is needed because a way and a node may share a number.
  const elements = new Map<string, MapElement>();
  const add = (element: MapElement) => elements.set(`${element.type}${element.id}`, element);
  for (let y = Math.floor(top * 2 ** z); y <= bottom * 2 ** z; y++) {
    for (let x = Math.floor(left * 2 ** z); x <= right * 2 ** z; x++) {
      const tile = { z, x, y };
      for (const place of placesNear(tile, 20_000)) add(cityOf(place));
      // Level 12 means a box of at most 1/4096 of the world's width, and buildings wait for
      // 1/16384.
      if (z >= 12) for (const element of thingsIn(tile, buildings && z >= 14)) add(element);
    }
  }
  for (const airport of allAirports()) {
    const { lat, lon } = airport;
    // The slack finds airports whose middle lies outside the box while their outline reaches in:
    // the corners are 1.8 km out, about 0.011 degrees of latitude.
    if (lat > box.south - 0.03 && lat < box.north + 0.03 && lon > box.west - 0.03 && lon < box.east + 0.03) {
      add(aerodromeOf(airport));
    }
  }
  return [...elements.values()];
}

/** The cities that a spot belongs to, the smallest first. */
export function citiesAt({ lat, lon }: Spot): MapElement[] {
  const [x, y] = [xOfLongitude(lon), yOfLatitude(lat)];
  const z = 16;
  // placesNear gives the greatest first, hence the reversal at the end. The factor 0.9 matches the
  // least distance at which cityOf sets a corner of its outline.
  return placesNear({ z, x: Math.floor(x * 2 ** z), y: Math.floor(y * 2 ** z) }, 20_000)
    .filter((place) => Math.hypot(place.x - x, place.y - y) < 0.9 * place.reach)
    .map(cityOf)
    .reverse();
}

type Place = ReturnType<typeof placesNear>[number];

/**
 * Latitude and longitude in steps of 1e-5 degrees, packed into one number. The longitude part is
 * at most 36,000,000, so it never spills into the latitude part. The greatest result is about
 * 6.5e14, which even times 8 remains an exact integer.
 */
const idAt = ({ lat, lon }: Spot) => Math.round((lat + 90) * 1e5) * 36_000_001 + Math.round((lon + 180) * 1e5);

function cityOf({ name, country, population, lat, lon, x, y, reach }: Place): MapElement {
  // Corners stand 10 degrees apart at 0.9 to 1.1 of the reach. Taking i % 36 makes the 37th equal
  // to the first, which closes the ring.
  const points = Array.from({ length: 37 }, (_, i) => {
    const angle = ((i % 36) / 18) * Math.PI;
    const distance = reach * (0.9 + 0.2 * chance(i % 36, population, 751));
    return { lat: latitudeOfY(y + distance * Math.sin(angle)), lon: longitudeOfX(x + distance * Math.cos(angle)) };
  });
  const tags = { type: 'boundary', boundary: 'administrative', admin_level: '8', place: 'city', name, country };
  // An area's number is this one and 3,600,000,000; a real one has no more than eight digits.
  return { type: 'relation', id: idAt({ lat, lon }) % 100_000_007, tags, points };
}

export function aerodromeOf({ lat, lon, name, icao, kind }: ReturnType<typeof allAirports>[number]): MapElement {
  const corners = [45, 135, 225, 315, 45].map((course) => spotAt({ lat, lon }, course, 1800));
  const military: Record<string, string> = kind === 'base' ? { military: 'airfield', landuse: 'military' } : {};
  return {
    type: 'way',
    id: idAt({ lat, lon }),
    tags: { aeroway: 'aerodrome', name, icao, ...military },
    points: corners,
  };
}

// --- In town

function thingsIn(tile: TileId, buildings: boolean): MapElement[] {
  const { z, x, y } = tile;
  // Makes at most one element from a path of x, y pairs in tile widths. Its first point decides
  // for all of it: if that is not on land, the whole path is dropped. The id comes from the mean
  // of the points, times 8 to leave room for the salt, which keeps parcels, streets, highways and
  // buildings apart.
  const way = (tags: Record<string, string>, path: Path, isClosed: boolean, salt: number): MapElement[] => {
    const points: Spot[] = [];
    for (let i = 0; i < path.length; i += 2) {
      points.push({ lat: latitudeOfY((y + path[i + 1]!) / 2 ** z), lon: longitudeOfX((x + path[i]!) / 2 ** z) });
    }
    const [first, last] = [points[0]!, points.at(-1)!];
    if (!isLand(first.lat, first.lon)) return [];
    if (isClosed && (first.lat !== last.lat || first.lon !== last.lon)) points.push(first);
    const mean = (of: (point: Spot) => number) => points.reduce((sum, point) => sum + of(point), 0) / points.length;
    const middle = { lat: mean(({ lat }) => lat), lon: mean(({ lon }) => lon) };
    return [{ type: 'way', id: 8 * idAt(middle) + salt, tags, points }];
  };
  const plan = townPlan(tile, { sideStreets: z >= 13, buildings });
  return [
    ...plan.parcels.flatMap((parcel) => way(tagsOfParcel(parcel), parcel.path, true, 0)),
    ...plan.streets.flatMap((street) => way(tagsOfStreet(street), street.path, false, 1)),
    ...highwaysIn(tile, ['motorway', 'trunk', 'primary']).flatMap(({ kind, path }) =>
      way({ highway: kind }, path, false, 3),
    ),
    ...standingBuildings(tile, plan.buildings).flatMap((building) =>
      way(tagsOfBuilding(building), building.path, true, 4),
    ),
    ...quartersOf(tile).flatMap(describeQuarter),
  ];
}

const WORDS = 'Oak Elm Cedar Maple Willow River Hill Garden Lake Orchard Harbor Summit Mill Spring Abbey Castle'.split(
  ' ',
);
/**
 * The same number gives the same word. As chance stays below 1, the index stays inside the list:
 * 0.5 gives 8, which is Lake.
 */
const word = (number: number) => WORDS[Math.floor(WORDS.length * chance(number % 1e9, 3, 752))]!;

const PARCELS: Partial<Record<LandUse, (name: string) => Record<string, string>>> = {
  centre: (name) => ({ landuse: 'commercial', name: `${name} Exchange` }),
  homes: () => ({ landuse: 'residential' }),
  shops: (name) => ({ landuse: 'retail', shop: 'mall', name: `${name} Mall` }),
  industry: (name) => ({ landuse: 'industrial', name: `${name} Works` }),
  school: (name) => ({ amenity: 'school', name: `${name} School` }),
  park: (name) => ({ leisure: 'park', name: `${name} Park` }),
  pond: (name) => ({ natural: 'water', name: `${name} Pond` }),
  military: (name) => ({ landuse: 'military', military: 'barracks', name: `${name} Barracks` }),
  field: () => ({ landuse: 'farmland' }),
};

/**
 * A use without an entry in PARCELS becomes scrub.
 */
const tagsOfParcel = ({ use, id }: Parcel) => PARCELS[use]?.(word(id)) ?? { natural: 'scrub' };
const tagsOfStreet = ({ kind, name }: Street) => ({ highway: kind === 'minor' ? 'residential' : kind, name });

function tagsOfBuilding({ kind, heightM, shade }: Building): Record<string, string> {
  // Tags must be text. A storey counts 3.3 m, so 60 m gives 18 levels, and even the lowest
  // building has one.
  const common = { height: heightM.toFixed(0), 'building:levels': String(Math.max(1, Math.round(heightM / 3.3))) };
  if (kind === 'house') return { building: 'house', ...common };
  const isKnown = heightM > 60;
  return { building: 'commercial', ...common, ...(isKnown && { name: `${word(Math.floor(shade * 1e6))} Tower` }) };
}

/** The squares of two kilometres that a tile touches. */
function quartersOf({ z, x, y }: TileId): TileId[] {
  // From level 14 on, a tile lies within one quarter: at level 16, x 5 becomes 5 >> 2 = 1. At
  // level 12 a tile holds 4 * 4 quarters, and x 3 covers columns 12 to 15.
  if (z >= QUARTER_LEVEL) return [{ z: QUARTER_LEVEL, x: x >> (z - QUARTER_LEVEL), y: y >> (z - QUARTER_LEVEL) }];
  const across = 2 ** (QUARTER_LEVEL - z);
  return Array.from({ length: across ** 2 }, (_, i) => {
    return { z: QUARTER_LEVEL, x: x * across + (i % across), y: y * across + Math.floor(i / across) };
  });
}
const QUARTER_LEVEL = 14;

/** In a town each has a name and a statue. */
function describeQuarter(quarter: TileId): MapElement[] {
  const spot = (u: number, v: number) => ({
    lat: latitudeOfY((quarter.y + v) / 2 ** quarter.z),
    lon: longitudeOfX((quarter.x + u) / 2 ** quarter.z),
  });
  const density = townDensityNear(quarter)((quarter.x + 0.5) / 2 ** quarter.z, (quarter.y + 0.5) / 2 ** quarter.z);
  const middle = spot(0.5, 0.5);
  // The middle speaks for the whole square: if it is too thinly built or not on land, the quarter
  // has neither name nor statue.
  if (density < 0.14 || !isLand(middle.lat, middle.lon)) return [];
  const name = `${word(idAt(middle))} ${density > 0.8 ? 'Quarter' : 'Heights'}`;
  const outline = [spot(0, 0), spot(1, 0), spot(1, 1), spot(0, 1), spot(0, 0)];
  return [
    { type: 'way', id: idAt(middle), tags: { place: 'neighbourhood', name }, points: outline },
    { type: 'node', id: idAt(middle), tags: { historic: 'memorial', name: `Founders of ${name}` }, points: [middle] },
  ];
}
