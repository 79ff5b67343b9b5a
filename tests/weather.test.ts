import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Journey, startJourney, untilReady } from './journey.ts';

const PATIENCE = { timeout: 90_000, interval: 250 };
const CLOUDS = 'weather-satellite';

let journey: Journey;
let page: Page;

beforeAll(async () => {
  journey = await startJourney({ FIRMS_MAP_KEY: '' });
  // Over the open Pacific, where the map has hardly any red and the grey of the cloud picture has.
  ({ page } = await journey.open('/#v=2&lat=30&lon=-145&alt=2500000&pitch=-90', {
    viewport: { width: 820, height: 560 },
  }));
  await untilReady(page);
  await page.waitForFunction(() => window.__zelmora!.viewer.scene.globe.tilesLoaded, null, {
    timeout: PATIENCE.timeout,
  });
});
afterAll(() => journey?.end());

const turn = (id: string, on: boolean) =>
  page.evaluate(([id, on]) => window.__zelmora!.dataManager.setEnabled(id, on, { origin: 'user' }), [id, on] as const);

const cardText = (id: string) => page.locator(`.weather-card[data-card-id="${id}"]`).textContent();
const press = (name: string) => page.locator('#weather-panel').getByRole('button', { name, exact: true }).click();

/** From now on notes how red the middle of the globe is in every frame that is drawn. */
const WATCH_FRAMES = `{
  const { scene, canvas } = __zelmora.viewer;
  const probe = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
  globalThis.reds = [];
  scene.postRender.addEventListener(() => {
    probe.drawImage(canvas, canvas.width / 2, canvas.height / 2, 1, 1, 0, 0, 1, 1);
    reds.push(probe.getImageData(0, 0, 1, 1).data[0]);
  });
  scene.requestRender();
}`;
const lastRed = () => page.evaluate<number>('reds.at(-1) ?? -1');

test('clouds step through their history without a gap, and a frame that fails keeps the last one', {
  timeout: 300_000,
}, async () => {
  await page.evaluate(WATCH_FRAMES);
  await expect.poll(lastRed, PATIENCE).toBeGreaterThanOrEqual(0);
  const bareSea = (await lastRed()) + 10;
  await turn(CLOUDS, true);
  await press('Expand WEATHER');
  await press('Full');
  await expect.poll(lastRed, PATIENCE).toBeGreaterThan(bareSea);
  await expect.poll(() => cardText(CLOUDS), PATIENCE).not.toContain('Loading');

  await page.evaluate('reds.length = 0');
  await press('Earlier observation');
  await expect.poll(() => cardText(CLOUDS), PATIENCE).toContain('synced');

  journey.world.setFault('nowCoast', { kind: 'refuse', status: 500 });
  await press('Earlier observation');
  await expect.poll(() => cardText(CLOUDS), PATIENCE).toContain('Frame unavailable; previous observation retained');
  const reds = await page.evaluate<number[]>('reds');
  expect(reds.length).toBeGreaterThan(2);
  expect(Math.min(...reds)).toBeGreaterThan(bareSea);
  // The old frame, then the new one, and nothing between them.
  expect(new Set(reds).size).toBeLessThanOrEqual(2);
  await turn(CLOUDS, false);
});

test('fires say that they need a key, and ask again as soon as one is saved', async () => {
  await turn('local-firms', true);
  await expect
    .poll(() => page.locator('[data-layer-id="local-firms"]').textContent(), PATIENCE)
    .toContain('KEY REQUIRED');

  await page.route('**/api/firms', (route) => route.fulfill({ json: { fires: [], fetchedAt: Date.now() } }));
  await page.evaluate(
    "dispatchEvent(new CustomEvent('zlm:keys-updated', { detail: { changedKeys: ['FIRMS_MAP_KEY'] } }))",
  );
  await expect
    .poll(() => page.locator('[data-layer-id="local-firms"]').textContent(), PATIENCE)
    .not.toContain('KEY REQUIRED');
});
