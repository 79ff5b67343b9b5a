import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createUpstream, type UpstreamOptions } from './createUpstream.ts';
import { createDiskCache } from './diskCache.ts';
import { createPauseBook } from './pauseBook.ts';
import { busyPause } from './refusals.ts';
import { MINUTE_MS, type UpstreamCall } from './upstream.ts';

const URL_A = 'https://tides.example/api?station=1';

/** An upstream over a scripted service and a clock set by hand. */
function setUp(answers: readonly (() => Response | Promise<Response>)[], options: Partial<UpstreamOptions> = {}) {
  const clock = { ms: Date.parse('2026-01-31T12:00:00Z') };
  let next = 0;
  const fetchImpl = vi.fn<typeof fetch>(async () => answers[Math.min(next++, answers.length - 1)]!());
  const upstream = createUpstream({ fetchImpl, now: () => clock.ms, ...options });
  const get = (call: Partial<UpstreamCall<string>> = {}) =>
    upstream.get({ url: URL_A, freshMs: MINUTE_MS, staleMs: 10 * MINUTE_MS, read: (answer) => answer.text(), ...call });
  return { clock, fetchImpl, upstream, get };
}

const ok =
  (text: string, headers = {}) =>
  () =>
    new Response(text, { headers });
const fail =
  (status: number, headers = {}) =>
  () =>
    new Response('<b>key=SECRET</b>', { status, headers });

test('asks once for all callers, also when the first has left, and keeps the answer while it is fresh', async () => {
  const slowly = () => new Promise<Response>((resolve) => setTimeout(() => resolve(new Response('low')), 30));
  const { clock, fetchImpl, get } = setUp([slowly, ok('high')]);
  const [first, second] = await Promise.all([get({ patienceMs: 0 }).catch((error) => error.fault), get()]);
  expect([first, second.value]).toEqual(['timeout', 'low']);
  clock.ms += 59_000;
  expect(await get()).toMatchObject({ value: 'low', fetchedAt: clock.ms - 59_000, stale: false });
  expect(fetchImpl).toHaveBeenCalledTimes(1);
  clock.ms += 1_000;
  expect((await get()).value).toBe('high');
});

test('gives the last good answer with its true age when the service fails, until that is too old', async () => {
  const { clock, fetchImpl, get } = setUp([ok('low'), fail(500), ok('{')]);
  const { fetchedAt } = await get();
  clock.ms += 5 * MINUTE_MS;
  expect(await get()).toMatchObject({ value: 'low', fetchedAt, stale: true, failure: { status: 500 } });
  await get();
  expect(fetchImpl, 'a failure is remembered').toHaveBeenCalledTimes(2);
  clock.ms += MINUTE_MS;
  const unreadable = await get({ read: (answer) => answer.json() as string });
  expect(unreadable, 'nonsense is a failure too').toMatchObject({ value: 'low', failure: { fault: 'unreadable' } });
  clock.ms += 4 * MINUTE_MS;
  await expect(get({ read: (answer) => answer.json() as string })).rejects.toThrow('tides.example sent something');
});

test.each([
  [{ 'retry-after': '120' }, 120],
  [{ 'retry-after': 'Sat, 31 Jan 2026 12:03:00 GMT' }, 180],
  [{}, 60],
])('leaves a whole service alone after a refusal: %o', async (headers, seconds) => {
  const { clock, fetchImpl, get } = setUp([fail(429, headers), ok('low')]);
  await expect(get()).rejects.toMatchObject({ status: 429, retryAfterMs: seconds * 1000 });
  clock.ms += seconds * 1000 - 1;
  await expect(get({ url: 'https://tides.example/other' })).rejects.toMatchObject({ status: 429, retryAfterMs: 1 });
  expect(fetchImpl).toHaveBeenCalledTimes(1);
  clock.ms += 1;
  expect((await get()).value).toBe('low');
});

test('sends a password in an address as a header', async () => {
  const { fetchImpl, get } = setUp([ok('low')]);
  expect(await get({ url: 'https://me:a%40b@tides.example/api' })).toMatchObject({ value: 'low' });
  const [url, init] = fetchImpl.mock.lastCall!;
  expect([String(url), init!.headers]).toMatchObject([
    'https://tides.example/api',
    { authorization: `Basic ${btoa('me:a@b')}` },
  ]);
});

