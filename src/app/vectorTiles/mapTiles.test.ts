import { describe, expect, test } from 'vitest';
import { createMapTileClient } from './mapTileClient.ts';
import { decodeMilitaryAreas, decodeRoadsAndMilitaryAreas } from './mapTileDecoders.ts';
import {
  anchorAreaInView,
  type MilitaryArea,
  mergeMilitaryAreas,
  type NameRecord,
  osmElementRef,
} from './militaryAreas.ts';
import { encodeTestTile, type TestFeature } from './testing/testTile.ts';
import { tileBounds } from './tileMaths.ts';

const [Z, X, Y] = [12, 2200, 1400];

/** A square on the tile's grid. */
function square(left: number, top: number, size: number): [number, number][] {
  return [
    [left, top],
    [left + size, top],
    [left + size, top + size],
    [left, top + size],
  ];
}

function land(id: number | undefined, ...parts: [number, number][][]): TestFeature {
  return { id, type: 'polygon', properties: { class: 'military' }, parts };
}

function areasOf(features: TestFeature[], x = X): MilitaryArea[] {
  return decodeMilitaryAreas(encodeTestTile({ landuse: features }), Z, x, Y).military;
}

describe('roads', () => {
  const road = (properties: TestFeature['properties'], type: TestFeature['type'] = 'line'): TestFeature => ({
    type,
    properties,
    parts: [
      [
        [1000, 2048],
        [2000, 2048],
      ],
    ],
  });
  const decode = (...transportation: TestFeature[]) =>
    decodeRoadsAndMilitaryAreas(encodeTestTile({ transportation }), Z, X, Y).roads;

  test('come with their type, in driving order', () => {
    const [motorway, lane] = decode(
      road({ class: 'motorway', oneway: -1, ramp: 1, brunnel: 'bridge' }),
      road({ class: 'minor' }),
    );
    const { west, east } = tileBounds(Z, X, Y);
    expect(motorway).toMatchObject({ type: 'motorway', oneway: 1, ramp: true, brunnel: 'bridge', drivable: true });
    expect(motorway?.coordinates[0]?.[0]).toBeCloseTo(west + ((east - west) * 2000) / 4096, 9);
    expect(lane).toMatchObject({ type: 'residential', roadClass: 'minor', oneway: 0, ramp: false, brunnel: null });
    expect(lane?.coordinates).toEqual(motorway?.coordinates.toReversed());
  });

  test.each<NonNullable<TestFeature['properties']>>([
    { class: 'path' },
    { class: 'constructor' },
    { class: 'primary', access: 'private' },
    { class: 'primary', brunnel: 'tunnel' },
    { class: 'minor', service: 'alley' },
    { class: 'minor', indoor: true },
  ])('leave out %o', (properties) => expect(decode(road(properties))).toEqual([]));

  test('end at the tile', () => {
    const long: TestFeature = {
      type: 'line',
      properties: { class: 'trunk' },
      parts: [
        [
          [-64, 100],
          [4160, 100],
        ],
      ],
    };
    const { west, east } = tileBounds(Z, X, Y);
    const [piece] = decode(long, road({ class: 'trunk' }, 'point'));
    expect(piece?.coordinates.map(([lon]) => lon)).toEqual([west, east]);
  });
});

