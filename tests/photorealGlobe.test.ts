import { generateKeyPairSync } from 'node:crypto';
import { rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Response } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Journey, startJourney, untilReady } from './journey.ts';

const HOUR_MS = 3_600_000;
const FROM_FAR = '/#lat=30&lon=-97&alt=9000000&pitch=-90';
const WINDOW = { viewport: { width: 600, height: 400 } };

const accountFile = join(tmpdir(), `zelmora-account-${process.pid}.json`);
let journey: Journey;

beforeAll(async () => {
  const { privateKey } = generateKeyPairSync('rsa', {
    modulusLength: 2048,
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  });
  writeFileSync(accountFile, JSON.stringify({ client_email: 'tiles@own.example', private_key: privateKey }));
  journey = await startJourney({ ZLM_GOOGLE_TILES_ACCOUNT: accountFile });
});
afterAll(async () => {
  await journey?.end();
  rmSync(accountFile, { force: true });
});

test("the 3D tiles come by the server's account, also after its token has run out", async () => {
  const { page } = await journey.open(FROM_FAR, WINDOW);
  await untilReady(page);
  expect(await page.evaluate(() => window.__zelmora!.mapStackController.getActiveId())).toBe('photoreal');
  await page.waitForFunction(() => window.__zelmora!.viewer.scene.skyAtmosphere!.show); // comes with the first tile

  journey.world.clock.jump(2 * HOUR_MS);
  const tile = (status: number) => (answer: Response) =>
    answer.url().includes('/google-tiles/') && answer.status() === status;
  const renewed = page.waitForResponse(tile(401)).then(() => page.waitForResponse(tile(200)));
  await page.evaluate(() => window.__zelmora!.styleManager.applyCameraState({ lat: 48, lon: 10, alt: 2_000_000 }, 0.2));
  await renewed;
  expect(journey.world.getRequests()['google-oauth']).toBe(2);
  await page.context().close();
});

test('without the tiles there is a globe, and the reason', async () => {
  journey.world.setFault('google-tiles', { kind: 'refuse', status: 403 });
  const { page } = await journey.open(FROM_FAR, WINDOW);
  await untilReady(page);
  await page.getByRole('button', { name: 'Expand VISUAL PRESETS' }).click();
  await page.getByRole('button', { name: /^Google 3D unavailable: .*403/ }).waitFor();
  expect(await page.evaluate(() => window.__zelmora!.viewer.scene.globe.show)).toBe(true);
});
