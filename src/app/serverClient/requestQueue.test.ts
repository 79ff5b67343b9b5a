import { afterEach, expect, test, vi } from 'vitest';
import { fetchAndRead } from '../sources/fetchJson.ts';
import { queueServerRequests } from './requestQueue.ts';

afterEach(() => vi.useRealTimers());

/** A server that answers only when told to. */
function setUp() {
  const open = new Map<string, { resolve(response: Response): void; reject(error: Error): void }>();
  const fetchImpl = queueServerRequests((url) => {
    const response = new Promise<Response>((resolve, reject) => open.set(String(url), { resolve, reject }));
    return response.finally(() => open.delete(String(url)));
  }, 'http://localhost:5180/');
  return { open, fetchImpl };
}

test('three feeds that hang with many requests each leave a connection for the others', async () => {
  const { open, fetchImpl } = setUp();
  for (const feed of ['weather', 'cctv', 'celestrak']) {
    for (let index = 0; index < 8; index++) void fetchImpl(`/api/${feed}/${index}`);
  }
  expect(open.size).toBe(5);

  const [flights, vessels] = [fetchImpl('/api/flights'), fetchImpl('http://localhost:5180/api/vessels')];
  expect(open.size).toBe(6);
  open.get('/api/flights')!.reject(new TypeError('Failed to fetch'));
  await expect(flights).rejects.toThrow('Failed to fetch');
  open.get('http://localhost:5180/api/vessels')!.resolve(new Response('ships'));
  expect(await (await vessels).text()).toBe('ships');

  for (const url of ['/api/firms', '/packs/dams.geojsonl', 'https://maps.example/api/geocode']) void fetchImpl(url);
  expect(open.size).toBe(8);
});

test('the time in the queue does not count as a timeout, and a cancelled request is never sent', async () => {
  vi.useFakeTimers();
  const { open, fetchImpl } = setUp();
  for (const feed of 'abcdef') void fetchImpl(`/api/${feed}`);
  const leaving = new AbortController();
  const cancelled = fetchImpl('/api/radio', { signal: leaving.signal });
  const outcome = vi.fn();
  fetchAndRead('/api/vessels', { label: 'Vessels', timeoutMs: 10_000, fetchImpl }, async () => {}).catch(outcome);
  leaving.abort();
  await expect(cancelled).rejects.toMatchObject({ name: 'AbortError' });

  await vi.advanceTimersByTimeAsync(40_000);
  open.get('/api/a')!.resolve(new Response());
  await vi.advanceTimersByTimeAsync(9_000);
  expect([...open.keys()].slice(5)).toEqual(['/api/vessels']);
  expect(outcome).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(outcome).toHaveBeenCalledWith(expect.objectContaining({ message: 'Vessels timed out' }));
});
