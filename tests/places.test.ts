import { expect, onTestFinished, test } from 'vitest';
import { startJourney, untilReady } from './journey.ts';

const WAIT = { timeout: 30_000 };

test('finds places by name, by pill and by GPS, and tells a miss from an outage', async () => {
  const journey = await startJourney({ ZLM_FETCH_PACKS: 'on' });
  onTestFinished(() => journey.end());
  // The simulated Earth takes longer over its first name than the page would wait.
  await fetch(`${journey.world.settings.ZLM_PHOTON_URL}/api/?q=Oslo`);
  const { page } = await journey.open('/#v=2&lat=0&lon=170&alt=9000000&pitch=-90', {
    viewport: { width: 760, height: 601 },
    geolocation: { latitude: 39.739236, longitude: -104.990251, accuracy: 20 },
    permissions: ['geolocation'],
  });
  await untilReady(page);
  const text = (id: string) => expect.poll(() => page.locator(id).textContent(), WAIT);
  const camera = () => page.evaluate(() => window.__zelmora!.styleManager.getCameraState()!);
  async function search(query: string): Promise<void> {
    // The field stays open after a search that found nothing, and the button would close it.
    if (!(await page.$('#location-search.expanded'))) await page.click('#search-toggle');
    await page.fill('#location-search', query);
    await page.keyboard.press('Enter');
  }

  await search('Fiji');
  await text('#location-mini-city').toBe('📍 Fiji');
  await expect.poll(async () => (await camera()).alt, WAIT).toBeLessThan(3e6);
  // The open panel at the left moves it to the right in the picture.
  await expect.poll(camera, WAIT).toMatchObject({ lat: expect.closeTo(-17, -1), lon: expect.closeTo(173, -1) });

  await search('xqzzy');
  await text('#toast').toBe('Location not found');
  for (const service of ['photon', 'nominatim']) journey.world.setFault(service, { kind: 'refuse', status: 500 });
  await search('Oslo');
  await text('#toast').toBe('Search failed');
  await expect.poll(async () => (await fetch(`${journey.url}/packs/regions.json`)).status, WAIT).toBe(200);
  await search('the Alps');
  await text('#location-mini-city').toBe('📍 Alps');

  await page.hover('#location-mini-city');
  await page.click('[data-location-id="paris"]');
  await page.keyboard.press('w');
  await text('#location-mini-poi').toBe('Arc de Triomphe');
  expect(await page.evaluate(() => window.__zelmora!.styleManager.setOrbit(true))).toEqual({
    ok: true,
    orbiting: true,
  });

  journey.world.setFault('nominatim', null);
  const naming = page.waitForRequest(/\/reverse\?/);
  await page.click('#my-location-btn');
  expect((await naming).url()).toMatch(/lat=39\.7392&lon=-104\.9903$/);
  expect(await page.locator('#orbit-indicator').isVisible()).toBe(false);
  await expect.poll(camera, WAIT).toMatchObject({ lat: expect.closeTo(39.74, 1), pitch: expect.closeTo(-70, 0) });
  await expect.poll(async () => (await camera()).alt, WAIT).toBeGreaterThan(1_700);
}, 180_000);
