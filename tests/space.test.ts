import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Journey, startJourney, untilReady, type Visit } from './journey.ts';

const PATIENCE = { timeout: 60_000, interval: 250 };
/** In a polar orbit, with a six-digit number. */
const STARLINK = 101_001;

let journey: Journey;
let page: Page;
let errors: Visit['errors'];

beforeAll(async () => {
  journey = await startJourney();
  const link = `/#v=2&lat=30&lon=-60&alt=15000000&pitch=-90&l=s&lo=s.c.d_s.t.${STARLINK}`;
  ({ page, errors } = await journey.open(link, { viewport: { width: 740, height: 480 } }));
  await untilReady(page);
  await page.evaluate('{ const now = Date.now; globalThis.skippedMs = 0; Date.now = () => now() + skippedMs; }');
});
afterAll(() => journey?.end());

const skip = (seconds: number) => page.evaluate(`skippedMs += ${1000 * seconds}`);
const press = (selector: string) => page.locator(selector).first().dispatchEvent('click');
const satelliteParams = () => page.evaluate(() => window.__zelmora!.dataManager.getLayerParams('satellites'));
const turnMissions = (on: boolean) =>
  page.evaluate((on) => window.__zelmora!.dataManager.setEnabled('rocket-launches', on, { origin: 'user' }), on);
const camera = () =>
  page.evaluate(() => {
    const { transform, positionCartographic } = window.__zelmora!.viewer.camera;
    return { isFree: transform[12] === 0, heightM: positionCartographic.height };
  });

/** The followed satellite's latitude, and how far it stands from the middle of the globe's canvas. */
const followed = () =>
  page.evaluate(async () => {
    const { viewer } = window.__zelmora!;
    for (let i = 0; i < 3; i++) await new Promise(requestAnimationFrame);
    const position = viewer.trackedEntity!.position!.getValue(viewer.clock.currentTime)!;
    const { x, y } = viewer.scene.cartesianToCanvasCoordinates(position)!;
    const offPx = Math.hypot(x - viewer.canvas.clientWidth / 2, y - viewer.canvas.clientHeight / 2);
    return { offPx, lat: (Math.atan2(position.z, Math.hypot(position.x, position.y)) * 180) / Math.PI };
  });

test('a link brings back a followed satellite, which stays in the middle over a pole', async () => {
  await expect.poll(satelliteParams, PATIENCE).toMatchObject({ catalog: 'dense', selectedSatTrackingId: STARLINK });
  let lat = 0;
  while (Math.abs(lat) < 81) {
    // It covers a degree in 16 s.
    await skip(Math.max(60, 15 * (82 - Math.abs(lat))));
    const now = await followed();
    expect(now.offPx).toBeLessThan(2);
    lat = now.lat;
  }
  await page.evaluate('skippedMs = 0');
  await page.keyboard.press('Escape');
  await page.evaluate(() =>
    window.__zelmora!.dataManager.setLayerParams('satellites', { catalog: 'core' }, { origin: 'user' }),
  );
  expect(await satelliteParams()).toMatchObject({ catalog: 'core', selectedSatTrackingId: null });
});

test('a mission replays from countdown to orbit, and gives back the camera and the satellites', async () => {
  const before = await satelliteParams();
  await turnMissions(true);
  const orbitMatches = () =>
    page.evaluate(() => window.__zelmora!.dataManager.layers.get('rocket-launches')!.module.getStats!().orbitMatches);
  await expect.poll(orbitMatches, PATIENCE).toBeGreaterThan(0);
  await press('.space-mission-roster-item');
  await expect.poll(camera, PATIENCE).toMatchObject({ isFree: false }); // it has arrived above the mission
  const callout = () => page.locator('[data-replay-overlay-title]').textContent();
  const startReplay = async () => {
    await press('[data-mission-replay]');
    await expect.poll(camera, PATIENCE).toMatchObject({ isFree: false, heightM: expect.toSatisfy((m) => m < 5_000) });
  };

  await startReplay();
  await press('[data-mission-replay-toggle]');
  const seen = new Set<string>();
  while (!seen.has('ORBIT REPLAY')) {
    // Paused between the steps, so that a slow machine misses no phase.
    await page.evaluate(`{
      const toggle = document.querySelector('[data-mission-replay-toggle]');
      toggle.click(); skippedMs += 3000; toggle.click();
      new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
    }`);
    seen.add((await callout())?.split(' · ')[1]?.replace(/\d+/, '') ?? '');
  }
  expect([...seen]).toEqual(expect.arrayContaining(['T−', 'ASCENT ESTIMATE']));
  expect((await camera()).heightM).toBeGreaterThan(500_000);
  expect(page.url()).toContain('&pitch=-90&'); // a reload would show the mission, not the replay's slanted view
  await page.evaluate(() => {
    const { viewer, dataManager } = window.__zelmora!;
    return dataManager.layers.get('rocket-launches')!.module.update!(viewer, { signal: null });
  });
  expect(await callout()).toContain('ORBIT REPLAY'); // new data doesn't end it
  await press('[data-mission-replay-cancel]');

  for (const way of ['[data-mission-replay-cancel]', '#reset-globe-view', '[data-mission-show-all]']) {
    await startReplay();
    await press(way);
    expect(await camera()).toMatchObject({ isFree: true });
    expect(await page.locator('.mission-replay-vehicle-overlay').count()).toBe(0);
  }
  await expect.poll(camera, PATIENCE).toMatchObject({ heightM: expect.toSatisfy((m) => m > 9_000_000) });

  expect(await page.evaluate(() => localStorage.getItem('zlm:layer-state:v2'))).not.toContain('dense');
  await turnMissions(false);
  expect(await satelliteParams()).toEqual(before);
  expect(errors.filter((error) => !error.includes('Failed to load resource'))).toEqual([]);
});
