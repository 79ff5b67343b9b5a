import type { Page } from 'playwright';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { StreetLevelLayer } from '../src/layers/imagery/street/streetLevelLayer.ts';
import { photosAround } from '../world/earth/streetPhotos.ts';
import { type Journey, lookDownOn, startJourney, untilReady } from './journey.ts';

const PATIENCE = { timeout: 60_000, interval: 250 };
const WINDOW = { width: 800, height: 601 };
const PHOTO = photosAround(30.27, -97.74)[50]!;

let journey: Journey;
let page: Page;
const asked: string[] = [];

beforeAll(async () => {
  journey = await startJourney();
  ({ page } = await journey.open(`/#v=2&lat=${PHOTO.lat}&lon=${PHOTO.lon}&alt=900&pitch=-90`, { viewport: WINDOW }));
  page.on('request', (request) => asked.push(request.url()));
  await untilReady(page);
});
afterAll(() => journey?.end());

const turn = (id: string, on: boolean) =>
  page.evaluate(([id, on]) => window.__zelmora!.dataManager.setEnabled(id, on, { origin: 'user' }), [id, on] as const);

const streetState = () =>
  page.evaluate(() =>
    (window.__zelmora!.dataManager.layers.get('street-level')!.module as StreetLevelLayer).getUIState(),
  );

/** Clicks the middle of the globe until that has the effect, since the engine takes some frames to draw a thing. */
const clickMiddleUntil = (isDone: (state: Awaited<ReturnType<typeof streetState>>) => boolean) =>
  expect
    .poll(async () => {
      if (isDone(await streetState())) return true;
      await page.mouse.click(WINDOW.width / 2, WINDOW.height / 2);
      return false;
    }, PATIENCE)
    .toBe(true);

test('a line leads to its photographs, which can be stepped through and enlarged', async () => {
  expect(
    await page.evaluate('performance.getEntriesByType("resource").some((r) => /viewerLibrary/.test(r.name))'),
  ).toBe(false);
  await turn('street-level', true);
  await clickMiddleUntil(({ sequence }) => sequence.images > 0 && !sequence.loading);
  await clickMiddleUntil(({ street }) => street.open);
  await expect
    .poll(async () => (await streetState()).street, PATIENCE)
    .toMatchObject({ imageId: String(PHOTO.id), loading: false });
  expect(asked.some((url) => url.includes('viewerLibrary'))).toBe(true);

  await page.locator('#sl-viewer .mapillary-sequence-step-next').click();
  await expect.poll(async () => (await streetState()).street.imageId, PATIENCE).toBe(String(PHOTO.id + 1));

  await page.locator('#sl-viewer-expand').click();
  await page.keyboard.press('Shift+Tab');
  expect(await page.locator('[role=dialog] :focus').count()).toBe(1);
  await page.keyboard.press('Escape');
  expect(await page.locator('#street-level-panel #sl-viewer-expand:focus').count()).toBe(1);
  await page.mouse.move(5, 5); // a panel doesn't close under the pointer
  await turn('street-level', false);
  await page.locator('#street-level-panel.collapsed').waitFor();
});

test('a dragged box gets its days; one is swiped against the map, exported, and kept in the link', async () => {
  await lookDownOn(page, { ...PHOTO, heightM: 60_000 });
  await turn('recent-imagery', true);
  await page.locator('[data-action-id=select-box]').click();
  await page.mouse.move(340, 200);
  await page.mouse.down();
  await page.mouse.move(440, 280);
  await page.mouse.up();
  await page.locator('.ri-card.preview img:visible').waitFor();

  await page.locator('#ri-strip').press('s');
  await page.locator('#ri-mode [value=basemap]').click();
  await page.locator('.recent-imagery-split-handle').press('Shift+ArrowLeft');
  expect(await page.evaluate(() => window.__zelmora!.viewer.scene.splitPosition)).toBeCloseTo(0.45);
  await expect.poll(() => page.url(), PATIENCE).toMatch(/[SL]20\d{6}.*45/);

  const download = page.waitForEvent('download');
  await page.locator('[data-action-id=export-a]').click();
  expect(await sharp(await (await download).path()).metadata()).toMatchObject({ format: 'png', width: 1024 });
});
