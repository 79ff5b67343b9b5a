import type { LonLat } from '../../../contract/geo.ts';
import {
  boundsOf,
  boundsTouch,
  innerPoints,
  isInPolygon,
  type Polygon,
  polygonsCentroid,
  polygonsTouch,
} from './polygons.ts';
import type { Bounds } from './tileMaths.ts';

const MAX_REMEMBERED = 4096;
const MAX_NAMES_PER_AREA = 2048;

/** A piece of military land as one tile holds it. */
export interface MilitaryArea {
  readonly id: string;
  readonly kind: 'installation';
  readonly class: string;
  readonly name: string;
  readonly latitude: number;
  readonly longitude: number;
  /** The outer ring, closed. */
  readonly footprint?: readonly LonLat[] | null;
  readonly rings?: Polygon;
  /** The same for every piece of one mapped feature. */
  readonly featureKey: string;
  /** One unit of the tile's own grid, in degrees. */
  readonly tileEpsilon: number;
  readonly tileBounds: Bounds;
  readonly tileZoom: number;
  /** The rings without what runs along the tile's border. */
  readonly outlineLines?: readonly (readonly LonLat[])[];
  readonly validation: 'unreviewed';
  readonly sources: readonly AreaSource[];
  /** What a pack of names knows of the feature. */
  readonly nameRecord?: NameRecord;
  readonly osmKey?: string;
  readonly areaM2?: number;
  readonly namedArea?: boolean;
}

interface AreaSource {
  readonly name: string;
  readonly id: string;
}

export interface NameRecord {
  readonly id: string;
  readonly osmKey: string;
  readonly name: string;
  readonly class: string;
  readonly areaM2: number;
  readonly longitude: number;
  readonly latitude: number;
}

/** A whole area again. Those without a footprint pass through as they were. */
export interface MergedMilitaryArea extends MilitaryArea {
  /** Other ids under which the area may be remembered. */
  readonly aliasIds?: readonly string[];
  readonly footprints?: readonly Polygon[];
  /** Largest first. */
  readonly namedMembers?: readonly NameRecord[];
  readonly memberNames?: readonly string[];
}

/** The ids of earlier merges by zoom and feature key. Keep one map, and areas keep their ids as the view moves. */
export type AreaAliases = Map<string, string>;

/** The names that went into an area, by zoom and merged id. */
const knownNames = new WeakMap<AreaAliases, Map<string, readonly NameRecord[]>>();

interface Piece {
  readonly area: MilitaryArea;
  readonly polygon: Polygon;
  readonly bounds: Bounds;
}

/** Puts together what the tile grid cut apart, and neighbours that touch. */
export function mergeMilitaryAreas(
  areas: readonly MilitaryArea[],
  aliases: AreaAliases = new Map(),
): MergedMilitaryArea[] {
  const names = knownNames.get(aliases) ?? new Map<string, readonly NameRecord[]>();
  knownNames.set(aliases, names);
  const pieces = areas.flatMap((area): Piece[] => {
    const { footprint } = area;
    return footprint && footprint.length >= 4
      ? [{ area, polygon: area.rings ?? [footprint], bounds: boundsOf(footprint) }]
      : [];
  });

  const taken = new Set<string>();
  const merged = groupPieces(pieces, aliases).map((group) => mergeGroup(group, aliases, names, taken));
  keepNewest(aliases);
  keepNewest(names);
  return [...merged, ...areas.filter(({ footprint }) => !footprint?.length)];
}

function groupPieces(pieces: readonly Piece[], aliases: AreaAliases): Piece[][] {
  const parents = pieces.map((_, index) => index);
  const rootOf = (index: number): number => {
    let root = index;
    while (parents[root] !== root) root = parents[root]!;
    parents[index] = root;
    return root;
  };
  /** The earliest piece stands for its group. */
  const join = (a: number, b: number) => {
    const [first, second] = [rootOf(a), rootOf(b)];
    parents[Math.max(first, second)] = Math.min(first, second);
  };

  const firstWith = new Map<string, number>();
  const joinByMark = (mark: string, index: number) => {
    const first = firstWith.get(mark);
    if (first === undefined) firstWith.set(mark, index);
    else join(first, index);
  };
  for (const [index, { area }] of pieces.entries()) {
    joinByMark(`key ${area.featureKey}`, index);
    const alias = aliases.get(`${area.tileZoom}:${area.featureKey}`);
    if (alias) joinByMark(`merged ${area.tileZoom}:${alias}`, index);
  }
  for (const [index, piece] of pieces.entries()) {
    for (let other = 0; other < index; other++) {
      const { bounds, polygon } = pieces[other]!;
      if (!boundsTouch(piece.bounds, bounds) || rootOf(index) === rootOf(other)) continue;
      if (polygonsTouch(piece.polygon, polygon)) join(index, other);
    }
  }

  const groups = new Map<number, Piece[]>();
  for (const [index, piece] of pieces.entries()) {
    const root = rootOf(index);
    const group = groups.get(root);
    if (group) group.push(piece);
    else groups.set(root, [piece]);
  }
  return [...groups.values()];
}

