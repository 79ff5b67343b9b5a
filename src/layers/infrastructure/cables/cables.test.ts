import { Cartesian3 } from '@cesium/engine';
import { expect, test } from 'vitest';
import { Horizon } from '../../../overlay/world/horizon.ts';
import { stemsOf, sweepStems } from './cableStems.ts';
import { createCablesSource } from './cablesSource.ts';

const cable = (name: string, coordinates: unknown) => ({
  properties: { id: 'same', name },
  geometry: { type: 'MultiLineString', coordinates },
});

test('each cable has one stem of its own, also with a repeated id and across the date line', async () => {
  const features = [
    cable('Pacific  Light', [
      [
        [170, 10],
        [180, 10],
      ],
      [
        [-180, 10],
        [-170, 10],
      ],
    ]),
    cable('Broken', 'nowhere'),
    cable('Atlantic', [
      [
        [-40, 40],
        [-20, 40],
      ],
    ]),
  ];
  const fetchImpl = async (url: unknown) =>
    Response.json({ sample: true, features: String(url).includes('cable') ? features : [] });
  const packs = await createCablesSource({ fetchImpl }).fetch();
  const stems = stemsOf(packs);
  expect(packs.label).toMatch(/^Sample/);
  expect([new Set(stems.map(({ id }) => id)).size, stems.map(({ label }) => label)]).toEqual([
    2,
    ['Pacific Light', 'Atlantic'],
  ]);

  const eye = Cartesian3.fromDegrees(180, 10, 1_000_000);
  const horizon = new Horizon();
  horizon.setCamera(eye);
  const [seen, ...others] = sweepStems(stems, eye, horizon, (2 * Math.tan(Math.PI / 6)) / 1_080);
  expect([seen!.label, others]).toEqual(['Pacific Light', []]);
  expect(Cartesian3.distance(seen!.base, seen!.tip)).toBeCloseTo(70_600, -2);
});
