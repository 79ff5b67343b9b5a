import { expect, onTestFinished, test, vi } from 'vitest';
import { viirsDayCandidates } from './catalog/imageryDays.ts';
import { createRecentImagerySource } from './recentImagerySource.ts';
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

test('asks again for a picture that the service failed to make, whether or not the page may see why', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const fetchImpl = vi.fn<typeof fetch>(async () => new Response('png'));
  fetchImpl.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  fetchImpl.mockResolvedValueOnce(new Response(null, { status: 500 }));
  const thumbnails = createRecentImageryThumbnails(createRecentImagerySource({ fetchImpl }).getThumbnail);
  const [day] = viirsDayCandidates(TEST_NOW, 1);
  thumbnails.request(day!, TEST_BOX);
  await vi.advanceTimersByTimeAsync(4000);
  expect(thumbnails.get(day!.key).status).toBe('present');
  thumbnails.clear();
});
