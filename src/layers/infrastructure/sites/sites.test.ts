import { expect, test, vi } from 'vitest';
import { createActiveSites, pickCardsByGrid } from './activeSites.ts';
import { createInfrastructureSource } from './infrastructureSource.ts';
import { infrastructureCardText, normalizeInfrastructureRecord } from './siteFeatures.ts';

test.each([
  ['local-datacenters', { tags: { operator: 'Acme' } }, 'Acme', []],
  ['local-datacenters', { osm_id: 7, tags: { name: ' ', it_load: '9 MW' } }, 'Datacenter 7', ['9 MW']],
  ['local-dams', { name: 'Nile', river: 'NILE' }, 'Nile', []],
  ['local-dams', { name: 'x'.repeat(40), tags: { river: 'Aare' } }, `${'x'.repeat(31)}...`, ['Aare']],
] as const)('the card of a site of %s', (layerId, properties, title, details) => {
  const record = normalizeInfrastructureRecord(layerId, 1, { lat: 0, lon: 0 }, properties);
  expect(infrastructureCardText(layerId, record, properties)).toEqual({ title, details });
});

test('a pack that is not there yet is asked for again, and then only once', async () => {
  const lines = '{"id":1,"geometry":{"type":"LineString","coordinates":[[0,0],[2,4]]}}\n \n{"id":2,"geometry":null}';
  const fetchImpl = vi.fn(async () => new Response(lines)).mockResolvedValueOnce(new Response('', { status: 404 }));
  const source = createInfrastructureSource({ fetchImpl });
  await expect(source.getRecords('local-dams')).rejects.toThrow('not fetched it yet');
  await source.getRecords('local-dams');
  expect(await source.getRecords('local-dams')).toMatchObject([{ id: '1', lat: 2, lon: 1 }]);
  expect(fetchImpl).toHaveBeenCalledTimes(2);
});

test('an active site keeps its place against a slightly better one, and stays a moment out of sight', () => {
  const [a, b] = [
    { id: 'a', priority: 100 },
    { id: 'b', priority: 300 },
  ];
  const choose = createActiveSites<typeof a>();
  const round = (sites: (typeof a)[], limit: number) => [
    ...choose(
      sites.map((site) => ({ site, distanceM: 0 })),
      limit,
      0,
    ),
  ];
  expect([round([a], 1), round([a, b], 1)]).toEqual([[a], [a]]);
  expect([round([b], 2), round([b], 2), round([b], 2)]).toEqual([[b, a], [b, a], [b]]);
});

test('each cell of the screen has two cards at most, and its best comes before any second', () => {
  const sites = [10, 20, 30, 150, 900].map((x, index) => ({ id: `at ${x}`, priority: -index, x, y: 0 }));
  const carded = pickCardsByGrid(sites, { width: 300, height: 300, cellPx: 100, project: (site) => site });
  expect(carded.map(({ x }) => x)).toEqual([10, 150, 20]);
});
