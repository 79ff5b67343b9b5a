import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { AircraftLayer } from '../src/layers/aircraft/aircraftLayer.ts';
import { type Journey, startJourney, untilReady } from './journey.ts';

const OVER_EUROPE = '/#v=2&lat=48&lon=9&alt=2000000&pitch=-90&l=f';
const WINDOW = { viewport: { width: 600, height: 600 } };

let journey: Journey;
beforeAll(async () => {
  journey = await startJourney();
});
afterAll(() => journey?.end());

const flights = () => window.__zelmora!.dataManager.layers.get('flights')!.module as unknown as AircraftLayer;

async function open(address: string): Promise<Page> {
  const { page } = await journey.open(address, WINDOW);
  await untilReady(page);
  await page.evaluate(`globalThis.flights = ${flights}`);
  return page;
}

/** Who is followed, by the layer and by the camera. */
const followed = (page: Page) =>
  page.evaluate(() => {
    const { trackedEntity } = window.__zelmora!.viewer;
    return [flights().getTrackedInfo()?.icao24 ?? null, trackedEntity?.id ?? null];
  });

/** Where an aircraft is on the screen, with nothing over it. */
function findAircraft(): { x: number; y: number } | undefined {
  const { scene } = window.__zelmora!.viewer;
  const points = flights()
    .getDetectableObjects()
    .map(({ position }) => scene.cartesianToCanvasCoordinates(position));
  return points.find((point) => {
    const isCentral = point && Math.hypot(point.x - 300, point.y - 300) < 150;
    return isCentral && document.elementFromPoint(point.x, point.y) === scene.canvas;
  });
}

test('a click follows an aircraft, its address does so elsewhere, and Escape lets it go', async () => {
  const here = await open(OVER_EUROPE);
  await here.waitForFunction(() => flights().getDetectableObjects().length > 50);
  const [id, entity] = await vi.waitFor(async () => {
    const place = await here.evaluate(findAircraft);
    await here.mouse.click(place?.x ?? 0, place?.y ?? 0);
    await here.waitForURL(/f\.t\.[0-9a-f]{6}/, { timeout: 5_000 });
    return followed(here);
  }, 60_000);
  expect(entity).toBe(`flights:${id}`);
  const link = here.url();
  expect(link).toContain(`f.t.${id}`);

  await here.keyboard.press('Escape');
  await here.waitForURL((url) => !url.hash.includes('f.t.'));
  expect(await followed(here)).toEqual([null, null]);
  await here.context().close();

  const there = await open(link);
  await there.waitForFunction(() => flights().getTrackedInfo());
  expect(await followed(there)).toEqual([id, entity]);
  await there.context().close();
});
