import { expect, test, vi } from 'vitest';
import { createGeocodePlaceService } from './geocodeService.ts';

test('remembers matches and misses for ten minutes, but no failure, and drops the least recently used', async () => {
  let now = 0;
  const fetchImpl = vi
    .fn<typeof fetch>(async () => Response.json({ results: [] }))
    .mockResolvedValueOnce(new Response(null, { status: 500 }))
    .mockResolvedValueOnce(Response.json({ results: [{ geometry: { location: { lat: 89.9, lng: 0 } } }] }));
  const { resolve } = createGeocodePlaceService({ fetchImpl, cacheSize: 2, now: () => now });
  await expect(resolve('Pole')).rejects.toThrow('Geocode HTTP 500');
  expect((await resolve('Pole'))?.bounds).toMatchObject({ west: -0.25, north: 90 });
  for (const name of ['a', 'a', ' POLE ', 'b', 'pole', 'a']) await resolve(name);
  now = 600_000;
  await resolve('a');
  expect(fetchImpl.mock.calls.map(([url]) => String(url).split('=')[1])).toEqual(['Pole', 'Pole', 'a', 'b', 'a', 'a']);
});

test('a shared request ends only when the last caller has given up', async () => {
  const fetchImpl = vi.fn<typeof fetch>(() => new Promise(() => {}));
  const { resolve } = createGeocodePlaceService({ fetchImpl });
  const callers = [new AbortController(), new AbortController()];
  const waits = callers.map(({ signal }) => resolve('Oslo', { signal }).catch(() => {}));
  for (const [i, caller] of callers.entries()) {
    caller.abort();
    await waits[i];
    expect(fetchImpl.mock.calls.map(([, init]) => init!.signal!.aborted)).toEqual([i === 1]);
  }
});
