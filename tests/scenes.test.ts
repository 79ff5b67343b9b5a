import { afterAll, beforeAll, expect, test } from 'vitest';
import type {} from '../src/start/steps/annotations.ts';
import type {} from '../src/start/steps/scenes.ts';
import { type Journey, lookDownOn, startJourney, untilReady, type Visit } from './journey.ts';

const MARKS = [{ type: 'pin', latitude: 30.27, longitude: -97.745, label: 'From a <b>link</b>' }];
const SLOW = { timeout: 60_000 };

let journey: Journey;
let visit: Visit;

beforeAll(async () => {
  journey = await startJourney();
  const address = `/#v=2&lat=30.2672&lon=-97.7431&alt=30000&heading=0&pitch=-90&an=${encodeURIComponent(JSON.stringify(MARKS))}`;
  visit = await journey.open(address, { viewport: { width: 800, height: 601 }, hasTouch: true });
  await untilReady(visit.page);
});
afterAll(() => journey.end());

const press = (selector: string) => visit.page.locator(selector).first().dispatchEvent('click');
const status = () => visit.page.locator('#scene-status').textContent();

test('a link brings its marks, and mouse and finger draw more', async () => {
  const { page } = visit;
  const marks = () =>
    page.evaluate(() =>
      window.__zlmAnnotations!.list().map(({ type, ring, path }) => `${type} ${(ring ?? path ?? []).length}`),
    );
  await expect.poll(() => page.locator('.zlm-anno-text').allTextContents(), SLOW).toEqual(['From a <b>link</b>']);

  await press('#draw-toggle');
  for (const [x, y] of [
    [360, 200],
    [450, 210],
    [420, 280],
  ] as const)
    await page.mouse.click(x, y);
  await page.keyboard.press('Enter');
  await press('#draw-mode-row [value=line]');
  for (const x of [360, 450]) await page.touchscreen.tap(x, 300);
  await page.keyboard.press('Enter');
  await expect.poll(marks, SLOW).toEqual(['pin 0', 'area 4', 'route 2']);

  await press('#draw-clear');
  await page.keyboard.press('Escape');
  expect(await marks()).toEqual([]);
  expect(await page.evaluate(() => window.__zlmDrawTool!.diagnostics().pointerOwner)).toBeNull();
});

test('captured shots survive export and import, play as they were, and stop by the runtime line', async () => {
  const { page, errors } = visit;
  page.on('dialog', (dialog) => dialog.accept('Film'));
  await press('#scene-new-btn');
  for (const [lat, style, hasQuakes] of [
    [30, 'noir', true],
    [31, 'normal', false],
  ] as const) {
    await lookDownOn(page, { lat, lon: -97, heightM: 900_000 });
    await page.evaluate(
      async ({ style, hasQuakes }) => {
        window.__zelmora!.styleManager.setStyle(style);
        await window.__zelmora!.dataManager.setEnabled('earthquakes', hasQuakes);
      },
      { style, hasQuakes },
    );
    await press('#scene-capture-btn');
  }
  expect(await status()).toBe('Captured: Film / Shot 2');
  const [download] = await Promise.all([page.waitForEvent('download'), press('#scene-export-btn')]);
  await press('#scene-delete-btn');

  await page.setInputFiles('#scene-import-file', await download.path());
  await press('[data-director-apply-import]');
  await expect.poll(status, SLOW).toMatch(/^Imported/);
  await page.locator('#scene-select').selectOption({ label: 'Film' }, { force: true });

  // The run is stopped from inside the page, so that a slow machine can't miss its first shot.
  const seen = await page.evaluate(async () => {
    const { sceneDirector, styleManager, dataManager } = window.__zelmora!;
    const stop = document.getElementById('scene-runtime-stop')!;
    let seen: unknown;
    sceneDirector.subscribe(({ change }) => {
      if (change?.type !== 'run-event' || change.event !== 'shot_end') return;
      const canStop = stop.checkVisibility() && !document.getElementById('left-panel-stack')!.checkVisibility();
      // A film doesn't wait long: on a slow machine the layer may still be on its way.
      seen = [styleManager.getVisualState().style, dataManager.isEffectivelyEnabled('earthquakes'), canStop];
      stop.click();
    });
    await sceneDirector.startScene();
    return seen;
  });
  expect(seen).toEqual(['noir', true, true]);
  expect(await status()).toBe('Stopped');
  expect(await page.locator('#left-panel-stack').isVisible()).toBe(true);
  expect(errors.filter((text) => !text.startsWith('Failed to load resource'))).toEqual([]);
});
