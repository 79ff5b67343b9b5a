import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { MilitaryAircraft } from '../contract/flights.ts';
import type { AircraftLayer } from '../src/layers/aircraft/aircraftLayer.ts';
import type { AisVesselsLayer } from '../src/layers/vessels/vesselsLayer.ts';
import { type Journey, lookDownOn, startJourney, untilReady } from './journey.ts';

const PATIENCE = { timeout: 60_000, interval: 250 };
const SIZE = { width: 600, height: 600 };

let journey: Journey;
let page: Page;
let followedId: string;

const layerOf = <Layer>(id: string) => window.__zelmora!.dataManager.layers.get(id)!.module as Layer;

beforeAll(async () => {
  journey = await startJourney();
  const { ac } = (await (await fetch(`${journey.url}/api/military`)).json()) as MilitaryAircraft;
  followedId = ac.find(({ alt_baro }) => Number(alt_baro) > 15_000)!.hex;
  ({ page } = await journey.open(`/#v=2&lat=48&lon=9&alt=2000000&pitch=-90&l=m.a&lo=f.u.${followedId}`, {
    viewport: SIZE,
  }));
  await untilReady(page);
  await page.evaluate(`globalThis.layerOf = ${layerOf}`);
});
afterAll(() => journey?.end());

test('a link follows a military aircraft, and the 3D switch reaches its layer', async () => {
  await expect
    .poll(() => page.evaluate(() => window.__zelmora!.viewer.trackedEntity?.id), PATIENCE)
    .toBe(`military:${followedId}`);
  const toggle = page.locator('#models3d-toggle');
  const models3d = (await toggle.getAttribute('aria-pressed')) !== 'true';
  await toggle.dispatchEvent('click');
  await expect
    .poll(() => page.evaluate(() => layerOf<AircraftLayer>('military').getParams()), PATIENCE)
    .toMatchObject({ models3d, selectedMilitaryTrackingId: followedId });
  await page.keyboard.press('Escape');
  await page.waitForURL((url) => !url.hash.includes(followedId));
});

test('a click selects a ship and flies to it, and Escape lets it go', async () => {
  const selected = () => page.evaluate(() => layerOf<AisVesselsLayer>('ais-live-vessels').getSelectedInfo());
  const heightM = () => page.evaluate(() => window.__zelmora!.viewer.camera.positionCartographic.height);
  await lookDownOn(page, { lat: 48, lon: 9, heightM: 2_000_000 });
  await vi.waitFor(async () => {
    const [ship] = await page.evaluate(() => layerOf<AisVesselsLayer>('ais-live-vessels').getAllPositions(1));
    await lookDownOn(page, { lat: ship!.latitude, lon: ship!.longitude, heightM: 500_000 });
    await page.mouse.click(SIZE.width / 2, SIZE.height / 2);
    await expect.poll(selected, { timeout: 3_000 }).not.toBeNull();
  }, PATIENCE);
  await expect.poll(heightM, PATIENCE).toBeLessThan(2_000);
  await page.keyboard.press('Escape');
  await expect.poll(selected, PATIENCE).toBeNull();
});