describe('military land', () => {
  test('is cut at the tile, without an outline along the cut', () => {
    const [area, ...others] = areasOf([
      land(12342, square(3000, 1000, 2000), square(3500, 1500, 200).reverse()),
      { type: 'polygon', properties: { class: 'park' }, parts: [square(0, 0, 10)] },
      land(7, square(5000, 5000, 100)),
    ]);
    const bounds = tileBounds(Z, X, Y);
    expect(others).toEqual([]);
    expect(area).toMatchObject({ id: 'ofm:12/2200/1400:12342:0', featureKey: '12342', tileZoom: 12 });
    expect(area?.rings).toHaveLength(2);
    expect(Math.max(...area!.footprint!.map(([lon]) => lon))).toBe(bounds.east);
    expect(area!.longitude).toBeLessThan(bounds.east);
    const onBorder = area!.outlineLines!.flatMap((line) =>
      line.filter(([lon], index) => index > 0 && lon === bounds.east && line[index - 1]![0] === bounds.east),
    );
    expect(onBorder).toEqual([]);
    expect(areasOf([land(undefined, square(0, 0, 9))])[0]?.featureKey).toBe('tile:12/2200/1400:0');
  });

  test('a tile with too many features is refused', () => {
    const many = Array<TestFeature>(40_001).fill({ type: 'point', parts: [[[1, 1]]] });
    expect(() => areasOf(many)).toThrow('Vector tile feature limit exceeded');
  });

  test('becomes one area again across tiles, and with what touches it', () => {
    const whole = mergeMilitaryAreas([
      ...areasOf([land(12342, square(3000, 1000, 2000))]),
      ...areasOf([land(12342, square(-1096, 1000, 2000))], X + 1),
    ]);
    expect(whole).toHaveLength(1);
    expect(whole[0]).toMatchObject({ id: 'osm:military:w1234', aliasIds: [], sources: [{}, {}] });
    expect(whole[0]!.longitude).toBeCloseTo(tileBounds(Z, X, Y).west + (0.087890625 * 4000) / 4096, 4);

    const neighbours = [land(12, square(0, 0, 100)), land(22, square(100, 50, 100)), land(32, square(300, 0, 100))];
    const merged = mergeMilitaryAreas(areasOf(neighbours));
    expect(merged.map(({ id }) => id)).toEqual(['osm:military:w1', 'osm:military:w3']);
    expect(merged[0]?.aliasIds).toEqual(['osm:military:w2']);
  });

  test('keeps its id when the view shows other parts of it', () => {
    const aliases = new Map<string, string>();
    const [a, b] = areasOf([land(12, square(0, 0, 100)), land(22, square(100, 0, 100))]);
    mergeMilitaryAreas([a!, b!], aliases);
    expect(mergeMilitaryAreas([b!], aliases)[0]).toMatchObject({
      id: 'osm:military:w1',
      aliasIds: ['osm:military:w2'],
    });

    // A name that arrives later gives the area its own id; the old one stays as an alias.
    const name = nameRecord({ id: 'osm:military:r9', areaM2: 5 });
    const [named] = mergeMilitaryAreas([{ ...b!, nameRecord: name }], aliases);
    expect(named).toMatchObject({
      id: 'osm:military:r9',
      name: 'Fort',
      aliasIds: ['osm:military:w1', 'osm:military:w2'],
    });
    expect(mergeMilitaryAreas([a!], aliases)[0]).toMatchObject({ id: 'osm:military:r9', name: 'Fort' });
  });

  test('is named after its largest member and marked on its own ground', () => {
    const frame = land(12, square(0, 0, 1000), square(100, 100, 800).reverse());
    const [area] = areasOf([frame]);
    const names = [nameRecord({ osmKey: 'w1', name: 'Range', areaM2: 1 }), nameRecord({ osmKey: 'w2', areaM2: 9 })];
    const [merged] = mergeMilitaryAreas(names.map((record) => ({ ...area!, nameRecord: record })));
    expect(merged).toMatchObject({ name: 'Fort', memberNames: ['Range'], namedArea: true, osmKey: 'w2' });

    // Its middle is the hole, so the marker stands on the frame, half-way up.
    const { west, east } = tileBounds(Z, X, Y);
    const column = ((merged!.longitude - west) / (east - west)) * 4096;
    expect([50, 950].some((middle) => Math.abs(column - middle) < 1)).toBe(true);
  });

  test('marks a named area inside the view', () => {
    const [area] = mergeMilitaryAreas(
      areasOf([land(12, square(0, 0, 4000))]).map((piece) => ({ ...piece, nameRecord: nameRecord({}) })),
    );
    const { west, north } = tileBounds(Z, X, Y);
    const view = { west: west + 0.01, east: west + 0.02, north: north - 0.01, south: north - 0.02 };
    expect(anchorAreaInView(area!, view)).toMatchObject({
      longitude: expect.closeTo(west + 0.015, 9),
      latitude: expect.closeTo(north - 0.015, 9),
    });
    const elsewhere = { west: 0, east: 1, south: 0, north: 1 };
    expect(anchorAreaInView(area!, elsewhere)).toBe(area);
    expect(anchorAreaInView({ ...area!, namedArea: false }, view).longitude).toBe(area!.longitude);
  });

  test('passes areas without a footprint through', () => {
    const [area] = areasOf([land(12, square(0, 0, 100))]);
    const point = { ...area!, id: 'point', footprint: null };
    expect(mergeMilitaryAreas([point, area!]).map(({ id }) => id)).toEqual(['osm:military:w1', 'point']);
  });

  test.each([
    [12343, 'r1234'],
    ['12341', 'n1234'],
    [12340, null],
    [-5, null],
    ['tile:1/2/3:4', null],
  ])('reads the feature id %s', (id, ref) => expect(osmElementRef(id)).toBe(ref));
});

test('one client serves both', async () => {
  const tile = encodeTestTile({ landuse: [land(12, square(0, 0, 100))] });
  const client = createMapTileClient({
    fetchImpl: async (address) =>
      String(address).endsWith('/planet')
        ? Response.json({ tiles: ['https://tiles.openfreemap.org/planet/now/{z}/{x}/{y}.pbf'] })
        : new Response(tile),
  });
  const { tiles } = await client.fetchBounds(tileBounds(Z, X, Y), { zoom: Z, tiles: [{ z: Z, x: X, y: Y }] });
  expect(tiles[0]).toMatchObject({ roads: [], military: [{ featureKey: '12' }] });
});

function nameRecord(fields: Partial<NameRecord>): NameRecord {
  const { west, north } = tileBounds(Z, X, Y);
  const place = { longitude: west - 1, latitude: north };
  return { id: 'osm:military:w77', osmKey: 'w77', name: 'Fort', class: 'base', areaM2: 3, ...place, ...fields };
}
