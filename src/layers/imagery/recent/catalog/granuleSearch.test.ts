import { expect, test, vi } from 'vitest';
import { asksForSentinel, cmrItem, TEST_BOX, TEST_NOW } from '../testing/cmrItems.ts';
import { searchHls } from './granuleSearch.ts';
import { validateImageryBox } from './imageryBox.ts';
import { formatImageryReadout, recommendImageryCandidate } from './imageryDays.ts';

/** Landsat's search always fails. */
async function search(items: unknown[], hits = items.length) {
  const fetchImpl = vi.fn<typeof fetch>(async (url) =>
    asksForSentinel(url)
      ? Response.json({ hits, items }, { headers: { 'CMR-Search-After': 'next' } })
      : new Response(null, { status: 503 }),
  );
  return { ...(await searchHls({ box: TEST_BOX, now: TEST_NOW, fetchImpl })), calls: fetchImpl.mock.calls };
}

test('folds scenes into days, and a bad row or a failed product costs only itself', async () => {
  const { candidates, errors } = await search([
    cmrItem('2026-01-05T10:31:00Z', 4, [0, 1.1]),
    cmrItem('2026-01-05T10:33:00Z', 12, [0.9, 2]),
    { umm: {} },
  ]);
  const day = candidates.find(({ product }) => product === 'S30')!;
  expect([candidates.length, day.coverage]).toEqual([31, 'full']);
  expect(formatImageryReadout(day, TEST_NOW)).toBe(
    'Jan 5, 2026 10:31–10:33Z · 5 days ago · Sentinel-2 via HLS · 30 m · 4–12% scene cloud',
  );
  expect(errors).toEqual([{ product: 'L30', message: 'HTTP 503 from CMR' }]);
});

test.each([
  { hits: 200, pages: 1, truncated: false },
  { hits: 5000, pages: 10, truncated: true },
])('with $hits hits it reads $pages pages, though each offers another', async ({ hits, pages, truncated }) => {
  const result = await search(Array(200).fill(cmrItem('2026-01-05T10:31:00Z', 4)), hits);
  const calls = result.calls.filter(([url]) => asksForSentinel(url));
  expect([calls.length, result.truncated]).toEqual([pages, truncated]);
  expect(calls.at(-1)![1]!.headers).toEqual(pages > 1 ? { 'CMR-Search-After': 'next' } : {});
});

test.each([
  ['clear', '2026-01-02', [cmrItem('2026-01-05', 60), cmrItem('2026-01-02', 20)]],
  ['cloudy', '2026-01-02', [cmrItem('2026-01-05', 1, [0, 1]), cmrItem('2026-01-02', null)]],
  ['partial', '2026-01-02', [cmrItem('2026-01-05', 90, [0, 1]), cmrItem('2026-01-02', 1, [0, 1])]],
  ['overview', '2026-01-10', []],
])('recommends the newest %s day', async (reason, day, items) => {
  expect(recommendImageryCandidate((await search(items)).candidates)).toMatchObject({ reason, candidate: { day } });
});

test.each([
  [{ west: 170, east: -170 }, 'Select one side of the dateline'],
  [{ south: 85, north: 85.0512 }, 'Imagery stops at ±85.05° latitude'],
  [{ east: 0.5 }, 'Box must enclose an area'],
  [{ north: 11.59 }, 'Box is 1,235 km wide · limit 1,000 km'],
])('refuses the box %j', (edges, message) => {
  expect(validateImageryBox({ ...TEST_BOX, ...edges })).toMatchObject({ message });
});