test('a pause outlives a restart', async () => {
  const path = join(await temporaryFolder(), 'pauses.json');
  const start = (answer: () => Response) => setUp([answer], { pauseBook: createPauseBook(path) });
  await expect(start(fail(403, { 'retry-after': '7200' })).get()).rejects.toThrow();
  await vi.waitFor(() => readFile(path));
  await expect(start(ok('low')).get()).rejects.toMatchObject({ status: 403, retryAfterMs: 7_200_000 });
});

test('a refused key leaves the way open for another one', async () => {
  const { get } = setUp([fail(403), ok('low')]);
  await expect(get({ url: `${URL_A}&key=1`, pauseAfter: busyPause })).rejects.toMatchObject({ fault: 'refused' });
  expect((await get({ url: `${URL_A}&key=2` })).value).toBe('low');
});

test('keeps the rhythm of a service, and lets others go ahead', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const services = [{ url: 'https://tides.example', title: 'Tides', atOnce: 1, spacingMs: 1000 }];
  const { fetchImpl, get } = setUp([ok('low')], { services });
  const calls = [1, 2, 3].map((station) => get({ url: `https://tides.example/${station}` }));
  await vi.advanceTimersByTimeAsync(999);
  await get({ url: 'https://elsewhere.example/' });
  expect(fetchImpl).toHaveBeenCalledTimes(2);
  await vi.advanceTimersByTimeAsync(1001);
  await Promise.all(calls);
  expect(fetchImpl).toHaveBeenCalledTimes(4);
});

test('stops asking a service that hangs again and again', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { clock, fetchImpl, get } = setUp([() => new Promise(() => {})]);
  const hang = async (fault: string, station = 1) => {
    const call = get({ url: `https://tides.example/${station}`, timeLimitMs: 5_000 });
    const refusal = expect(call).rejects.toMatchObject({ fault });
    await vi.advanceTimersByTimeAsync(5_000);
    await refusal;
  };
  for (const station of [1, 2, 3]) await hang('timeout', station);
  for (const station of [4, 5]) await hang('refused', station);
  expect(fetchImpl).toHaveBeenCalledTimes(3);
  clock.ms += MINUTE_MS;
  await hang('timeout');
  expect(fetchImpl).toHaveBeenCalledTimes(4);
});

test('time in our own queue is not held against a service, and the newest tiles go first', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const slowly = () => new Promise<Response>((resolve) => setTimeout(() => resolve(new Response('tile')), 700));
  const { get, upstream } = setUp([slowly]);
  const ask = (from: number, count: number) =>
    Promise.allSettled(Array.from({ length: count }, (_, i) => get({ url: `https://tides.example/${from + i}` })));
  void ask(0, 240);
  await vi.advanceTimersByTimeAsync(1000);
  const wanted = ask(240, 48);
  await vi.advanceTimersByTimeAsync(9000);
  expect((await wanted).filter(({ status }) => status === 'rejected')).toEqual([]);
  expect(upstream.getDiagnostics().services).toMatchObject([{ pausedMs: 0 }]);
});

test.each([
  ['text/html', 'application/octet-stream'],
  ['image/svg+xml', 'application/octet-stream'],
  ['video/mp4, text/html', 'application/octet-stream'],
  ['video/mp4', 'video/mp4'],
])('hands on a stream of %s as %s', async (sent, served) => {
  const { upstream } = setUp([ok('<script>', { 'content-type': sent })]);
  expect((await upstream.stream({ url: URL_A })).headers.get('content-type')).toBe(served);
});

test('memory is limited, but neither pictures nor one huge value push out the last good answers', async () => {
  const { fetchImpl, upstream, get } = setUp([ok('low')], { maxMemoryBytes: 10_000 });
  const keep = (key: string, value: unknown) => upstream.share({ key, freshMs: MINUTE_MS, make: async () => value });
  await get();
  for (let i = 0; i < 20; i++) await keep(`picture ${i}`, new Uint8Array(2000));
  await keep('huge', 'x'.repeat(20_000));
  await get();
  expect(fetchImpl).toHaveBeenCalledTimes(1);
  for (let i = 0; i < 20; i++) await keep(`text ${i}`, 'x'.repeat(2000));
  await get();
  expect(fetchImpl).toHaveBeenCalledTimes(2);
  expect(upstream.getDiagnostics().cachedBytes).toBeLessThanOrEqual(20_000);
});

