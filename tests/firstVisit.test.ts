import type { Page } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type Journey, startJourney, untilReady } from './journey.ts';

/** A small window keeps the drawing quick where no graphics card helps. */
const WINDOW = { viewport: { width: 600, height: 400 } };
const LIMIT = { timeout: 400_000 };

let journey: Journey;
let page: Page;

beforeAll(async () => {
  journey = await startJourney();
});
afterEach(() => page.context().close());
afterAll(() => journey?.end());

/** How many frames the globe draws in a while. */
const countFrames = () =>
  page.evaluate(async () => {
    let frames = 0;
    const stop = window.__zelmora!.viewer.scene.postRender.addEventListener(() => frames++);
    await new Promise((resolve) => setTimeout(resolve, 3000));
    stop();
    return frames;
  });
const untilFrames = (drawn: boolean) =>
  expect.poll(async () => (await countFrames()) > 0, { timeout: 180_000 }).toBe(drawn);
const height = () => page.evaluate(() => window.__zelmora!.styleManager.getCameraState()!.alt);

test('a newcomer sinks towards the first city; the globe rests when nothing moves', LIMIT, async () => {
  ({ page } = await journey.open('/', WINDOW));
  await untilReady(page);
  expect(await page.locator('.loader-status').textContent()).toBe('Flying to Austin, TX...');
  await expect.poll(height, { timeout: 180_000 }).toBeLessThan(700);

  await page.getByRole('button', { name: 'Reset to full globe view' }).click();
  await expect.poll(height, { timeout: 60_000 }).toBeGreaterThan(17_000_000);
  await untilFrames(false);
  const flights = page.getByRole('button', { name: /^Live Flights/ });
  if (!(await flights.isVisible())) await page.getByRole('button', { name: 'Expand DATA LAYERS' }).click();
  await flights.click();
  await untilFrames(true);
  await flights.click();
  await untilFrames(false);
});

test('the view returns after the device took the graphics away', LIMIT, async () => {
  ({ page } = await journey.open('/#lat=47&lon=8&alt=9000000&pitch=-90', WINDOW));
  await untilReady(page);
  await expect.poll(height, { timeout: 60_000 }).toBeCloseTo(9_000_000, -3);
  const reload = page.waitForEvent('load', { timeout: 60_000 });
  await page.evaluate(() => {
    const context = window.__zelmora!.viewer.canvas.getContext('webgl2')!;
    context.getExtension('WEBGL_lose_context')!.loseContext();
  });
  await page.getByRole('alert').getByText('Bringing the globe back').waitFor();
  await reload;
  await untilReady(page);
  await expect.poll(height, { timeout: 60_000 }).toBeCloseTo(9_000_000, -3);
});

test('with every outside host silent there is a globe, and a word on what is missing', LIMIT, async () => {
  const services = Object.keys(journey.world.getRequests());
  for (const service of services) journey.world.setFault(service, { kind: 'hang' });
  try {
    ({ page } = await journey.open('/#lat=47&lon=8&alt=9000000&pitch=-90', WINDOW));
    await untilReady(page);
    await page.getByRole('button', { name: 'Expand VISUAL PRESETS' }).click();
    await page.getByText(/^No connection .+ built-in map/).waitFor({ timeout: 60_000 });
    await untilFrames(false);
  } finally {
    for (const service of services) journey.world.setFault(service, null);
  }
});

test('without 3D graphics the page says so, and nothing else can be reached', LIMIT, async () => {
  ({ page } = await journey.open('/logo.svg', WINDOW));
  await page.addInitScript(() => {
    HTMLCanvasElement.prototype.getContext = () => null;
  });
  await page.goto(journey.url);
  await page.getByText(/^Error: .+hardware acceleration/).waitFor({ timeout: 60_000 });
  await page.keyboard.press('Tab');
  expect(await page.evaluate(() => document.activeElement === document.body)).toBe(true);
});
