import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Journey, startJourney, untilReady } from './journey.ts';

const FROM_FAR = '/#lat=30&lon=-97&alt=9000000&pitch=-90';

let journey: Journey;
beforeAll(async () => {
  journey = await startJourney();
});
afterAll(() => journey?.end());

const openPanels = (page: Page) =>
  page.evaluate(() => [...document.querySelectorAll('[data-panel-id]:not(.collapsed)')].map(({ id }) => id));

test('panels stand as they were left: all of them after a reload, the columns also at the next visit', async () => {
  const { page } = await journey.open(FROM_FAR, { viewport: { width: 800, height: 640 } });
  await untilReady(page);
  expect(await openPanels(page)).toEqual(['data-panel']);
  await page.getByRole('button', { name: 'Collapse DATA LAYERS' }).press('Enter');
  await page.getByRole('button', { name: 'Expand DISPLAY' }).click();
  await page.getByRole('button', { name: 'Expand VISUAL PRESETS' }).press('Enter');
  await page.getByRole('button', { name: 'Keep VISUAL PRESETS open' }).click();
  // The other panels stand between these.
  await page.waitForURL(/&ui=c\.c\.0_c\.p\.1[^&]*_d\.c\.1[^&]*_p\.c\.0/);

  await page.reload();
  await untilReady(page);
  expect(await openPanels(page)).toEqual(['pp-toggles', 'control-panel']);
  await page.goto('about:blank');
  await page.goto(journey.url);
  await untilReady(page);
  expect(await openPanels(page)).toEqual(['pp-toggles']);
  await page.context().close();
});

test('a pinch on a panel does not enlarge the page, which the globe would then fill for good', async () => {
  const { page } = await journey.open(FROM_FAR, {
    viewport: { width: 390, height: 700 },
    hasTouch: true,
    isMobile: true,
  });
  await untilReady(page);
  await page.getByText('DATA LAYERS').tap();
  expect(await openPanels(page)).toEqual(['data-panel']);

  const fingers = await page.context().newCDPSession(page);
  const { x, y } = (await page.locator('#data-panel').boundingBox())!;
  for (const apart of [20, 40, 60, 80, 100]) {
    const touchPoints = [-apart, apart].map((offset, id) => ({ id, x: x + 195 + offset, y: y + 60 }));
    await fingers.send('Input.dispatchTouchEvent', { type: apart === 20 ? 'touchStart' : 'touchMove', touchPoints });
  }
  await fingers.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  await page.evaluate(() => new Promise(requestAnimationFrame));
  expect(await page.evaluate(() => visualViewport!.scale)).toBe(1);
  await page.context().close();
});
