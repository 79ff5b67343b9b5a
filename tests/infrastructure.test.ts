import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Journey, lookDownOn, startJourney, untilReady } from './journey.ts';

const PATIENCE = { timeout: 60_000, interval: 250 };

let journey: Journey;
let page: Page;

beforeAll(async () => {
  journey = await startJourney();
  ({ page } = await journey.open('/#v=2&lat=51.6&lon=5.7&alt=60000&pitch=-90&l=u', {
    viewport: { width: 760, height: 520 },
  }));
  await untilReady(page);
  await page.evaluate(() => window.__zelmora!.styleManager.setPanelCollapsed('data-panel', true));
});
afterAll(() => journey?.end());

test('a click on a cable beyond the date line flies to that cable', async () => {
  const { features } = await (await fetch(`${journey.url}/packs/cable-geo.json`)).json();
  const { geometry, properties } = features.find((cable: object) => JSON.stringify(cable).includes('[-180,'));
  const [lon, lat] = geometry.coordinates.flat().find(([lon]: number[]) => lon === -180);
  await lookDownOn(page, { lat, lon, heightM: 300_000 });
  const cameraLon = () => page.evaluate(() => window.__zelmora!.styleManager.getCameraState()!.lon);
  await expect
    .poll(async () => {
      if (Math.abs(Math.abs(await cameraLon()) - 180) < 0.01) await page.mouse.click(380, 260);
      return cameraLon();
    }, PATIENCE)
    .toBeCloseTo(properties.coordinates[0], 1);
});

test('the context finds an aircraft by itself, and steps to the next and back', async () => {
  await lookDownOn(page, { lat: 51.6, lon: 5.7, heightM: 60_000 });
  await page.evaluate(async () => {
    const { styleManager } = window.__zelmora!;
    await styleManager.setContextMode('contacts');
    styleManager.setPanelCollapsed('global-context-panel', false);
  });
  const subject = () => page.locator('.military-awareness-subject strong').textContent();
  const press = (action: string) => page.locator(`[data-awareness-action="${action}"]`).dispatchEvent('click');
  await page.locator('[data-awareness-layer="flights"]').first().waitFor({ state: 'attached', timeout: 60_000 });
  const first = await subject();
  await press('next');
  expect(await subject()).not.toBe(first);
  await press('previous');
  expect(await subject()).toBe(first);
});
