import { afterEach, expect, test, vi } from 'vitest';
import { tileBounds } from './tileMaths.ts';
import { createVectorTileSource, type VectorTileSourceOptions } from './vectorTileSource.ts';

const TILE_JSON = 'https://tiles.test/planet';
const TEMPLATE = 'https://tiles.test/v1/{z}/{x}/{y}.pbf';

/** A box of so many tiles in a row at zoom 12, its middle in the middle. */
function row(count: number) {
  const { west, south, north } = tileBounds(12, 1000, 1000);
  const { east } = tileBounds(12, 1000 + count - 1, 1000);
  return { south: south + 1e-6, west: west + 1e-6, north: north - 1e-6, east: east - 1e-6 };
}

type Answer = (address: string) => Response | Promise<Response>;

function setUp(answer: Answer = () => new Response('1234'), options: Partial<VectorTileSourceOptions<string>> = {}) {
  const asked: string[] = [];
  const clock = { now: 0 };
  const server = { answer, tileSet: (): Response | Promise<Response> => Response.json({ tiles: [TEMPLATE] }) };
  const fetchImpl = vi.fn(async (input: RequestInfo | URL, { signal }: RequestInit = {}) => {
    const address = String(input);
    asked.push(address);
    return new Promise<Response>((resolve, reject) => {
      signal?.addEventListener('abort', () => reject(signal.reason));
      Promise.resolve(address === TILE_JSON ? server.tileSet() : server.answer(address)).then(resolve, reject);
    });
  });
  const source = createVectorTileSource<string>({
    tileJsonUrl: TILE_JSON,
    decode: (_, z, x, y) => `${z}/${x}/${y}`,
    fetchImpl,
    now: () => clock.now,
    ...options,
  });
  return { asked, clock, fetchImpl, server, source };
}

const never = () => new Promise<Response>(() => {});

afterEach(() => vi.useRealTimers());

test('fetches the tiles of a box from the middle outwards, and each only once', async () => {
  const { asked, clock, source } = setUp(undefined, { ttlMs: 1000, concurrency: 1 });
  const onTile = vi.fn();
  const answer = await source.fetchBounds(row(3), { zoom: 12, onTile });

  expect(answer).toMatchObject({ tiles: ['12/1001/1000', '12/1000/1000', '12/1002/1000'], partial: false });
  expect(onTile.mock.calls[0]).toEqual(['12/1001/1000', { z: 12, x: 1001, y: 1000 }]);
  expect(asked).toEqual([TILE_JSON, ...['1001', '1000', '1002'].map((x) => `https://tiles.test/v1/12/${x}/1000.pbf`)]);
  expect(source.getStats()).toEqual({ tilesFetched: 3, cacheEntries: 3, cacheBytes: 48 });

  await source.fetchBounds(row(3), { zoom: 12 });
  expect(asked).toHaveLength(4);
  clock.now = 1000;
  await source.fetchBounds(row(1), { zoom: 12 });
  expect(asked.slice(4)).toEqual([TILE_JSON, 'https://tiles.test/v1/12/1000/1000.pbf']);
});

test('refuses boxes that make no sense or need too many tiles', async () => {
  const { asked, source } = setUp();
  await expect(source.fetchBounds({ ...row(1), west: 400 }, { zoom: 12 })).rejects.toThrow('Invalid tile viewport');
  await expect(source.fetchBounds(row(1), { zoom: 15 })).rejects.toThrow('Invalid tile viewport');
  const strange = [{ z: 12, x: 4096, y: 0 }];
  await expect(source.fetchBounds(row(1), { zoom: 12, tiles: strange })).rejects.toThrow('Invalid tile selection');
  await expect(source.fetchBounds(row(17), { zoom: 12 })).rejects.toMatchObject({
    message: 'Zoom in for vector tile coverage',
    code: 'TILE_VIEW_TOO_WIDE',
    retryable: false,
  });
  expect(asked).toEqual([TILE_JSON]);
});

test('a few failed tiles make the answer partial, only all of them make it fail', async () => {
  const { server, source } = setUp(
    (address) => {
      if (address.includes('/1001/')) return new Response(null, { status: 500 });
      return new Response(new Uint8Array(address.includes('/1002/') ? 101 : 100));
    },
    { maxResponseBytes: 100 },
  );
  const answer = await source.fetchBounds(row(4), { zoom: 12 });
  expect(answer).toMatchObject({ tiles: ['12/1000/1000', '12/1003/1000'], partial: true, limited: false });
  expect(answer.loadedTiles.map(({ x }) => x)).toEqual([1000, 1003]);

  server.answer = () => new Response(null, { status: 503 });
  await expect(source.fetchBounds(row(2), { zoom: 12, tiles: [{ z: 12, x: 1, y: 1 }] })).rejects.toMatchObject({
    message: 'Vector tiles unavailable (HTTP 503)',
    status: 503,
  });
});

test('never asks for more than its share at once', async () => {
  let open = 0;
  let most = 0;
  const { source } = setUp(async () => {
    most = Math.max(most, ++open);
    await new Promise((resolve) => setTimeout(resolve));
    open -= 1;
    return new Response('1');
  });
  await Promise.all([source.fetchBounds(row(10), { zoom: 12 }), source.fetchBounds(row(16), { zoom: 12 })]);
  expect(most).toBe(4);
  expect(source.getStats().tilesFetched).toBe(16);
});