function mergeGroup(
  group: readonly Piece[],
  aliases: AreaAliases,
  knownNames: Map<string, readonly NameRecord[]>,
  taken: Set<string>,
): MergedMilitaryArea {
  const members = group.map(({ area }) => area);
  const first = members[0]!;
  const zoom = first.tileZoom;
  const keys = unique(members.map(({ featureKey }) => featureKey)).sort();
  const earlierIds = unique(keys.map((key) => aliases.get(`${zoom}:${key}`)).filter((id) => id !== undefined)).sort();
  const names = largestFirst([
    ...earlierIds.flatMap((id) => knownNames.get(`${zoom}:${id}`) ?? []),
    ...members.flatMap(({ nameRecord }) => nameRecord ?? []),
  ]);
  const [main] = names;

  let id = main?.id ?? earlierIds[0] ?? idOfFeature(keys[0]!);
  if (taken.has(id)) id = `ofm:installation:${keys[0]}`;
  taken.add(id);

  const outdated = new Set(earlierIds.filter((earlier) => earlier !== id));
  if (outdated.size > 0) {
    for (const [key, alias] of aliases) {
      if (outdated.has(alias) && key.startsWith(`${zoom}:`)) aliases.set(key, id);
    }
  }
  for (const key of keys) renew(aliases, `${zoom}:${key}`, id);
  for (const earlier of outdated) knownNames.delete(`${zoom}:${earlier}`);
  if (names.length > 0) renew(knownNames, `${zoom}:${id}`, names);

  const [longitude, latitude] = findAnchor(group, main);
  return {
    ...first,
    id,
    aliasIds: unique([...earlierIds, ...keys.map(idOfFeature)]).filter((alias) => alias !== id),
    ...(main && {
      name: main.name,
      class: main.class,
      namedArea: true,
      osmKey: main.osmKey,
      areaM2: main.areaM2,
      namedMembers: names,
      memberNames: unique(names.map(({ name }) => name)).filter((name) => name !== main.name),
    }),
    longitude,
    latitude,
    footprints: group.map(({ polygon }) => polygon),
    outlineLines: members.flatMap(({ outlineLines, footprint }) => outlineLines ?? [footprint!]),
    sources: [...new Map(members.flatMap(({ sources }) => sources).map((source) => [source.id, source])).values()],
  };
}

/** Where the area's marker stands: at its name, else in its middle, but always on its own ground. */
function findAnchor(group: readonly Piece[], main: NameRecord | undefined): LonLat {
  const polygons = group.map(({ polygon }) => polygon);
  const isInside = (point: LonLat) => polygons.some((polygon) => isInPolygon(point, polygon));
  if (main && isInside([main.longitude, main.latitude])) return [main.longitude, main.latitude];

  const corner = group[0]!.area.footprint![0]!;
  const middle = polygonsCentroid(polygons) ?? corner;
  if (isInside(middle)) return middle;
  const distance = (point: LonLat) => Math.hypot(point[0] - middle[0], point[1] - middle[1]);
  const [nearest = corner] = polygons.flatMap(innerPoints).sort((a, b) => distance(a) - distance(b));
  return nearest;
}

/** A named area of which only a part is in view gets its marker there. */
export function anchorAreaInView<Area extends MergedMilitaryArea>(area: Area, view: Bounds): Area {
  const { longitude, latitude, footprints, namedArea } = area;
  const isInView = longitude >= view.west && longitude <= view.east && latitude >= view.south && latitude <= view.north;
  if (!namedArea || !footprints || isInView) return area;
  for (const across of [0.5, 0.25, 0.75]) {
    for (const up of [0.5, 0.25, 0.75]) {
      const lon = view.west + across * (view.east - view.west);
      const lat = view.south + up * (view.north - view.south);
      if (footprints.some((polygon) => isInPolygon([lon, lat], polygon))) {
        return { ...area, longitude: lon, latitude: lat };
      }
    }
  }
  return area;
}

/** Tiles number their features by OpenStreetMap id and kind in one: 12342 is way 1234. */
export function osmElementRef(featureId: number | string): string | null {
  const id = Number(featureId);
  const kind = ['n', 'w', 'r'][(id % 10) - 1];
  return kind && Number.isSafeInteger(id) && id > 0 ? `${kind}${Math.floor(id / 10)}` : null;
}

function idOfFeature(key: string): string {
  const ref = osmElementRef(key);
  return ref ? `osm:military:${ref}` : `ofm:installation:${key}`;
}

function largestFirst(names: readonly NameRecord[]): NameRecord[] {
  return [...new Map(names.map((name) => [name.osmKey, name])).values()]
    .sort((a, b) => b.areaM2 - a.areaM2 || (a.osmKey < b.osmKey ? -1 : 1))
    .slice(0, MAX_NAMES_PER_AREA);
}

function unique<Item>(items: readonly Item[]): Item[] {
  return [...new Set(items)];
}

function renew<Value>(map: Map<string, Value>, key: string, value: Value): void {
  map.delete(key);
  map.set(key, value);
}

function keepNewest(map: Map<string, unknown>): void {
  for (const key of map.keys()) {
    if (map.size <= MAX_REMEMBERED) return;
    map.delete(key);
  }
}
