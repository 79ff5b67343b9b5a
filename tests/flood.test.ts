import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Journey, startJourney, untilReady } from './journey.ts';

let journey: Journey;
beforeAll(async () => {
  journey = await startJourney();
});
afterAll(() => journey.end());

test('the flood works from its own panel, closes without a trace, and comes back in its scene', async () => {
  const { page, errors } = await journey.open('/', { viewport: { width: 800, height: 500 } });
  await untilReady(page);
  const panel = page.locator('#bhote-koshi-event-panel');
  const title = () => expect.poll(() => panel.locator('[data-role=beat-title]').textContent(), { timeout: 30_000 });
  const drawn = () =>
    page.evaluate(() => {
      const { scene, imageryLayers } = window.__zelmora!.viewer;
      const pictures = Array.from({ length: imageryLayers.length }, (_, i) => imageryLayers.get(i)).filter(
        (each) => each.splitDirection,
      );
      return { lines: scene.groundPrimitives.length, pictures: pictures.length };
    });
  const before = await drawn();

  await page.evaluate(() =>
    window.__zelmora!.dataManager.setEnabled('bhote-koshi-2026', true, { origin: 'share-restore' }),
  );
  expect(await panel.innerText()).toContain('PLACEHOLDER IMAGERY');
  expect(await drawn()).toEqual({ lines: before.lines + 2, pictures: 2 });
  await panel.locator('[data-role=progress]').fill('270');
  await title().toBe('Timure');
  await panel.locator('[data-role=split]').fill('25');
  expect(await page.locator('.bhote-koshi-split-handle').getAttribute('aria-valuenow')).toBe('25');

  await panel.locator('[data-action=close]').dispatchEvent('click');
  await panel.waitFor({ state: 'detached' });
  expect(await drawn()).toEqual(before);

  await page.evaluate(() => {
    const director = window.__zelmora!.sceneDirector!;
    return director.seekScene(director.findSceneByQuery('Nepal')!.id, 1);
  });
  await title().toBe('Final view');
  // This server has no 3D tiles and no pack of regions, which the page asks for in passing.
  expect(errors.filter((text) => !text.startsWith('Failed to load resource'))).toEqual([]);
});
