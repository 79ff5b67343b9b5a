import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { CctvLayer } from '../src/layers/cameras/cctv/cctvLayer.ts';
import { type Journey, startJourney, untilReady } from './journey.ts';

declare global {
  var cctv: CctvLayer;
}

const PATIENCE = { timeout: 60_000, interval: 250 };

let journey: Journey;
let page: Page;

beforeAll(async () => {
  journey = await startJourney();
  ({ page } = await journey.open('/#v=2&lat=30.2672&lon=-97.7431&alt=2500&pitch=-90', {
    viewport: { width: 800, height: 420 },
  }));
  await untilReady(page);
  await page.evaluate(() => {
    globalThis.cctv = window.__zelmora!.dataManager.layers.get('cctv')!.module as CctvLayer;
  });
});
afterAll(() => journey?.end());

const press = (name: string) => page.locator(`#cctv-${name}-btn`).dispatchEvent('click');
const expectText = (id: string, text: RegExp) => expect.poll(() => page.textContent(`#${id}`), PATIENCE).toMatch(text);
const activeCamera = () => page.evaluate(() => cctv.getUIState().activeCamera!);

/** Returns what the calibration chip says afterwards. */
async function dragRangeHandle() {
  await page.evaluate(() => cctv.focusCamera(cctv.getUIState().activeCameraId!, 0.2));
  await page.waitForFunction('__zelmora.viewer.scene.tweens.length === 0');
  const { x, y } = await page.evaluate(() => {
    const { capCenter } = cctv.getDiagnostics().activeFrustum!.positions;
    return { ...window.__zelmora!.viewer.scene.cartesianToCanvasCoordinates(capCenter)! };
  });
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x, y - 12, { steps: 3 });
  await page.mouse.up();
  return page.textContent('#cctv-quality-chip');
}

test('an outage is told, and the next switching-on asks again and shows the nearest camera', async () => {
  await page.route('**/api/cctv/sources', (route) => route.fulfill({ status: 502 }));
  await page.evaluate(() => window.__zelmora!.dataManager.setEnabled('cctv', true));
  expect(await page.evaluate(() => cctv.getStats())).toMatchObject({ count: 18, error: 'Camera source HTTP 502' });
  expect(await page.locator('#cctv-panel.collapsed').count()).toBe(1); // it waits for a camera that somebody chose
  await page.unrouteAll();
  await press('enable');
  await expectText('cctv-enable-btn', /CCTV OFF/);
  await press('enable');
  await expect.poll(() => page.evaluate(() => cctv.getStats().error), PATIENCE).toBeNull();
  await press('nearest');
  await expectText('cctv-meta', /Austin Transportation/);
  await expectText('cctv-source-badge', /^SNAPSHOT/);
});

test('a live camera plays until it is left; when its stream fails it is no longer called live', async () => {
  await page.evaluate(() => cctv.selectCamera('deldot-NCAM001'));
  await expectText('cctv-source-badge', /LIVE/);
  await expect.poll(() => page.evaluate(() => cctv.getActiveVideoElement()?.videoWidth), PATIENCE).toBe(320);
  const released = page.waitForRequest((request) => request.method() === 'DELETE');
  await page.evaluate(() => cctv.selectCamera('caltrans-7-6'));
  const playsFilm = () =>
    page.evaluate(
      () => cctv.getActiveVideoElement()?.src.includes('caltrans-7-6') && cctv.getActiveVideoElement()!.currentTime > 0,
    );
  await expect.poll(playsFilm, PATIENCE).toBe(true);

  await page.evaluate(() => cctv.selectCamera('caltrans-7-3'));
  expect((await released).url()).toContain('/media/deldot-NCAM001');
  await page.evaluate(() => cctv.getActiveVideoElement()!.dispatchEvent(new Event('error')));
  await expectText('cctv-source-badge', /^(STREAM|SNAPSHOT) · /);
  expect(await page.textContent('#cctv-meta')).not.toContain('LIVE');
});

test('the flight to a camera shows its whole picture, which no panel covers', async () => {
  await page.evaluate(() => {
    cctv.selectCamera('austin-3');
    cctv.focusCamera('austin-3', 0.2);
  });
  await page.waitForFunction('__zelmora.viewer.scene.tweens.length === 0');
  const atCorners = await page.evaluate(() => {
    const { tl, tr, br, bl } = cctv.getDiagnostics().activeFrustum!.positions;
    return [tl, tr, br, bl].map((corner) => {
      const { x, y } = window.__zelmora!.viewer.scene.cartesianToCanvasCoordinates(corner)!;
      return document.elementFromPoint(x, y)?.tagName;
    });
  });
  expect(atCorners).toEqual(Array(4).fill('CANVAS'));
});

test('hopping keeps only the latest few pictures, and the lines of the cameras on show', async () => {
  const held = await page.evaluate(() => {
    for (let hop = 0; hop < 8; hop++) cctv.cycleCamera(13);
    return cctv.getDiagnostics();
  });
  expect(held.frustums).toBe(14);
  expect(held.projections).toBeLessThanOrEqual(3);
});

test('a drag of the gizmo is kept once saved, and a save that fails says so', async () => {
  await page.evaluate(() => cctv.selectCamera('austin-3'));
  await press('adjust');
  // The handle moves when the ground under the picture becomes known, so a drag may miss it.
  await expect.poll(dragRangeHandle, PATIENCE).toMatch(/EDITED/);

  await page.evaluate('window.setItem = Storage.prototype.setItem; Storage.prototype.setItem = () => { throw 1; }; 0');
  await press('calib-save');
  await expectText('toast', /not saved/);
  await expectText('cctv-quality-chip', /EDITED/);
  await page.evaluate('Storage.prototype.setItem = setItem; 0');
  await press('calib-save');
  await expectText('cctv-quality-chip', /CALIBRATED/);

  // Builds the layer anew from the browser's storage, as a reload does.
  const saved = await activeCamera();
  await page.evaluate(async (id) => {
    const { viewer } = window.__zelmora!;
    cctv.destroy(viewer);
    await cctv.init(viewer, { signal: null });
    cctv.enable(viewer);
    cctv.selectCamera(id);
  }, saved.id);
  expect(await activeCamera()).toMatchObject({ calibration: saved.calibration, calBadge: 'calibrated' });
});
