import type { Page } from 'playwright';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type {} from '../src/start/steps/recentImagery.ts';
import { type Journey, lookDownOn, startJourney, untilReady } from './journey.ts';

const PATIENCE = { timeout: 30_000, interval: 100 };
const FLOOD = 'bhote-koshi-2026';
const FAR_PIN = { type: 'pin', latitude: -30, longitude: 20 };
const FREE = { follows: false, isAnchored: false, takesInput: true };

let journey: Journey;
let page: Page;

beforeAll(async () => {
  journey = await startJourney();
  ({ page } = await journey.open('/#v=2&lat=30&lon=-97&alt=60000&pitch=-90', {
    viewport: { width: 800, height: 500 },
  }));
  await untilReady(page);
  // Each step chooses whether a flight arrives at once or lasts until it is interrupted.
  await page.evaluate(`{
    const { camera, scene } = __zelmora.viewer;
    const flyTo = camera.flyTo.bind(camera);
    camera.flyTo = (options) => flyTo({ ...options, duration: globalThis.flightS });
    scene.globe.maximumScreenSpaceError = 64;
  }`);
});
beforeEach(async () => {
  await page.evaluate(() => window.__zelmora!.styleManager.beginLocationNavigation());
  await lookDownOn(page, { lat: 30, lon: -97, heightM: 60_000 });
  await setFlights('short');
});
afterAll(() => journey?.end());

const setFlights = (kind: 'short' | 'endless') => page.evaluate(`flightS = ${kind === 'short' ? 0.01 : 1e6}`);
const press = (selector: string) => page.locator(selector).first().dispatchEvent('click');
const run = (name: string, args: object) =>
  page.evaluate(([name, args]) => window.__zelmora!.voiceCommands.runner(name, args), [name, args] as const);
const turn = (id: string, on: boolean) =>
  page.evaluate(([id, on]) => window.__zelmora!.dataManager.setEnabled(id, on, { origin: 'share-restore' }), [
    id,
    on,
  ] as const);
const camera = () =>
  page.evaluate(() => {
    const { viewer, styleManager } = window.__zelmora!;
    return {
      lat: Math.round(styleManager.getCameraState()!.lat),
      follows: viewer.trackedEntity !== undefined,
      isAnchored: viewer.camera.transform[12] !== 0,
      takesInput: viewer.scene.screenSpaceCameraController.enableInputs,
    };
  });
const expectCamera = (expected: object) => expect.poll(camera, PATIENCE).toMatchObject(expected);

async function drag(): Promise<void> {
  await page.mouse.move(380, 180);
  await page.mouse.down();
  await page.mouse.move(420, 220, { steps: 2 });
  await page.mouse.up();
}

async function followTheStation(): Promise<void> {
  await turn('satellites', true);
  await expect.poll(() => run('track_entity', { query: '25544' }), PATIENCE).toMatchObject({ ok: true });
  await expectCamera({ follows: true });
}

test('a drag ends a flight, whoever began it', async () => {
  await setFlights('endless');
  await run('annotate_map', { annotations: [FAR_PIN], flyTo: true });
  await expectCamera({ takesInput: false });
  await drag();
  await expectCamera(FREE);
});

test('a box that is dragged during a flight leaves the camera to the user', async () => {
  await turn('recent-imagery', true);
  await setFlights('endless');
  await run('fly_to_location', { locationId: 'tokyo' });
  await page.evaluate(() => window.__zlmRecentImagery!.tool.start());
  await drag();
  await expectCamera(FREE);
  await turn('recent-imagery', false);
});

test('a follow ends for a flight to a mark or an orbit, but not for a mark that is only drawn', async () => {
  await followTheStation();
  await run('annotate_map', { annotations: [{ ...FAR_PIN, latitude: -89 }] });
  await expectCamera({ follows: true, takesInput: true });
  await run('annotate_map', { annotations: [FAR_PIN], flyTo: true });
  await expectCamera({ ...FREE, lat: -30 });

  await press('.location-pill');
  await followTheStation();
  await page.keyboard.press('o');
  await expectCamera({ follows: false, lat: 30 });
  await turn('satellites', false);
});

test("a search takes the camera from the flood's story", async () => {
  await turn(FLOOD, true);
  await press('#bhote-koshi-event-panel [data-action=cinematic]');
  await expectCamera({ lat: 28, isAnchored: true });
  await run('fly_to_location', { query: 'Denver' });
  await expectCamera({ ...FREE, lat: 40 });
  await turn(FLOOD, false);
});
