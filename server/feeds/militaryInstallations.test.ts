import { expect, test, vi } from 'vitest';
import { namesPackText, siteLines } from '../packs/infrastructurePacksWork.ts';
import { serveFeed } from '../testing/serveFeed.ts';
import { militaryInstallations } from './militaryInstallations.ts';

const path = (south: number, north: number) =>
  `/api/military-installations?south=${south}&west=8.01&north=${north}&east=8.05`;

test('views round one place share an answer, whose long outlines are thinned and stay closed', async () => {
  const geometry = Array.from({ length: 1_000 }, (_, index) => ({ lat: index, lon: 0 }));
  const fetchImpl = vi.fn(async () => Response.json({ elements: [{ type: 'way', id: 1, geometry }] }));
  const call = serveFeed(militaryInstallations, { fetchImpl });
  await call(path(50.01, 50.05));
  const { elements, saturated } = await (await call(path(50.02, 50.06))).json();
  expect([fetchImpl.mock.calls.length, saturated, elements[0].geometry.at(-1).lat]).toEqual([1, false, 999]);
  expect(elements[0].geometry.length).toBeLessThanOrEqual(400);
  expect((await call(path(30, 50))).status).toBe(400);
});

test("a relation's pieces are joined into its outer rings", async () => {
  const point = (lat: number, lon: number) => ({ lat, lon });
  const piece = (role: string, ...geometry: object[]) => ({ type: 'way', role, geometry });
  const members = [
    piece('outer', point(0, 0), point(0, 2), point(2, 2)),
    piece('inner', point(1, 1), point(1, 1.5), point(1.5, 1.5), point(1, 1)),
    piece('outer', point(5, 5), point(5, 6), point(6, 6), point(5, 5)),
    piece('outer', point(0, 0), point(2, 0), point(2, 2)),
    { type: 'node', role: 'entrance' },
  ];
  const fetchImpl = async () => Response.json({ elements: [{ type: 'relation', id: 1, members }] });
  const { elements } = await (await serveFeed(militaryInstallations, { fetchImpl })(path(50, 51))).json();
  expect(elements[0].rings).toEqual([
    [point(0, 0), point(0, 2), point(2, 2), point(2, 0), point(0, 0)],
    [point(5, 5), point(5, 6), point(6, 6), point(5, 5)],
  ]);
});

test.each([
  ['rate_limited', () => new Response('<html>', { status: 429 })],
  ['timeout', () => new Response('<html>', { status: 504 })],
  ['query_failed', () => Response.json({ elements: [], remark: 'runtime error: out of memory' })],
])('tells %s', async (reason, answer) => {
  const response = await serveFeed(militaryInstallations, { fetchImpl: async () => answer() })(path(50, 51));
  expect(await response.json()).toMatchObject({ reason, retryable: true });
});

test('a pack is made of whole answers only', () => {
  const bounds = { minlat: 1, minlon: 2, maxlat: 1.1, maxlon: 2.1 };
  const elements = [
    { type: 'way', id: 7, bounds, tags: { name: 'Camp', military: 'range', phone: '1' } },
    { type: 'way', id: 8, tags: {} },
  ];
  const answer = (remark?: string) => Buffer.from(JSON.stringify({ elements, remark }));
  expect(JSON.parse(namesPackText(answer())).records).toEqual([
    ['w7', 'Camp', 2.05, 1.05, 2, 1, 2.1, 1.1, 3, expect.any(Number)],
  ]);
  expect(JSON.parse(siteLines(answer())).properties).toEqual({ osm_id: 7, tags: { name: 'Camp' } });
  expect(() => siteLines(answer('runtime error: Query timed out'))).toThrow('gave up');
});