test('callers share a request, and it ends when the last one has left', async () => {
  let send = (_: Response) => {};
  const { asked, fetchImpl, source } = setUp(() => new Promise((resolve) => (send = resolve)));
  const [leaving, staying] = [new AbortController(), new AbortController()];
  const left = source.fetchBounds(row(1), { zoom: 12, signal: leaving.signal });
  const stayed = source.fetchBounds(row(1), { zoom: 12, signal: staying.signal });
  await vi.waitFor(() => expect(asked).toHaveLength(2));
  leaving.abort(new Error('left'));
  await expect(left).rejects.toThrow('left');
  send(new Response('1'));
  expect((await stayed).tiles).toHaveLength(1);

  const alone = source.fetchBounds(row(2), { zoom: 12, signal: staying.signal });
  await vi.waitFor(() => expect(asked).toHaveLength(3));
  staying.abort(new Error('left too'));
  await expect(alone).rejects.toThrow('left too');
  expect(fetchImpl.mock.lastCall?.[1]?.signal?.aborted).toBe(true);
});

test('keeps its cache within bounds', async () => {
  const { source } = setUp((address) => new Response(new Uint8Array(address.includes('/1000/1000') ? 26 : 10)), {
    maxCacheBytes: 100,
    maxEntries: 10,
  });
  expect((await source.fetchBounds(row(1), { zoom: 12 })).tiles).toHaveLength(1);
  expect(source.getStats().cacheEntries).toBe(0); // too large to keep
  await source.fetchBounds(row(4), { zoom: 12 });
  expect(source.getStats()).toMatchObject({ cacheEntries: 2, cacheBytes: 80 });
});

test.each([
  ['Invalid vector tile metadata', {}],
  ['Invalid vector tile metadata', { tiles: ['https://tiles.test/{z}/{x}.pbf'] }],
  ['Invalid vector tile origin', { tiles: ['https://elsewhere.test/{z}/{x}/{y}'] }],
  ['Invalid vector tile origin', { tiles: ['https://me:secret@tiles.test/{z}/{x}/{y}'] }],
])('never uses a tile set with %s: %o', async (message, description) => {
  const { asked, clock, server, source } = setUp();
  server.tileSet = () => Response.json(description);
  await expect(source.fetchBounds(row(1), { zoom: 12 })).rejects.toMatchObject({ message, retryable: false });
  clock.now = 1e9;
  await expect(source.getMetadata()).rejects.toThrow(message);
  expect(asked).toEqual([TILE_JSON]);
  source.clear();
  server.tileSet = () => Response.json({ tiles: [TEMPLATE], bounds: [1, 2, 3, 4] });
  expect(await source.getMetadata()).toMatchObject({ template: TEMPLATE, bounds: [1, 2, 3, 4] });
});

test('looks up a tile set again some time after a failure', async () => {
  vi.useFakeTimers();
  const { asked, clock, server, source } = setUp();
  server.tileSet = never;
  const refused = expect(source.getMetadata()).rejects.toMatchObject({
    name: 'TimeoutError',
    message: 'Vector tile metadata unavailable',
    retryable: true,
  });
  await vi.advanceTimersByTimeAsync(12_000);
  await refused;

  server.tileSet = () => new Response('<html>Please log in</html>');
  clock.now = 4_999;
  await expect(source.getMetadata()).rejects.toThrow('Vector tile metadata unavailable');
  expect(asked).toHaveLength(1);
  clock.now = 5_000;
  await expect(source.getMetadata()).rejects.toMatchObject({ retryable: true });
  server.tileSet = () => Response.json({ tiles: [TEMPLATE] });
  clock.now = 10_000;
  expect((await source.getMetadata()).template).toBe(TEMPLATE);
});

test('finds the tiles again after the set was rebuilt under another address', async () => {
  const { server, source } = setUp((address) => new Response(null, { status: address.includes('/v1/') ? 404 : 200 }));
  await expect(source.fetchBounds(row(2), { zoom: 12 })).rejects.toThrow('HTTP 404');
  server.tileSet = () => Response.json({ tiles: [TEMPLATE.replace('v1', 'v2')] });
  expect((await source.fetchBounds(row(2), { zoom: 12 })).tiles).toHaveLength(2);
});

test('takes a missing tile for an empty one, unless the set has moved', async () => {
  const { asked, clock, server, source } = setUp(
    (address) => new Response(null, { status: address.includes('/v1/') ? 404 : 200 }),
    { missingIsEmpty: true },
  );
  expect(await source.fetchBounds(row(2), { zoom: 12 })).toMatchObject({ partial: false });
  expect(asked).toHaveLength(3);
  clock.now = 60_000;
  server.tileSet = () => Response.json({ tiles: [TEMPLATE.replace('v1', 'v2')] });
  await source.fetchBounds(row(1), { zoom: 11 });
  expect(asked.at(-1)).toBe('https://tiles.test/v2/11/500/500.pbf');
});

test('takes tiles of the own server by a relative address', async () => {
  const { asked, source } = setUp(undefined, {
    tileJsonUrl: undefined,
    template: '/api/flow/{z}/{x}/{y}.pbf',
    allowedOrigin: 'http://localhost',
  });
  await source.fetchBounds(row(1), { zoom: 12 });
  expect(asked).toEqual(['/api/flow/12/1000/1000.pbf']);
});

test('clearing cancels everything and forgets everything', async () => {
  const { fetchImpl, server, source } = setUp();
  await source.fetchBounds(row(2), { zoom: 12 });
  server.answer = never;
  const running = source.fetchBounds(row(5), { zoom: 12 });
  await vi.waitFor(() => expect(fetchImpl).toHaveBeenCalledTimes(6));
  source.clear();
  await expect(running).rejects.toMatchObject({ name: 'AbortError', message: 'Source cleared' });
  expect(fetchImpl.mock.lastCall?.[1]?.signal?.aborted).toBe(true);
  expect(source.getStats()).toEqual({ tilesFetched: 5, cacheEntries: 0, cacheBytes: 0 });

  server.answer = () => new Response('1');
  expect((await source.fetchBounds(row(5), { zoom: 12 })).tiles).toHaveLength(5);
});