test.each([
  ['/new', { 'x-key': 'secret' }],
  ['https://files.example/a', {}],
  ['https://eu.cdn.example/a', {}],
  ['https://elsewhere.example/', null],
  ['https://evilcdn.example/', null],
  ['http://tides.example/', null],
  ['http://files.example/', null],
  ['https://files.example:8443/', null],
  ['https://192.168.0.1/', null],
  ['https://printer.local/', null],
])('follows a redirect only within the host or to a listed public one: %s', async (location, sentKey) => {
  const redirectHosts = ['files.example', '*.cdn.example', '192.168.0.1', 'printer.local'];
  const services = [{ url: 'https://tides.example', title: 'Tides', redirectHosts }];
  const { fetchImpl, get } = setUp([fail(302, { location }), ok('low')], { services });
  const call = get({ headers: { 'x-key': 'secret' } });
  if (!sentKey) return expect(call).rejects.toThrow('has moved');
  expect((await call).value).toBe('low');
  const [url, init] = fetchImpl.mock.lastCall!;
  expect([String(url), init!.headers]).toEqual([
    new URL(location, URL_A).href,
    { 'user-agent': 'Zelmora', ...sentKey },
  ]);
});

test('asks whether an old answer still holds', async () => {
  const { clock, fetchImpl, get } = setUp([ok('low', { etag: '"1"' }), () => new Response(null, { status: 304 })]);
  const { fetchedAt } = await get();
  clock.ms += 2 * MINUTE_MS;
  expect(await get()).toMatchObject({ value: 'low', fetchedAt, confirmedAt: clock.ms, stale: false });
  expect(new Headers(fetchImpl.mock.lastCall![1]!.headers).get('if-none-match')).toBe('"1"');
});

test('a result put together from an old part is marked, and soon made anew', async () => {
  const { clock, upstream, get } = setUp([ok('low'), fail(500), ok('high')]);
  const share = () =>
    upstream.share({ key: 'report', freshMs: 60 * MINUTE_MS, make: async () => `Tide: ${(await get()).value}` });
  const { fetchedAt } = await get();
  clock.ms += 2 * MINUTE_MS;
  expect(await share()).toMatchObject({ value: 'Tide: low', fetchedAt, stale: true });
  clock.ms += 10_000;
  expect(await share()).toMatchObject({ value: 'Tide: high', stale: false });
});

test('retries a passing fault once, where that was asked for', async () => {
  const { get } = setUp([fail(502), ok('low')]);
  expect((await get({ retry: true })).value).toBe('low');
});

test('answers on disk outlive a restart, but not damage', async () => {
  const folder = await temporaryFolder();
  const start = (text: string) => setUp([ok(text)], { disk: createDiskCache({ folder }) });
  const call = { disk: true, freshMs: 60 * MINUTE_MS };
  const { fetchedAt } = await start('first').get(call);
  const [name] = await vi.waitFor(async () => {
    const names = await readdir(folder);
    expect(names).toEqual([expect.not.stringContaining('.')]);
    return names;
  });
  expect(await start('second').get(call)).toMatchObject({ value: 'first', fetchedAt });

  const bytes = await readFile(join(folder, name!));
  bytes[bytes.length - 1]! ^= 1;
  await writeFile(join(folder, name!), bytes);
  expect((await start('third').get(call)).value).toBe('third');
});

test('the disk keeps what was used last, within its limit', async () => {
  const folder = await temporaryFolder();
  const answer = { status: 200, headers: new Headers(), receivedAt: 0, bytes: new Uint8Array(400) };
  const disk = createDiskCache({ folder, maxBytes: 1000 });
  await disk.write('a', answer);
  await disk.write('b', answer);
  await disk.read('a');
  await disk.write('c', answer);
  const restarted = createDiskCache({ folder, maxBytes: 1000 });
  const found = await Promise.all(['a', 'b', 'c'].map((key) => restarted.read(key)));
  expect(found.map((entry) => entry?.bytes.length)).toEqual([400, undefined, 400]);
});

async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'zelmora-'));
  onTestFinished(() => rm(folder, { recursive: true, maxRetries: 3 }));
  return folder;
}
