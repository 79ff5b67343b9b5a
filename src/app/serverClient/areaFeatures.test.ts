import { expect, test } from 'vitest';
import type { LatLon } from '../../../contract/geo.ts';
import { toAreaFeatures } from './areaFeatures.ts';

/** Points given in metres from a place on the equator. */
function line(...points: [eastM: number, northM: number][]): LatLon[] {
  return points.map(([east, north]) => ({ lat: north / 111_320, lon: east / 111_320 }));
}

function relation(...members: { role?: string; geometry: LatLon[] }[]) {
  return { type: 'relation', id: 7, members: members.map((member) => ({ type: 'way', ref: 1, ...member })) };
}

function outline(element: Parameters<typeof toAreaFeatures>[0][number]): [number, number][] {
  return toAreaFeatures([element])[0]!.coordinates.map(({ lat, lon }) => [
    Math.round(lon * 111_320),
    Math.round(lat * 111_320),
  ]);
}

test('joins outer members into the largest ring, whichever way they run', () => {
  const ring = relation(
    { role: 'outer', geometry: line([0, 0], [100, 0], [100, 100]) },
    { role: 'inner', geometry: line([10, 10], [20, 10], [20, 20], [10, 10]) },
    { role: '', geometry: line([500, 500], [510, 500], [510, 510], [500, 500]) },
    { role: 'outer', geometry: line([0, 0], [0, 100], [100, 100]) },
  );
  expect(outline(ring)).toEqual([
    [0, 0],
    [100, 0],
    [100, 100],
    [0, 100],
    [0, 0],
  ]);
});

test('accepts a ring with a small gap, not one with a large one', () => {
  const open = (gapM: number) =>
    relation({ role: 'outer', geometry: line([0, gapM], [0, 600], [800, 600], [800, 0], [0, 0]) });
  expect(outline(open(140))).toHaveLength(5);
  expect(outline(open(160))).toEqual([]); // of a diagonal of 1000 m
  expect(outline(relation())).toEqual([]);
});

test('leaves out points that the answer cut away, and frames relations by all their points', () => {
  const [a, b, c] = line([0, 0], [10, 0], [10, 10]);
  expect(outline({ type: 'way', id: 1, geometry: [a!, null, b!, c!] })).toHaveLength(3);

  const members = relation({ role: 'outline', geometry: [a!, b!] }, { role: 'part', geometry: [c!] });
  expect(toAreaFeatures([members], { focus: true })[0]?.coordinates).toEqual([a, b, c]);
});

test('describes what the tags say', () => {
  const tags = { name: 'Wien', 'name:en': 'Vienna', admin_level: '4', building: 'no' };
  expect(
    toAreaFeatures([
      { type: 'area', id: 3, tags },
      { type: 'node', id: 4, lat: 1, lon: 2 },
    ]),
  ).toMatchObject([
    {
      category: 'administrative',
      names: { primary: 'Wien', english: 'Vienna' },
      level: 4,
      building: true,
      point: null,
    },
    { category: 'feature', level: 99, building: false, point: { lat: 1, lon: 2 }, provenance: { type: 'node', id: 4 } },
  ]);
});

test.each([
  [{ height: '12 ft' }, 3.6576],
  [{ height: '12,5 m', 'building:levels': '9' }, 12.5],
  [{ 'building:height': '8' }, 8],
  [{ 'building:levels': '4', 'roof:height': '2' }, 15.2],
  [{ height: '0', 'building:levels': '2' }, 6.6],
  [{ height: 'tall', 'building:levels': '-1' }, null],
])('reads the height of %o', (tags, heightM) => {
  const height = toAreaFeatures([{ type: 'way', id: 1, tags }])[0]?.heightM ?? null;
  expect(height === null ? null : Math.round(height * 1e4) / 1e4).toBe(heightM);
});

test('takes the middle of the bounds where the answer has no centre', () => {
  const [feature] = toAreaFeatures([{ type: 'way', id: 1, bounds: { minlat: 1, minlon: 4, maxlat: 3, maxlon: 6 } }]);
  expect(feature).toMatchObject({ center: { lat: 2, lon: 5 }, point: { lat: 2, lon: 5 } });
});
