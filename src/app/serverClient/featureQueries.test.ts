import { afterEach, expect, test, vi } from 'vitest';
import { featureQueryError, isFeatureSourceUnavailable, retryAfterDelayMs } from './featureOutcome.ts';
import { createFeatureQueries, FEATURE_QUERY_METHODS } from './featureQueries.ts';
import type { RequestServices } from './requestServices.ts';

const AUSTIN = { lat: 30.2672, lon: -97.7431 };

function setUp(query: RequestServices['boundaries']['query'] = async () => []) {
  const spy = vi.fn(query);
  return { query: spy, queries: createFeatureQueries({ boundarySource: { query: spy } }) };
}

afterEach(() => vi.useRealTimers());

test('writes queries that the interpreter can read', async () => {
  const { query, queries } = setUp();
  await queries.getFocusFootprints(AUSTIN);
  await queries.getAdministrativeAreas({ lat: 1e-9, lon: -97.7431 });
  const [focus, areas] = query.mock.calls.map(([text]) => text);

  const at = '30.2672,-97.7431';
  expect(focus).toBe(
    `[out:json][timeout:10];(way(around:180,${at})["building"];relation(around:180,${at})["building"];` +
      `way(around:180,${at})["man_made"];relation(around:180,${at})["man_made"];` +
      `way(around:180,${at})["tourism"="attraction"];relation(around:180,${at})["tourism"="attraction"];);` +
      'out center geom(30.25373,-97.7587,30.28067,-97.7275);',
  );
  expect(areas).toContain('is_in(0,-97.7431)');

  for (const method of FEATURE_QUERY_METHODS) {
    if (method !== 'getAreaGeometry') await queries[method](AUSTIN);
    const text = query.mock.lastCall?.[0] ?? '';
    expect(text).toMatch(/^\[out:json\]\[timeout:\d+\];.*;out [^;]+;$/);
    for (const [open, close] of ['()', '[]']) expect(text.split(open!).length).toBe(text.split(close!).length);
  }
});

test('refuses wrong places before asking', () => {
  const { query, queries } = setUp();
  expect(() => queries.getStreetLines({ lat: 91, lon: 0 })).toThrow('Valid feature coordinates are required');
  expect(() => queries.getMonuments({ lat: Number.NaN, lon: 0 })).toThrow('Valid feature coordinates are required');
  for (const id of [0, 1.5, -3]) {
    expect(() => queries.getAreaGeometry(id)).toThrow('Invalid feature geometry reference');
  }
  expect(query).not.toHaveBeenCalled();
});

test('never fails: an answer, a refusal for now, a refusal for good, or null', async () => {
  const limited = { rateLimited: true, retryAfterMs: 7000 } as const;
  const { query, queries } = setUp();
  query.mockResolvedValueOnce([
    { type: 'way', id: 1 },
    { type: 'relation', id: 2 },
  ]);
  expect(await queries.getAreaGeometry(5)).toMatchObject([{ id: 2 }]);
  query.mockResolvedValueOnce(limited).mockRejectedValueOnce(new TypeError('Failed to fetch'));
  expect(await queries.getStreetLines(AUSTIN)).toEqual(limited);
  expect(await queries.getStreetLines(AUSTIN)).toBeNull();

  query.mockRejectedValueOnce(Object.assign(new Error('no'), { code: 'OVERPASS_NOT_CONFIGURED' }));
  const refusal = { unavailable: true, code: 'OVERPASS_NOT_CONFIGURED', retryable: false };
  expect(await queries.getStreetLines(AUSTIN)).toEqual(refusal);
  expect(await queries.getMonuments(AUSTIN)).toEqual(refusal);
  expect(query).toHaveBeenCalledTimes(4);
});

test('gives up on a transport that never answers', async () => {
  vi.useFakeTimers();
  const { queries } = setUp(() => new Promise(() => {}));
  const done = vi.fn();
  void queries.getMonuments(AUSTIN).then(done);
  await vi.advanceTimersByTimeAsync(5_900);
  expect(done).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(200);
  expect(done).toHaveBeenCalledWith(null);
});

test('reads when to come back', () => {
  const now = Date.UTC(2026, 0, 1);
  expect(
    [null, ' ', '7', '0.0001', 'Thu, 01 Jan 2026 00:01:00 GMT', 'Wed, 31 Dec 2025 00:00:00 GMT', '-5', 'soon'].map(
      (value) => retryAfterDelayMs(value, now),
    ),
  ).toEqual([null, null, 7000, 1, 60_000, 0, null, null]);

  const response = new Response(null, { headers: { 'retry-after': '9' } });
  expect(featureQueryError({ code: 'x', retryAfterMs: 4000 }, response, 'No roads')).toMatchObject({
    message: 'No roads',
    code: 'x',
    retryable: true,
    retryAfterMs: 9000,
  });
  const final = featureQueryError({ retryable: false }, null, 'No roads');
  expect(final).toMatchObject({ retryable: false, retryAfterMs: 0 });
  expect([final, { unavailable: true }, null, [], { rateLimited: true }].map(isFeatureSourceUnavailable)).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
});
