import { expect, test, vi } from 'vitest';
import type { TerrainHeights } from '../../contract/core.ts';
import { serveFeed } from '../testing/serveFeed.ts';
import { terrainHeights } from './terrainHeights.ts';

/** Each place is as high as its longitude, and the sea has no height. */
function setUp(answer?: () => Response) {
  const asked: string[][] = [];
  const fetchImpl = vi.fn<typeof fetch>(async (input) => {
    const points = new URL(String(input)).searchParams.get('points')!.split(';');
    asked.push(points);
    const results = points.map((point) => ({ elevation: point.startsWith('-') ? null : Number.parseFloat(point) }));
    return answer?.() ?? Response.json({ results });
  });
  const clock = { ms: 0 };
  const call = serveFeed(terrainHeights, { fetchImpl, now: () => clock.ms });
  return { asked, clock, call: (points: string) => call(`/api/terrain/heights?points=${encodeURIComponent(points)}`) };
}

test('answers in order, on the EGM96 geoid, and asks for each place once', async () => {
  const { asked, call } = setUp();
  const { results } = (await (
    await call('86.92500,27.98800;-30.00000,0.00000;8.50000,50.00000')
  ).json()) as TerrainHeights;
  expect(results.map(({ elevation }) => elevation)).toEqual([86.925, 0, 8.5]);
  for (const { ellipsoid, elevation, geoid } of results) expect(ellipsoid).toBeCloseTo(elevation + geoid);
  expect(results[2]!.geoid).toBeCloseTo(47.7, 0);
  await Promise.all([call('8.5,50;9,50'), call('9,50;10,50')]);
  expect(asked.flat()).toEqual(['86.925,27.988', '-30,0', '8.5,50', '9,50', '10,50']);
});

test.each(['', '8,50;', '8', '8,91', '181,0', '8,50;x,1', Array(65).fill('8,50').join(';')])(
  'refuses %j',
  async (points) => {
    expect((await setUp().call(points)).status).toBe(400);
  },
);

test.each([
  ['too few heights', () => Response.json({ results: [{ elevation: 1 }] })],
  ['an error', () => new Response('', { status: 500 })],
])('fails as a whole after %s, waits, and recovers', async (_, bad) => {
  let answer: (() => Response) | undefined = bad;
  const { call, clock } = setUp(() => answer?.() ?? Response.json({ results: [{ elevation: 1 }, { elevation: 2 }] }));
  expect((await call('8,50;9,50')).status).toBe(502);
  answer = undefined;
  expect((await call('8,50;9,50')).status).toBe(502);
  clock.ms += 10_000;
  expect((await call('8,50;9,50')).status).toBe(200);
});
