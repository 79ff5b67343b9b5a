import type { Page, Request } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Journey, startJourney, untilReady } from './journey.ts';

const PATIENCE = { timeout: 120_000, interval: 250 };
const LIMIT = { timeout: 300_000 };
const WINDOW = { viewport: { width: 480, height: 360 } };

let journey: Journey;

beforeAll(async () => {
  journey = await startJourney();
});
afterAll(() => journey?.end());

const turnOn = (page: Page, ids: string[]) =>
  page.evaluate((ids) => {
    for (const id of ids) void window.__zelmora!.dataManager.setEnabled(id, true, { origin: 'user' });
  }, ids);

const layersWithData = (page: Page) =>
  page.evaluate(() =>
    window.__zelmora!.dataManager.getAll().flatMap(({ id, enabled, stats }) => (enabled && stats.count ? [id] : [])),
  );

test('three feeds that hang never take all six connections, and other layers load', LIMIT, async () => {
  const { page } = await journey.open('/#v=2&lat=35&lon=-97&alt=4000000&pitch=-90', WINDOW);
  await untilReady(page);
  const hanging: Request[] = [];
  await page.route(/\/api\/(weather\/tile|celestrak|firms)/, (route) => void hanging.push(route.request()));
  const feeds = () => new Set(hanging.map((request) => new URL(request.url()).pathname.split('/')[2]));

  await turnOn(page, ['weather-radar', 'weather-lightning', 'satellites', 'local-firms']);
  await expect.poll(() => feeds().size, PATIENCE).toBe(3);
  await turnOn(page, ['military', 'radio']);
  await expect.poll(() => layersWithData(page), PATIENCE).toEqual(['military', 'radio']);
  // Waiting would let timeouts free the connections. The short wait is for the news of one that just ended.
  await expect.poll(() => hanging.filter((request) => !request.failure()).length, { timeout: 3000 }).toBeLessThan(6);
  await page.context().close();
});

test('a link returns with its layers, options, style, follow and marks while one feed is dead', LIMIT, async () => {
  journey.world.setFault('firms', { kind: 'refuse', status: 500 });
  const layers = 'l=e.w.m.r.s.y';
  const options = 'lo=f.e.1_r.v.35_s.t.25544_k.o.n';
  const marks = encodeURIComponent(JSON.stringify([{ type: 'pin', latitude: 48.85, longitude: 2.35, label: 'Here' }]));
  const { page } = await journey.open(
    `/#v=2&lat=48&lon=2&alt=9000000&pitch=-90&style=noir&${layers}&${options}&an=${marks}`,
    WINDOW,
  );
  await untilReady(page);

  const readView = () =>
    page.evaluate(() => {
      const { dataManager, annotations, viewer } = window.__zelmora!;
      return {
        volume: dataManager.getLayerParams('radio')?.volume,
        followed: viewer.trackedEntity && dataManager.getLayerParams('satellites')?.selectedSatTrackingId,
        marks: annotations.list().map(({ label }) => label),
      };
    });
  await expect.poll(readView, PATIENCE).toEqual({ volume: 0.35, followed: 25544, marks: ['Here'] });
  expect((await layersWithData(page)).sort()).toEqual([
    'earthquakes',
    'military',
    'radio',
    'satellites',
    'weather-cyclones',
  ]);
  expect(await page.locator('[data-layer-id="local-firms"]').first().textContent()).toContain('UNAVAILABLE');
  // The page has written the address anew, and lost nothing.
  await expect.poll(() => page.url(), PATIENCE).toContain('&hud=');
  for (const part of ['style=noir', layers, options]) expect(page.url()).toContain(part);
});
