import { type Cesium3DTileset, Resource } from '@cesium/engine';
import { afterEach, expect, test, vi } from 'vitest';
import { loadGoogle3dTiles, type TilesEngine } from './photorealTiles.ts';
import { createTilesTokenClient, parseTilesToken } from './tilesTokens.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const tileset = { destroy: vi.fn() } as unknown as Cesium3DTileset;

function createEngine(fromUrl = vi.fn(async (_: Resource) => tileset)) {
  const engine = {
    Cesium3DTileset: { fromUrl },
    IonResource: { fromAssetId: vi.fn(async () => ({})) },
    GoogleMaps: { mapTilesApiEndpoint: 'https://tiles.example/' },
    Resource,
  };
  return { engine: engine as unknown as TilesEngine, fromUrl };
}

/** A token service that mints t1, t2 … */
function createService(lifeMs = 3_600_000, now = () => 0) {
  let minted = 0;
  const fetchImpl = vi.fn(async () => Response.json({ accessToken: `t${++minted}`, expiresAt: now() + lifeMs }));
  return { fetchImpl, client: createTilesTokenClient({ fetchImpl, now }) };
}

test('tries the routes that the keys allow, in order', async () => {
  const { engine, fromUrl } = createEngine();
  fromUrl.mockRejectedValueOnce(new Error('direct refused'));
  const { client, fetchImpl } = createService();
  const loaded = await loadGoogle3dTiles(engine, { googleApiKey: ' key ', cesiumToken: 'ion', googleTokens: client });
  expect(loaded).toMatchObject({ tileset, route: 'google-ion', errors: [{ message: 'direct refused' }] });
  expect(fetchImpl).not.toHaveBeenCalled();

  fetchImpl.mockResolvedValue(new Response(null, { status: 500 }));
  expect(await loadGoogle3dTiles(engine, { googleApiKey: ' ', cesiumToken: ' ', googleTokens: client })).toMatchObject({
    tileset: null,
    route: 'osm',
    errors: [{ message: 'Google 3D tokens are not offered' }],
  });
});

test('a silent service does not hold up the globe, and its late tiles are dropped', async () => {
  let answer = (_: Cesium3DTileset) => {};
  const late = new Promise<Cesium3DTileset>((resolve) => {
    answer = resolve;
  });
  const { engine } = createEngine(vi.fn(() => late));
  const { tileset: none, errors } = await loadGoogle3dTiles(engine, { googleApiKey: 'key', routeLimitMs: 5 });
  expect([none, errors[0]?.message]).toEqual([null, 'Google 3D did not answer within 0.005 s']);
  answer(tileset);
  await vi.waitFor(() => expect(tileset.destroy).toHaveBeenCalledOnce());
});

test('a refused token is replaced once, and never by itself', async () => {
  const { engine, fromUrl } = createEngine();
  const { client } = createService();
  await loadGoogle3dTiles(engine, { googleTokens: client });
  const root = fromUrl.mock.calls[0]![0];
  expect(root).toMatchObject({
    url: 'https://tiles.example/v1/3dtiles/root.json',
    headers: { Authorization: 'Bearer t1' },
    retryAttempts: 1,
  });
  expect(await root.retryCallback(root, { statusCode: 404 })).toBe(false);
  expect(await root.retryCallback(root, { statusCode: 401 })).toBe(true);
  expect(root.headers).toEqual({ Authorization: 'Bearer t2' });
});

test('tiles known from before the token changed are asked for with the new one', async () => {
  const { engine, fromUrl } = createEngine();
  await loadGoogle3dTiles(engine, { googleTokens: createService().client });
  const area = fromUrl.mock.calls[0]![0].getDerivedResource({ url: 'area.json' });
  const [first, second] = ['1.glb', '2.glb'].map((url) => area.getDerivedResource({ url }));
  const request = first!.clone();
  expect(request.headers).toEqual({ Authorization: 'Bearer t1' });
  expect(await (request.retryCallback as Resource.RetryCallback)(request, { statusCode: 401 } as never)).toBe(true);
  expect(second!.clone()).toMatchObject({
    url: 'https://tiles.example/v1/3dtiles/2.glb',
    headers: { Authorization: 'Bearer t2' },
  });
});

test('tiles that are refused when their session has ended are asked for with the next', async () => {
  vi.useFakeTimers();
  let current = 'a';
  const roots = ['unavailable', '{"uri":"1.json?session=b"}', '{"uri":"1.json?session=c"}'];
  vi.stubGlobal('fetch', async (address: string) => {
    if (address.endsWith('root.json?key=key')) return new Response(roots.shift());
    return new Response('tile', { status: address.includes(`session=${current}`) ? 200 : 400 });
  });
  const { engine, fromUrl } = createEngine();
  await loadGoogle3dTiles(engine, { googleApiKey: 'key' });
  const tile = fromUrl.mock.calls[0]![0].getDerivedResource({ url: '1.json?session=a' });
  const ask = () => tile.clone().fetchText();
  expect(await ask()).toBe('tile');
  for (const next of ['b', 'c']) {
    current = next;
    await expect(ask()).rejects.toMatchObject({ statusCode: 400 }); // too soon to be the session's end
    vi.setSystemTime(Date.now() + 3 * 3_600_000);
    const tiles = Promise.all([ask(), ask()]);
    await vi.advanceTimersByTimeAsync(3_000);
    expect(await tiles).toEqual(['tile', 'tile']);
  }
  expect(roots).toEqual([]);
});

test('keeps a token while it lasts, and asks once for many', async () => {
  for (const [lifeMs, fetches] of [
    [59_000, 2],
    [61_000, 1],
  ] as const) {
    const { client, fetchImpl } = createService(lifeMs);
    expect(await Promise.all([client.token(), client.token()])).toEqual(['t1', 't1']);
    expect(await client.token()).toBe(`t${fetches}`);
    expect(fetchImpl).toHaveBeenCalledTimes(fetches);
  }
});

test('tokens that are refused or run out at once end in a pause, not in a loop', async () => {
  let clock = 0;
  const { client, fetchImpl } = createService(1000, () => clock);
  for (let i = 0; i < 50; i++) await client.token({ replacing: `t${i}` });
  expect(fetchImpl).toHaveBeenCalledTimes(5);
  expect(await client.token()).toBeNull();
  clock += 10 * 60_000;
  expect(await client.token()).toBe('t6');
});

test.each([
  [
    { accessToken: 'a', expiresAt: 1001 },
    { accessToken: 'a', expiresAt: 1001 },
  ],
  [{ accessToken: 'a', expiresAt: 1000 }, null],
  [{ accessToken: 'a', expiresAt: '2000' }, null],
  [{ accessToken: 'a', expiresAt: Number.POSITIVE_INFINITY }, null],
  [{ accessToken: '', expiresAt: 2000 }, null],
  [null, null],
  ['a', null],
])('reads the token answer %j', (reply, token) => {
  expect(parseTilesToken(reply, 1000)).toEqual(token);
});
