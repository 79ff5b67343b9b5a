import { expect, onTestFinished, test } from 'vitest';
import type { CameraCatalog, CameraHealthList } from '../../../contract/cameras.ts';
import { CAMERA_OPERATORS } from '../../../world/services/cameras/cameraOperators.ts';
import { startWorld } from '../../../world/worldServer.ts';
import { serveFeed } from '../../testing/serveFeed.ts';
import { cameras } from './cameras.ts';
import { OPERATORS } from './operators.ts';
import { headingIn, readCalgary, readVegvesen } from './readers.ts';

/** `replace` may answer in place of the operator. */
async function setUp(env: Record<string, string> = {}, replace?: (url: string) => Response | undefined) {
  const world = await startWorld({ services: CAMERA_OPERATORS });
  onTestFinished(() => world.close());
  const asked: string[] = [];
  const fetchImpl: typeof fetch = async (url, init) => {
    asked.push(String(url));
    return replace?.(String(url)) ?? fetch(url, init);
  };
  const call = serveFeed(cameras, { fetchImpl, env: { ...world.settings, ...env }, now: world.clock.now });
  const catalog = async () => (await (await call('/api/cctv/sources')).json()) as CameraCatalog;
  return { world, call, catalog, asked };
}

const STREAM = '/api/cctv/media/deldot-NCAM001?lease=abc';
const addressesIn = async (playlist: Response) => (await playlist.text()).match(/^[^#\n].*$/gm)!;

test('lists every operator without its addresses, and serves a picture of each that has stills', async () => {
  const { catalog, call } = await setUp();
  // On a busy machine the simulated operators answer late, and are listed when the page asks again.
  await expect.poll(async () => (await catalog()).missingProviders, { timeout: 40_000 }).toEqual([]);
  const { sources } = await catalog();
  expect(JSON.stringify(sources)).not.toMatch(/https?:|null/);
  for (const { pack } of OPERATORS) {
    const { id } = sources.find((camera) => camera.pack === pack)!;
    const answer = await call(`/api/cctv/frame/${id}`, { headers: { 'user-agent': 'Mozilla/5.0' } });
    expect([pack, answer.status]).toEqual([pack, pack === 'deldot' ? 404 : 200]);
  }
});

test('leaves out an operator that wants a key, while there is none', async () => {
  const { catalog } = await setUp({ ZLM_ONTARIO_511_KEY: '' });
  const { sources, missingProviders } = await catalog();
  expect(sources.length).toBeGreaterThan(0);
  expect(missingProviders).not.toContain('Ontario 511');
  expect(sources.filter(({ pack }) => pack === 'ontario')).toEqual([]);
});

test('an operator that fails costs only its own cameras', async () => {
  const { catalog, world } = await setUp();
  world.setFault('tfl', { kind: 'nonsense' });
  const { sources, missingProviders } = await catalog();
  expect(missingProviders).toEqual(['Transport for London']);
  expect(new Set(sources.map(({ pack }) => pack)).size).toBe(OPERATORS.length - 1);
});

test('drops cameras without a place, and those whose picture lies elsewhere', async () => {
  const row = (id: string, address: string, coordinates: unknown = [-97.7, 30.2]) => ({
    ...{ camera_id: id, camera_status: 'TURNED_ON', screenshot_address: address, location: { coordinates } },
  });
  const own = 'https://cctv.austinmobility.io';
  const list = [
    row('1', `${own}:443/image/1.jpg `),
    row('2', 'http://192.168.1.1/a.jpg'),
    row('3', `${own}.evil.example/a.jpg`),
    row('4', `${own}@evil.example/a.jpg`),
    row('5', `${own}/5.jpg`, [null, '']),
    null,
  ];
  const { catalog } = await setUp({}, (url) => (url.includes('b4k4') ? Response.json(list) : undefined));
  expect((await catalog()).sources.filter(({ pack }) => pack === 'austin').map(({ id }) => id)).toEqual(['austin-1']);
});

test('keeps the cameras of a district whose list comes short, until it has stayed so', async () => {
  let isShort = false;
  const row = (id: number) => ({ icd_Id: String(id), latitude: 32.8, longitude: -96.8 });
  const { catalog, world } = await setUp({}, (url) =>
    url.endsWith('districtCode=DAL')
      ? Response.json({ roadwayCctvStatuses: { IH35: (isShort ? [1] : [1, 2, 3]).map(row) } })
      : undefined,
  );
  const count = async () => (await catalog()).sources.filter(({ id }) => id.startsWith('txdot-dal-')).length;
  expect(await count()).toBe(3);
  isShort = true;
  world.clock.jump(13 * 3_600_000);
  expect(await count()).toBe(3);
  world.clock.jump(13 * 3_600_000);
  expect(await count()).toBe(1);
});

test('leaves out Norwegian cameras that somebody has blanked', () => {
  const features = ['Available', 'UnavailableDueToCameraFault', 'BlankedByPolice'].map((how) => ({
    properties: { cameraId: how, 'status.stillImageAvailability': `videoOrImages${how}` },
  }));
  expect(readVegvesen({ features }).map(({ key }) => key)).toEqual(['Available']);
});

test('serves neither HTML nor an endless answer as a picture or playlist, and says so in the health list', async () => {
  const html = () => new Response('<html>', { headers: { 'content-type': 'image/jpeg' } });
  const { call, catalog, world } = await setUp({}, (url) => (/\/1\.jpg|\.ts$/.test(url) ? html() : undefined));
  await catalog();
  const [variant] = await addressesIn(await call(STREAM));
  const [segment] = await addressesIn(await call(variant!));
  expect((await call(segment!)).status).toBe(502);
  expect((await call('/api/cctv/frame/austin-1')).status).toBe(502);
  for (const service of ['austin', 'deldot']) world.setFault(service, { kind: 'endless' });
  expect((await call('/api/cctv/frame/austin-2')).status).toBe(502);
  expect((await call(STREAM)).status).toBe(502);
  const health = (await (await call('/api/cctv/health')).json()) as CameraHealthList;
  expect(health.cameras[0]).toMatchObject({
    id: 'austin-1',
    status: 'degraded',
    message: 'The camera sent no picture.',
  });
});

test('plays a stream through tokens that end with the lease, and belong to one camera', async () => {
  const { call, world } = await setUp();
  const open = async () => (await addressesIn(await call((await addressesIn(await call(STREAM)))[0]!)))[0]!;
  const segment = await open();
  expect((await call(segment)).headers.get('content-type')).toBe('video/mp2t');
  expect((await call(segment.replace('NCAM001', 'NCAM002'))).status).toBe(404);
  expect((await call(STREAM, { method: 'DELETE' })).status).toBe(204);
  expect((await call(segment)).status).toBe(404);
  const later = await open();
  world.clock.jump(61_000);
  expect((await call(later)).status).toBe(404);
});

test('hands on a film piece by piece, asks for it once, and cuts a picture out of a live stream', async () => {
  const { call, catalog, asked } = await setUp();
  const { sources } = await catalog();
  const kindOf = (id: string) => sources.find((camera) => camera.id === id)?.feedType;
  expect(['caltrans-7-6', 'caltrans-7-12', 'tfl-00001.01'].map(kindOf)).toEqual(['mp4', 'mjpeg', 'image']);

  const film = '/api/cctv/media/caltrans-7-6';
  const whole = new Uint8Array(await (await call(film)).arrayBuffer());
  const part = await call(film, { headers: { range: 'bytes=4-7' } });
  expect([part.status, part.headers.get('content-range'), await part.text()]).toEqual([
    206,
    `bytes 4-7/${whole.length}`,
    'ftyp',
  ]);
  expect((await call(film, { headers: { range: `bytes=${whole.length}-` } })).status).toBe(416);
  expect(asked.filter((url) => url.endsWith('.mp4'))).toHaveLength(1);

  const picture = await call('/api/cctv/frame/caltrans-7-12');
  expect([picture.status, picture.headers.get('content-type')]).toEqual([200, 'image/jpeg']);
});

test.each([
  '#EXTINF:2,\nhttp://127.0.0.1:1/a.ts',
  '#EXTINF:2,\n//evil.example/a.ts',
  '#EXTINF:2,\n../../../world/requests',
  '#EXT-X-KEY:METHOD=AES-128,URI="http://10.0.0.1/key"',
  '#EXT-X-MAP:URI=file:///etc/passwd',
])('refuses a playlist that says %j', async (lines) => {
  const { call, asked } = await setUp({}, (url) =>
    url.endsWith('.m3u8') ? new Response(`#EXTM3U\n${lines}`) : undefined,
  );
  expect((await call(STREAM)).status).toBe(502);
  expect(asked.at(-1)).toMatch(/playlist\.m3u8$/);
});

test("a seed's picture is Street View of its own place, with a key only", async () => {
  const path = '/api/cctv/frame/austin-congress-s?lat=1&lon=1';
  expect((await (await setUp()).call(path)).status).toBe(404);
  const { call, asked } = await setUp({ GOOGLE_MAPS_API_KEY: 'simulated' });
  expect((await call(path)).status).toBe(200);
  expect(new URL(asked[0]!).searchParams.get('location')).toMatch(/^30\.273\d+,-97\.739/);
});

test('names a picture after its file, and an endless address holds nothing up', () => {
  const keyOf = (url: string) => readCalgary([{ camera_url: { url } }])[0]!.key;
  expect(keyOf('https://pictures.example/a/loc1.x.jpg?t=/2.jpg')).toBe('loc1.x');
  expect(keyOf('a.'.repeat(200_000))).toBeUndefined();
});

test('reads a heading only where the text gives the view', () => {
  const texts = ['N-E', 'West', 'SR-1 - Looking South West (C020)', 'A23 N/B', 'West Of US-101', '', null];
  expect(texts.map(headingIn)).toEqual([45, 270, 225, undefined, undefined, undefined, undefined]);
});
