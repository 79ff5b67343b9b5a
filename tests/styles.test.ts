import type { Page } from 'playwright';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Journey, startJourney, untilReady, type Visit } from './journey.ts';

const VIEW = 'v=2&lat=20&lon=0&alt=30000000&heading=0&pitch=-90';
const SETTINGS =
  'style=crt&bloom=1&sharpen=1&bi=10&bv=2&si=70&hud=operator&hv=1&dm=SPARSE&dd=0&da=weighted&kf=20&ko=30&sc=1&scf=40&sce=97';

let journey: Journey;
let visit: Visit;
let page: Page;

beforeAll(async () => {
  journey = await startJourney();
  visit = await journey.open(`/#${VIEW}&${SETTINGS}&sp=p.300`, { viewport: { width: 480, height: 360 } });
  page = visit.page;
  await untilReady(page);
});

afterAll(() => journey?.end());

const linkFields = () => page.evaluate(() => Object.fromEntries(new URLSearchParams(location.hash.slice(1))));
// Without a key, the server refuses the token for 3D tiles.
const pageErrors = () => visit.errors.filter((error) => !error.includes('503'));
const poll = <T>(read: () => Promise<T>) => expect.poll(read, { timeout: 60_000 });

test('every setting of a link stands, and is written back', async () => {
  // The page adds the map when it writes the address.
  await poll(linkFields).toMatchObject({
    ...Object.fromEntries(new URLSearchParams(SETTINGS)),
    map: expect.anything(),
  });
  const { styleParams } = await page.evaluate(() => window.__zelmora!.styleManager.getVisualState());
  expect(styleParams.retro).toEqual({ pixelation: 3, distortion: 0, instability: 0.42 });
  expect((await linkFields()).sp).toContain('p.300');
});

test('every style is drawn, and back in Normal the globe comes to rest', async () => {
  for (const [index, style] of ['surveillance', 'thermal', 'anime', 'noir', 'snow'].entries()) {
    await page.keyboard.press(String(index + 3));
    await page.waitForFunction((name) => {
      const stages = window.__zelmora!.viewer.scene.postProcessStages;
      const stage = Array.from({ length: stages.length }, (_, at) => stages.get(at)).find((each) => each.name === name);
      return stage?.ready && stage.uniforms.intensity === 1;
    }, `zelmora_${style}`);
  }
  await page.keyboard.press('1');
  // Longer than the HUD's clock, its dot and its readouts take to tick.
  const framesIn = (ms: number) =>
    new Promise<number>((resolve) => {
      let frames = 0;
      window.__zelmora!.viewer.scene.postRender.addEventListener(() => frames++);
      setTimeout(() => resolve(frames), ms);
    });
  await poll(() => page.evaluate(framesIn, 2000)).toBe(0);
  expect(pageErrors()).toEqual([]);
});

test('the sonar tints a contact in the built page', async () => {
  await page.evaluate(() => {
    const { viewer, styleManager } = window.__zelmora!;
    styleManager.setDetection({ enabled: false });
    const color = { red: 0, green: 1, blue: 0, alpha: 1 } as never;
    const position = viewer.camera.pickEllipsoid({ x: 240, y: 180 } as never);
    viewer.entities.add({ position, point: { pixelSize: 60, color, disableDepthTestDistance: Infinity } });
    viewer.scene.requestRender();
  });
  const redAtCentre = async () => {
    const picture = await page.screenshot({ clip: { x: 236, y: 172, width: 2, height: 2 } });
    return (await sharp(picture).raw().toBuffer())[0]!;
  };
  await page.addStyleTag({ content: 'body > :not(#globe-container) { opacity: 0 !important }' });
  await poll(redAtCentre).toBeLessThan(10);

  await page.evaluate(() =>
    window.__zelmora!.styleManager.applyVisualState({ hud: { variant: 'cyber', visible: true } }),
  );
  await poll(redAtCentre).toBeGreaterThan(100);
  expect(await page.evaluate(() => document.documentElement.dataset.cyberSonarGpu)).toBe('supported');
  expect(pageErrors()).toEqual([]);
});
