import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { HUD_VARIANTS } from '../contract/localTools/vocabulary.ts';
import { type Journey, startJourney, untilReady } from './journey.ts';
import { findAccessibilityFaults, findLayoutFaults } from './pageAudit.ts';

const PATIENCE = { timeout: 30_000 };
const LIMIT = { timeout: 240_000 };
const LAYERS_WITH_PANELS = ['cctv', 'weather-radar', 'recent-imagery', 'street-level', 'radio'];
const COLUMN_PANELS = [
  'data-panel',
  'scene-panel',
  'pp-toggles',
  'cctv-panel',
  'weather-panel',
  'recent-imagery-panel',
  'street-level-panel',
  'global-context-panel',
];
const TRAYS = ['location-bar', 'control-panel'];

let journey: Journey;
let page: Page;

beforeAll(async () => {
  journey = await startJourney();
  ({ page } = await journey.open('/#v=2&lat=30.27&lon=-97.74&alt=60000&pitch=-90', {
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    reducedMotion: 'reduce',
  }));
  await untilReady(page);
  await page.locator('#zlm-voice-button').waitFor();
  await page.evaluate(async (ids) => {
    const { viewer, dataManager } = window.__zelmora!;
    viewer.resolutionScale = 0.1;
    await Promise.all(ids.map((id) => dataManager.setEnabled(id, true, { origin: 'user' })));
    viewer.useDefaultRenderLoop = false;
  }, LAYERS_WITH_PANELS);
  await page.addStyleTag({ content: 'canvas { visibility: hidden }' });
  await openOnly();
}, LIMIT.timeout);
afterAll(() => journey?.end());

const openOnly = (...ids: string[]) =>
  page.evaluate((ids) => {
    const { styleManager } = window.__zelmora!;
    for (const { id } of document.querySelectorAll('[data-panel-id]')) styleManager.setPanelCollapsed(id, true);
    for (const id of ids) styleManager.setPanelCollapsed(id, false, { explicit: true });
  }, ids);

const expectNoLayoutFaults = (message: string) =>
  expect.poll(() => findLayoutFaults(page), { ...PATIENCE, message }).toEqual([]);

test('on a phone a finger opens each panel, a key closes it, and axe-core finds nothing serious', LIMIT, async () => {
  await expectNoLayoutFaults('all closed');
  for (const id of [...COLUMN_PANELS, ...TRAYS]) {
    const button = page.locator(`[data-collapse-target="${id}"], [data-dock-toggle-target="${id}"]`);
    await button.tap();
    expect(await button.getAttribute('aria-expanded'), id).toBe('true');
    if (id === 'recent-imagery-panel') {
      await page.locator('[data-action-id=use-view]').tap();
      await page.locator('.ri-card').first().waitFor();
    }
    await expectNoLayoutFaults(id);
    expect(await findAccessibilityFaults(page), id).toEqual([]);
    await button.press('Escape');
    expect(await button.getAttribute('aria-expanded'), id).toBe('false');
  }
});

test('the voice card and the compact radio leave the row of panels within reach', LIMIT, async () => {
  await page.locator('#context-radio-toggle-btn').tap();
  await page.locator('#context-radio-mini').waitFor();
  await expectNoLayoutFaults('compact radio');
  await page.locator('#context-radio-mini-close-btn').tap();
  // The card stays for the tests below.
  await page.evaluate(() => document.getElementById('zlm-voice-card')!.removeAttribute('hidden'));
  await expectNoLayoutFaults('voice card');
});

test.for([
  [1024, 768],
  [1440, 900],
  [3840, 2160],
] as const)('at %i × %i nothing covers anything else, in any layout of the HUD', LIMIT, async ([width, height]) => {
  await page.setViewportSize({ width, height });
  for (const variant of HUD_VARIANTS) {
    await page.evaluate((variant) => window.__zelmora!.styleManager.setHudLayout(variant), variant);
    for (const panels of [
      [],
      ['data-panel', 'pp-toggles', 'location-bar'],
      ['scene-panel', 'radio-panel', 'control-panel'],
      COLUMN_PANELS,
    ]) {
      await openOnly(...panels);
      await expectNoLayoutFaults(`${variant}: ${panels}`);
    }
    await openOnly();
    await page.locator('#context-radio-toggle-btn').dispatchEvent('click');
    await page.locator('#context-radio-mini').waitFor();
    await expectNoLayoutFaults(`${variant}: compact radio`);
    await page.locator('#context-radio-mini-close-btn').dispatchEvent('click');
  }
});

test('on a low page the closed panels step aside for an open one', async () => {
  await page.setViewportSize({ width: 800, height: 600 });
  await openOnly('pp-toggles');
  await expect
    .poll(async () => (await page.locator('#pp-toggles').boundingBox())!.height, PATIENCE)
    .toBeGreaterThan(139);
});
