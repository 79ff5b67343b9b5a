import { generateKeyPairSync } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AircraftType, Flights, FlightTrack, MilitaryAircraft } from '../contract/flights.ts';
import { createLog } from '../server/log.ts';
import { readSettings } from '../server/settings.ts';
import { type RunningServer, startServer } from '../server/startServer.ts';
import { askEarth } from './drawing/earthPainter.ts';
import { reportsAt } from './earth/air/receivers.ts';
import { distanceM } from './earth/sphere.ts';
import { type RunningWorld, startWorld } from './worldServer.ts';

const LIMIT_MS = 60_000;
const AUSTIN = { lat: 30.2672, lon: -97.7431 };
const folder = mkdtempSync(join(tmpdir(), 'zelmora-world-test-'));
let world: RunningWorld;
let server: RunningServer;

beforeAll(async () => {
  world = await startWorld();
  // Callers have little patience while the Earth is first surveyed.
  reportsAt(1, world.clock.now() / 1000);
  await askEarth('citiesAt', AUSTIN);
  const { privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
  const account = join(folder, 'account.json');
  const key = privateKey.export({ type: 'pkcs8', format: 'pem' });
  writeFileSync(account, JSON.stringify({ client_email: 'tiles@simulated.example', private_key: key }));
  const settings = { ...world.settings, ZLM_GOOGLE_TILES_ACCOUNT: account, ZLM_CACHE_FOLDER: folder };
  server = await startServer(readSettings(settings, join(folder, '.env')), {
    port: 0,
    now: world.clock.now,
    log: createLog(() => {}),
  });
}, LIMIT_MS);

afterAll(async () => {
  await Promise.all([server.close(), world.close()]);
  rmSync(folder, { recursive: true, force: true });
});

async function ask<Answer>(path: string, init?: RequestInit): Promise<{ response: Response; answer: Answer }> {
  const response = await fetch(server.url + path, init);
  return { response, answer: (await response.json()) as Answer };
}

test('the server shows a busy sky, and can tell of each aircraft where it came from', {
  timeout: LIMIT_MS,
}, async () => {
  const { response, answer } = await ask<Flights>('/api/flights?lat=30.2672&lon=-97.7431');
  expect(response.headers.get('x-flight-source')).toBe('OpenSky Network');
  const { states, time } = answer;
  expect(states.length).toBeGreaterThan(3000);
  expect(new Set(states.map(([address]) => address)).size).toBe(states.length);
  const near = states.filter(([, , , , , lon, lat]) => distanceM(AUSTIN, { lat, lon }) < 250_000);
  expect(near.length).toBeGreaterThan(30);

  const [address, callsign, , , , lon, lat] = near.find(([, name, , , , , , , onGround]) => !onGround && name)!;
  const { path } = (await ask<FlightTrack>(`/api/flights/track?icao24=${address}`)).answer;
  const [lastAt, lastLat, lastLon] = path.at(-1)!;
  expect(time! - lastAt).toBeLessThan(900);
  expect(distanceM({ lat, lon }, { lat: lastLat, lon: lastLon })).toBeLessThan(300_000);
  expect(path[0]![5], `${callsign} began on the ground`).toBe(true);

  const { ac } = (await ask<MilitaryAircraft>('/api/military')).answer;
  expect(ac.length).toBeGreaterThan(50);
  const types = await Promise.all(ac.slice(0, 9).map(({ hex }) => ask<AircraftType>(`/api/adsbdb/type/${hex}`)));
  expect(types.filter(({ answer: { found } }) => found).length).toBeGreaterThan(4);
});

test('without OpenSky the sky shrinks to the region, and grows again by itself', { timeout: LIMIT_MS }, async () => {
  world.setFault('opensky', { kind: 'refuse', status: 429, retryAfterS: 600 });
  world.clock.jump(100_000);
  const flights = () => ask<Flights>('/api/flights?lat=30.2672&lon=-97.7431');
  const { response, answer } = await flights();
  expect(response.headers.get('x-flight-coverage')).toMatch(/regional fallback.*credits/);
  expect(answer.states.length).toBeGreaterThan(30);
  expect(answer.states.every(([, , , , , lon, lat]) => distanceM(AUSTIN, { lat, lon }) < 505_000)).toBe(true);

  world.setFault('opensky', null);
  world.clock.jump(601_000);
  expect((await flights()).response.headers.get('x-flight-source')).toBe('OpenSky Network');
});

test('3D tiles are for those with a fresh token alone', { timeout: LIMIT_MS }, async () => {
  const root = `${world.settings.ZLM_GOOGLE_TILES_URL}/v1/3dtiles/root.json`;
  const token = async () => (await ask<{ accessToken: string }>('/api/google/tiles-token')).answer.accessToken;
  const statusWith = async (bearer: string) => {
    return (await fetch(root, { headers: { authorization: `Bearer ${bearer}` } })).status;
  };
  const first = await token();
  expect(await statusWith(first)).toBe(200);
  world.clock.jump(3_700_000);
  expect(await statusWith(first)).toBe(401);
  expect(await statusWith(await token())).toBe(200);
  expect((await fetch(`${root}?key=wrong`)).status).toBe(400);
});

test('map queries find what the pictures show', { timeout: LIMIT_MS }, async () => {
  const query = (text: string) =>
    ask<{ elements: { type: string; id: number; tags: Record<string, string> }[] }>('/api/overpass', {
      method: 'POST',
      body: new URLSearchParams({ data: `[out:json][timeout:20];${text}` }),
    });
  const streets = (await query('way(around:320,30.2672,-97.7431)["highway"]["name"];out geom;')).answer.elements;
  expect(streets.length).toBeGreaterThan(5);
  expect(streets.every(({ tags }) => tags.highway && tags.name)).toBe(true);
  const [city] = (await query('is_in(30.2672,-97.7431)->.a;area.a["admin_level"];out tags;')).answer.elements;
  expect(city?.tags.name).toBe('Austin');
  const outline = (await query(`area(${city?.id})->.x;rel(pivot.x);out geom;`)).answer.elements;
  expect(outline).toMatchObject([{ type: 'relation', tags: { name: 'Austin' }, members: [{ role: 'outer' }] }]);
});

test('a name finds the city rather than the river, but the river rather than a small town', async () => {
  const found = await Promise.all(['Savannah', 'Volga'].map((text) => askEarth('findByName', { text })));
  expect(found.map(([first]) => first?.kind)).toEqual(['city', 'river']);
});
