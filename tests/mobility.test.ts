import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Journey, startJourney, untilReady } from './journey.ts';

const PATIENCE = { timeout: 60_000, interval: 250 };

let journey: Journey;
let page: Page;

beforeAll(async () => {
  journey = await startJourney();
  ({ page } = await journey.open('/#v=2&lat=42.36&lon=-71.09&alt=5000&pitch=-90', {
    viewport: { width: 800, height: 500 },
    hasTouch: true,
  }));
  await untilReady(page);
});
afterAll(() => journey?.end());

const turnOn = (id: string) =>
  page.evaluate((id) => window.__zelmora!.dataManager.setEnabled(id, true, { origin: 'user' }), id);

/** The vehicles in the free middle of the screen. */
const vehicles = () =>
  page.evaluate(() => {
    const { viewer, dataManager } = window.__zelmora!;
    const contacts = dataManager.layers.get('transit')!.module.getDetectableObjects!();
    return contacts
      .map(({ position, skipLabel }) => {
        const { x = 0, y = 0 } = viewer.scene.cartesianToCanvasCoordinates(position) ?? {};
        return { x, y, isSelected: skipLabel };
      })
      .filter(({ x, y }) => document.elementFromPoint(x, y) === viewer.canvas);
  });

test('a click on a bus selects it and fetches its trail; Escape lets it go', async () => {
  await turnOn('transit');
  const isSelected = async () => (await vehicles()).some((vehicle) => vehicle.isSelected);
  const trail = page.waitForResponse(/\/api\/transit\/trail\/mbta\//, PATIENCE);
  await expect
    .poll(async () => {
      const [vehicle] = await vehicles();
      if (vehicle) await page.mouse.click(vehicle.x, vehicle.y);
      return isSelected();
    }, PATIENCE)
    .toBe(true);
  expect((await trail).status()).toBe(200);
  await page.keyboard.press('Escape');
  await expect.poll(isSelected, PATIENCE).toBe(false);
});

test('A by mouse, B by finger, then the turns and the flight', async () => {
  await turnOn('directions');
  const row = page.locator('[data-layer-id="directions"]').first();
  const chip = (text: string) => row.locator('.data-toggle-chip', { hasText: new RegExp(`^${text}$`) });
  await chip('SET A').dispatchEvent('click');
  await page.mouse.click(400, 200);
  await chip('A ✓').waitFor({ state: 'attached' });
  await chip('SET B').dispatchEvent('click');
  await page.touchscreen.tap(440, 280);
  await expect.poll(() => row.textContent(), PATIENCE).toMatch(/ · Drive.*Destination reached/s);

  await chip('FLY').dispatchEvent('click');
  await chip('FLYING').waitFor({ state: 'attached' });
  await page.mouse.click(400, 250);
  await chip('FLY').waitFor({ state: 'attached' });
});
