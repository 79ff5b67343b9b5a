import { expect, onTestFinished, test } from 'vitest';
import { parseCycloneSnapshot } from '../../../contract/cyclones.ts';
import type { FirmsSnapshot, PerimeterRecord } from '../../../contract/fires.ts';
import { startWorld } from '../../../world/worldServer.ts';
import { serveFeed } from '../../testing/serveFeed.ts';
import { cyclones } from './cyclones.ts';
import { firePerimeters } from './firePerimeters.ts';
import { firms } from './firms.ts';
import { inciweb } from './inciweb.ts';
import { readStorms } from './stormReader.ts';

const SLOW = { timeout: 60_000 };

async function serve(env: Record<string, string> = {}) {
  const world = await startWorld();
  onTestFinished(() => world.close());
  const call = serveFeed([cyclones, firms, firePerimeters, inciweb], {
    fetchImpl: fetch,
    env: { ...world.settings, ...env },
    now: world.clock.now,
  });
  return {
    world,
    call,
    json: async <T>(path: string, init?: RequestInit) => (await (await call(path, init)).json()) as T,
  };
}

test('serves storms that the page accepts, also across the date line and without movement', SLOW, async () => {
  const { world, json } = await serve();
  // Ten minutes after the advisories.
  world.clock.jump(6 * 3_600_000 - (world.clock.now() % (6 * 3_600_000)) + 10 * 60_000);
  const [zelma, ione, loma] = parseCycloneSnapshot(await json('/api/cyclones')).storms;
  expect(zelma).toMatchObject({ geometryStatus: 'current', windKt: 105, movement: { speedKt: 10 } });
  expect(ione!.forecastPoints.at(-1)!.position.longitude).toBeGreaterThan(150);
  expect(loma).toMatchObject({ geometryStatus: 'pending', cone: null, movement: { speedKt: null } });
  world.clock.jump(3_600_000);
  expect(parseCycloneSnapshot(await json('/api/cyclones')).storms[2]!.geometryStatus).toBe('unavailable');

  world.setFault('hurricaneCentre', { kind: 'answer', body: '{"error":{"code":400}}' });
  world.clock.jump(10 * 60_000);
  expect(await json('/api/cyclones')).toMatchObject({ stale: true, storms: { length: 3 } });
  world.clock.jump(7 * 3_600_000);
  expect(parseCycloneSnapshot(await json('/api/cyclones'))).toMatchObject({ unavailable: true, storms: [] });
});

test('a bad cone costs the geometry, a foreign link the link, and a bad name the storm', () => {
  const publicAdvisory = {
    advNum: '016A',
    issuance: '2026-09-26T15:00:00Z',
    url: 'https://www.nhc.noaa.gov.example/text/A.shtml',
  };
  const storm = {
    id: 'al092026',
    name: 'Zelma',
    classification: 'HU',
    latitudeNumeric: 24,
    longitudeNumeric: -86,
    publicAdvisory,
  };
  const layer = (type: string, coordinates: unknown[], advisnum = '16A') => [
    { geometry: { type, coordinates }, properties: { basin: 'AL', stormnum: 9, advisnum, tau: 12 } },
  ];
  const line = [
    [-86, 24],
    [-87, 25],
  ];
  const layers = {
    points: layer('Point', line[0]!),
    tracks: layer('LineString', line),
    cones: layer('Polygon', [line]),
  };
  const [site, nowMs] = ['https://www.nhc.noaa.gov', Date.parse(publicAdvisory.issuance)];
  expect(readStorms([null, { ...storm, id: 'al102026', name: '<b>' }, storm], layers, { site, nowMs })).toMatchObject([
    { id: 'al092026', advisoryNumber: '16A', geometryStatus: 'unavailable', advisoryUrl: null },
  ]);

  // The layers still carry the full advisory.
  const ring = [...line, [-87, 24], line[0]];
  const full = { points: layer('Point', line[0]!, '16'), tracks: layer('LineString', line, '16') };
  expect(readStorms([storm], { ...full, cones: layer('Polygon', [ring], '16') }, { site, nowMs })).toMatchObject([
    { advisoryNumber: '16A', geometryStatus: 'current', geometryAdvisoryNumber: '16' },
  ]);
});

test("serves the last 24 hours of fires, with the caller's key when the server's is refused", SLOW, async () => {
  expect(await (await serve({ FIRMS_MAP_KEY: '' })).json('/api/firms')).toEqual({ error: 'no_key' });
  const { world, call, json } = await serve({ FIRMS_MAP_KEY: 'wrong' });
  const refused = await call('/api/firms');
  expect([refused.status, await refused.json()]).toMatchObject([502, { keyRejected: true }]);

  const { fires, sources, stale } = await json<FirmsSnapshot>('/api/firms', {
    headers: { 'x-firms-map-key': 'simulated' },
  });
  const agesH = fires.map(
    ({ acqDate, acqTime }) =>
      (world.clock.now() - Date.parse(`${acqDate}T${acqTime.replace(/../, '$&:')}Z`)) / 3_600_000,
  );
  expect(Math.max(...agesH)).toBeGreaterThan(14);
  expect(Math.max(...agesH)).toBeLessThan(24.1);
  expect([stale, sources.every(({ ok }) => ok)]).toEqual([false, true]);
});

test('regroups a fire of several parts, and finds its page', SLOW, async () => {
  const { json } = await serve();
  const { rows } = await json<{ rows: PerimeterRecord[] }>('/api/fire-perimeters');
  expect(rows[0]).toMatchObject({ name: 'Cedar Gap', state: 'US-CA', polygons: [{ length: 2 }, { length: 1 }] });
  expect(rows[1]).not.toHaveProperty('containedPct');
  expect(await json('/api/fire-perimeters/inciweb/index')).toContainEqual({
    incident_id: '330000',
    incident_title: 'Cedar Gap Fire',
    tau: 'CAZLM',
  });
  expect(await json('/api/fire-perimeters/inciweb/publication/330000')).toMatchObject({
    createdMs: rows[0]!.discoveredTime! + 86_400_000,
  });
});

test('reads every page of perimeters, keeps ids apart and drops incidents without a ring', SLOW, async () => {
  const fire = (ring: number[][]) => ({
    geometry: { type: 'Polygon', coordinates: [ring] },
    properties: { poly_IRWINID: 'a:b' },
  });
  const good = fire([
    [0, 0],
    [0, 1],
    [1, 1],
    [0, 0],
  ]);
  const pages: Record<string, object> = {
    0: {
      properties: { exceededTransferLimit: true },
      features: [
        good,
        fire([
          [0, 0],
          [1, 1],
          [0, 0],
        ]),
        { geometry: null },
      ],
    },
    3: { features: [good] },
  };
  const fetchImpl: typeof fetch = async (url) =>
    Response.json(pages[new URL(String(url)).searchParams.get('resultOffset')!]);
  const response = await serveFeed(firePerimeters, { fetchImpl })('/api/fire-perimeters');
  expect(await response.json()).toMatchObject({ rows: [{ stableId: 'a-b' }, { stableId: 'a-b~2' }] });
});
