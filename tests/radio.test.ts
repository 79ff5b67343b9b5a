import { expect, onTestFinished, test } from 'vitest';
import { silence, startJourney, untilReady } from './journey.ts';

const PATIENCE = { timeout: 30_000, interval: 250 };

test('a click on a station plays it, the dial tunes by keys and pointer, and a dead stream says so', async () => {
  const journey = await startJourney();
  onTestFinished(journey.end);
  const { page } = await journey.open('/#v=2&lat=-31.95224&lon=115.8614&alt=300000&pitch=-90&l=r', {
    viewport: { width: 900, height: 620 },
  });
  await page.route('https://radio.example/*', (route) =>
    route.request().url().endsWith('/1.mp3')
      ? route.abort()
      : route.fulfill({ body: silence(), contentType: 'audio/wav' }),
  );
  await untilReady(page);
  const status = () => page.locator('#radio-playback-state').textContent();
  const channel = () => page.locator('#radio-tuner-value').textContent();

  await expect.poll(() => page.mouse.click(450, 310).then(status), PATIENCE).toMatch(/^(Connecting|Playing)/);
  await expect.poll(status, PATIENCE).toMatch(/^Playing .*Perth/);
  const playButton = page.locator('#radio-play-btn');
  const isInSight = (button: Element) => {
    const { x, y, width, height } = button.getBoundingClientRect();
    return document.elementFromPoint(x + width / 2, y + height / 2) === button;
  };
  await expect.poll(() => playButton.evaluate(isInSight), PATIENCE).toBe(true);
  await expect.poll(() => journey.world.getRequests()['radio-browser'], PATIENCE).toBe(2);

  const dial = page.locator('#radio-tuner-slider');
  await dial.press('Home');
  await dial.press('ArrowRight');
  expect(await channel()).toBe('CH 02 / 750');
  await expect.poll(status, PATIENCE).toMatch(/^Broadcaster stream .* static indicates no broadcaster audio$/);

  await dial.click();
  await expect.poll(status, PATIENCE).toMatch(/^Playing [^·]*$/);
  expect(await channel()).toMatch(/^CH 3[78]\d /);
});
