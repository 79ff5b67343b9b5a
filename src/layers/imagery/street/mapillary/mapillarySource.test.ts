import { expect, test, vi } from 'vitest';
import { encodeTestTile } from '../../../../app/vectorTiles/testing/testTile.ts';
import { decodeCoverageTile } from './decodeCoverageTile.ts';
import { createMapillarySource } from './mapillarySource.ts';

test.each([
  [404, null, {}, { message: 'Tile HTTP 404', retryAfterSec: null }],
  [429, { retryAfter: 5 }, { 'retry-after': '120' }, { retryAfterSec: 120 }],
  [429, { retryAfter: 5 }, {}, { retryAfterSec: 5 }],
  [429, null, {}, { retryAfterSec: 60 }],
  [503, { error: 'no_key' }, {}, { keyRequired: true, keyRejected: false }],
  [500, { error: { message: 'Bad token' }, keyRejected: true }, {}, { message: 'Bad token', keyRejected: true }],
])('reads the refusal %d %j', async (status, body, headers, expected) => {
  const source = createMapillarySource({ fetchImpl: async () => Response.json(body, { status, headers }) });
  await expect(source.getTile('coverage', 0, 0, 0)).rejects.toMatchObject(expected);
});

test('asks the graph only with a token', async () => {
  const fetchImpl = vi.fn<typeof fetch>(async () => Response.json({ data: [{ id: 7 }, 'rubbish'] }));
  await expect(createMapillarySource({ fetchImpl }).getSequenceImages('s')).rejects.toMatchObject({
    keyRequired: true,
  });
  const images = await createMapillarySource({ token: 'A|b', fetchImpl }).nearestImages({
    lat: 1,
    lon: 2,
    radius: 200,
  });
  expect(images).toMatchObject([{ id: '7', geometry: null }]);
  expect(fetchImpl.mock.calls.map(([url]) => url)).toEqual([
    expect.stringContaining('access_token=A%7Cb&lat=1&lng=2&radius=50'),
  ]);
});

test('decodes sequences newest first, without lines that have no length', () => {
  const line = (id: string, captured_at: number | string, endX: number) =>
    ({
      type: 'line',
      properties: { id, captured_at },
      parts: [
        [
          [2048, 2048],
          [endX, 2048],
        ],
      ],
    }) as const;
  const bytes = encodeTestTile({ sequence: [line('undated', '', 0), line('new', 9, 4096), line('parked', 5, 2048)] });
  expect(decodeCoverageTile(bytes, { z: 0, x: 0, y: 0 }).sequences).toMatchObject([
    {
      id: 'new',
      parts: [
        [
          [0, 0],
          [180, 0],
        ],
      ],
    },
    { id: 'undated', capturedAt: 0 },
  ]);
});
