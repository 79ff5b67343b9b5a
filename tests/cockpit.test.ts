import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type {} from '../src/start/steps/cockpitClouds.ts';
import { type Journey, startJourney, untilReady } from './journey.ts';

const PATIENCE = { timeout: 90_000 };
const LIMIT = { timeout: 240_000 };

let journey: Journey;
let page: Page;

beforeAll(async () => {
  journey = await startJourney({ AISSTREAM_API_KEY: '' });
  ({ page } = await journey.open('/?welcome=1', { viewport: { width: 780, height: 480 } }));
  await untilReady(page);
}, LIMIT.timeout);
afterAll(() => journey?.end());

const press = (selector: string) => page.locator(selector).first().dispatchEvent('click');
const text = (selector: string) => page.locator(selector).textContent();
const cockpit = () => page.evaluate(() => window.__zelmora!.styleManager.getCockpitState());
const enabledLayers = () => page.evaluate(() => [...window.__zelmora!.dataManager.getEnabledLayerIds()]);
/** What the cockpit takes, and must give back. */
const pageState = () =>
  page.evaluate(() => {
    const { viewer } = window.__zelmora!;
    return {
      takesInput: viewer.scene.screenSpaceCameraController.enableInputs,
      follows: viewer.trackedEntity?.show ?? false,
      isPanelOpen: document.querySelector('#global-context-panel:not(.collapsed)') !== null,
      hudSwitchIn: document.getElementById('hud-toggle')!.closest('#pp-toggles, #cockpit-hud')!.id,
    };
  });

test('a newcomer without a key for ships picks LIVE CONTACTS, and is offered the cockpit', LIMIT, async () => {
  await page.evaluate(() => window.__zelmora!.dataManager.setEnabled('earthquakes', true, { origin: 'user' }));
  await page.locator('#first-run-launcher.visible').waitFor(PATIENCE);
  await press('[data-first-run-choice="contacts"]');
  await page.locator('#first-run-launcher').waitFor({ state: 'detached', ...PATIENCE });
  await page.locator('#cockpit-entry').waitFor(PATIENCE);
  expect(await enabledLayers()).not.toContain('earthquakes');
});

test('the cockpit rides an aircraft, steps to the next, and gives everything back', LIMIT, async () => {
  const before = await pageState();
  await page.keyboard.press('c');
  expect(await pageState()).toEqual({
    takesInput: false,
    follows: false,
    isPanelOpen: false,
    hudSwitchIn: 'cockpit-hud',
  });
  await expect.poll(() => text('#cockpit-local-temperature'), PATIENCE).toMatch(/°C$/);
  const offDeg = await page.evaluate(() => {
    const { styleManager } = window.__zelmora!;
    const [camera, aircraft] = [styleManager.getCameraState()!, styleManager.cockpitView.readAircraftInfo()!];
    return Math.hypot(camera.lat - aircraft.latitude, camera.lon - aircraft.longitude);
  });
  expect(offDeg).toBeLessThan(0.05);

  await press('#cockpit-weather-toggle');
  const clouds = () => page.evaluate(() => window.__zelmora!.cockpitCloudEffects.getSnapshot().sourceStatus);
  await expect.poll(clouds, PATIENCE).toBe('ready');
  await press('#cockpit-weather-toggle');

  const first = (await cockpit()).subject!;
  const next = await page.evaluate(() => window.__zelmora!.styleManager.controlCockpit('next'));
  expect(next).toMatchObject({ ok: true, state: { active: true } });
  expect(next.state.subject!.id).not.toBe(first.id);
  const flight = await page.evaluate(() =>
    window.__zelmora!.voiceCommands.runner('fly_to_location', { locationId: 'tokyo' }),
  );
  expect(flight).toMatchObject({ ok: false });

  await page.keyboard.press('Escape');
  expect(await pageState()).toEqual(before);
  expect((await cockpit()).subject).toEqual(next.state.subject);
});

test('a failed entry follows the earlier aircraft again; the end of the mode ends the cockpit', LIMIT, async () => {
  const { subject } = await cockpit();
  const failed = await page.evaluate(() =>
    window.__zelmora!.styleManager.controlCockpit('enter', { selectedTarget: { layerId: 'flights', id: 'nobody' } }),
  );
  expect(failed).toMatchObject({ ok: false, state: { active: false, entryAllowed: true, subject } });

  await press('#cockpit-entry');
  expect((await cockpit()).active).toBe(true);
  await page.evaluate(() => window.__zelmora!.styleManager.setContextMode('off'));
  expect(await pageState()).toMatchObject({ takesInput: true, follows: false, hudSwitchIn: 'pp-toggles' });
  // Choosing an aircraft made its layer the user's own.
  expect((await enabledLayers()).sort()).toEqual(['earthquakes', subject!.layerId]);
});
