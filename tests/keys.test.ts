import type { Locator, Page } from 'playwright';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { PROVIDER_KEY_NAMES } from '../contract/keySetupCore.ts';
import { type Journey, startJourney, untilReady } from './journey.ts';

const FROM_FAR = '/#lat=30&lon=-97&alt=9000000&pitch=-90';

let journey: Journey;
/** Whatever the server and the browser's console say. */
const said: string[] = [];

beforeAll(async () => {
  vi.spyOn(console, 'log').mockImplementation((line) => void said.push(String(line)));
  // The simulated Earth brings keys of its own; all but OpenSky's are taken away.
  journey = await startJourney(
    Object.fromEntries(PROVIDER_KEY_NAMES.filter((name) => !name.startsWith('OPENSKY')).map((name) => [name, ''])),
  );
});
afterAll(async () => {
  await journey?.end();
  vi.restoreAllMocks();
});

async function open(options: Parameters<Journey['open']>[1]): Promise<Page> {
  const { page } = await journey.open(FROM_FAR, options);
  page.on('console', (message) => said.push(message.text()));
  await untilReady(page);
  return page;
}

const activeMap = (page: Page) => page.evaluate(() => window.__zelmora!.mapStackController.getActiveId());

test('a Google key is tried and saved by keyboard, and brings the 3D tiles', async () => {
  const page = await open({ viewport: { width: 800, height: 601 } });
  const walkTo = async (target: Locator, key = 'Tab') => {
    for (let steps = 0; steps < 80; steps++) {
      if (await target.evaluate((node) => node === document.activeElement)) return;
      await page.keyboard.press(key);
    }
    throw new Error('The keyboard does not lead there.');
  };
  expect(await activeMap(page)).not.toBe('photoreal');
  await walkTo(page.getByRole('button', { name: 'System configuration and API keys' }));
  await page.keyboard.press('Enter');

  const card = page.locator('#card-GOOGLE_MAPS_API_KEY');
  for (const [key, answer] of [
    ['wrong-secret', '✕ Google Maps Error: API key not valid.'],
    ['unreachable', '✕ Connection test failed:'],
    ['simulated', '✓ Google 3D Tiles API key is valid!'],
  ] as const) {
    await walkTo(card.getByRole('textbox'), key === 'wrong-secret' ? 'Tab' : 'Shift+Tab');
    await page.keyboard.press('ControlOrMeta+A');
    await page.keyboard.type(key);
    await walkTo(card.getByRole('button', { name: 'Test' }));
    await page.keyboard.press('Enter');
    await card.getByText(answer).waitFor();
  }

  page.once('dialog', (question) => question.accept());
  const reloaded = page.waitForEvent('load');
  await walkTo(page.getByRole('button', { name: 'Save & Apply' }), 'Shift+Tab');
  await page.keyboard.press('Enter');
  await reloaded;
  await untilReady(page);
  expect(await activeMap(page)).toBe('photoreal');

  journey.world.setFault('google-tiles', { kind: 'nonsense' });
  await page.evaluate(() => window.__zelmora!.styleManager.applyCameraState({ lat: -30, lon: 100, alt: 2e6 }, 0.2));
  await vi.waitFor(() => expect(said.join()).toContain('Some 3D tiles could not be loaded'), 60_000);
  expect(page.url() + said.join()).not.toMatch(/secret|key=/);
  await page.context().close();
});

test("the server's keys are saved by finger, and the page comes back with them", async () => {
  const page = await open({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true });
  await page.getByRole('button', { name: 'Project keys: POWER UP · 9 KEYS WAITING' }).tap();
  await page.getByRole('textbox', { name: 'FIRMS_MAP_KEY' }).fill('fire-secret');
  const reloaded = page.waitForEvent('load');
  await page.getByRole('button', { name: 'SAVE KEYS' }).tap();
  await page.getByText('Saved to your local .env.').waitFor();
  await reloaded;
  await untilReady(page);
  await page.getByRole('button', { name: 'Project keys: POWER UP · 8 KEYS WAITING' }).tap();
  expect(await page.getByRole('textbox', { name: 'FIRMS_MAP_KEY' }).getAttribute('placeholder')).toMatch(/saved/);
  expect(page.url() + said.join() + (await page.content())).not.toMatch(/secret/);
});
