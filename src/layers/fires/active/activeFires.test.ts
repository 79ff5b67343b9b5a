import { Rectangle } from '@cesium/engine';
import { expect, test } from 'vitest';
import { fireKey, parseFireDetections } from './fireDetections.ts';
import { FireIndex } from './fireIndex.ts';
import { FIRMS_LEVELS, paddedDegreeBounds, selectLodIndex } from './fireLevels.ts';
import { createFirmsSource } from './firmsSource.ts';

test('a row without a place is left out, and other bad fields fall back', () => {
  const fires = parseFireDetections([
    { lat: '12.5', lon: 3, confidence: 'h', acqDate: '2026-06-21', acqTime: 930, satellite: 'Suomi NPP' },
    { lat: null, lon: 3 },
    null,
    { lat: 1, lon: 2, confidence: 150, frp: 'x', acqDate: '2026-6-21', instrument: 'modis c6' },
  ]);
  expect(fires.map((fire) => [fire.index, fire.confidence, fire.frp, fireKey(fire)])).toEqual([
    [0, 0.9, 0, `firms:12.5000:3.0000:${Date.UTC(2026, 5, 21, 9, 30)}:SNPP`],
    [1, 1, 0, 'firms:1.0000:2.0000:0:MODIS'],
  ]);
});

test.each([
  [-1, 3000, 'regional'],
  [1, 9500, 'regional'],
  [1, 9900, 'global'],
  [0, 8500, 'global'],
  [0, 8100, 'regional'],
  [3, 3100, 'local'],
  [0, -1, 'close'],
])('from level %i, %i km is %s', (current, heightKm, id) => {
  expect(FIRMS_LEVELS[selectLodIndex(heightKm * 1000, current)]!.id).toBe(id);
});

test('finds the strongest fires and hottest cells in a view across the date line', () => {
  const rows = [
    [179, 5],
    [-179, 50],
    [0, 900],
    [178.5, 7],
    [180, 1],
  ].map(([lon, frp]) => ({ lat: 1, lon, frp }));
  const fires = new FireIndex(parseFireDetections(rows));
  const bounds = paddedDegreeBounds(Rectangle.fromDegrees(170, -5, -170, 5));
  expect(fires.strongest(bounds, 3).map(({ frp }) => frp)).toEqual([50, 7, 5]);
  expect(fires.hottestCells(2, bounds, 9).map(({ lonCell, count }) => [lonCell, count])).toEqual([
    [-180, 1],
    [178, 3],
  ]);
});

test('tells a missing key from a refused one and from other failures, and a request that hangs fails', async () => {
  const ask = (answer: Response | Promise<never>) =>
    createFirmsSource({ fetchImpl: async () => answer, timeoutMs: 50 }).getSnapshot();
  expect(await ask(Response.json({ error: 'no_key' }, { status: 503 }))).toEqual({ keyRequired: true });
  const refusal = 'NASA FIRMS refused the key';
  expect(await ask(Response.json({ error: `${refusal}.`, keyRejected: true }, { status: 502 }))).toEqual({
    keyRequired: true,
    refusal,
  });
  await expect(ask(new Response('', { status: 503 }))).rejects.toThrow('FIRMS HTTP 503');
  await expect(ask(new Response('<html>'))).rejects.toThrow('Malformed fire snapshot');
  await expect(ask(new Promise(() => {}))).rejects.toThrow('FIRMS timed out');
});
