import { expect, test, vi } from 'vitest';
import { viirsDayCandidates } from './catalog/imageryDays.ts';
import { TEST_BOX, TEST_NOW } from './testing/cmrItems.ts';
import { createRecentImageryThumbnails, thumbnailRequestOrder } from './thumbnails.ts';

test('asks from the focused day outwards', () => {
  expect(thumbnailRequestOrder(2, 0, 5, 30)).toEqual([2, 3, 1, 4, 0, 5, 6, 7]);
  expect(thumbnailRequestOrder(0, 0, 5, 0)).toEqual([]);
});

test('loads three at a time, keeps sixteen pictures, and still knows the evicted days as present', async () => {
  const thumbnails = createRecentImageryThumbnails(async () => new Response('png'));
  const days = viirsDayCandidates(TEST_NOW, 20);
  for (const [priority, day] of days.entries()) thumbnails.request(day, TEST_BOX, priority);
  expect(thumbnails.stats()).toMatchObject({ inFlight: 3, queued: 17 });
  await vi.waitFor(() => expect(thumbnails.stats()).toMatchObject({ inFlight: 0, decoded: 16 }));
  expect(thumbnails.get(days[0]!.key)).toMatchObject({ status: 'present', objectUrl: null });
  thumbnails.clear();
});
