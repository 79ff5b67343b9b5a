import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createFakeDongle, type FakeDongle } from '../src/sdr/testing/fakeDongle.ts';
import { burstOf, TEST_FRAMES } from '../src/sdr/testing/testFrames.ts';
import { type Journey, startJourney, untilReady } from './journey.ts';

declare const dongle: FakeDongle;
declare const speaker: AnalyserNode;

const PATIENCE = { timeout: 60_000, interval: 100 };

let journey: Journey;
let page: Page;

beforeAll(async () => {
  journey = await startJourney({ ZLM_DECODER_1090_URLS: '', ZLM_DECODER_978_URLS: '' });
  ({ page } = await journey.open('about:blank', { viewport: { width: 800, height: 601 } }));
  // A dongle on USB, and an ear on whatever goes to the loudspeaker.
  await page.addInitScript(`
    globalThis.dongle = (${createFakeDongle})();
    Object.defineProperty(navigator, 'usb', { value: { getDevices: async () => [], requestDevice: async () => dongle } });
    const { connect } = AudioNode.prototype;
    AudioWorkletNode.prototype.connect = function (output) {
      connect.call(this, (globalThis.speaker = new AnalyserNode(this.context, { smoothingTimeConstant: 0 })));
      return connect.call(this, output);
    };`);
  await page.goto(`${journey.url}/#v=2&lat=52.2572&lon=3.9194&alt=300000&pitch=-90`);
  await untilReady(page);
  await page.click('[data-collapse-target="global-context-panel"]');
  await page.click('[data-collapse-target="radio-panel"]');
});
afterAll(() => journey?.end());

const text = (selector: string) => expect.poll(() => page.textContent(selector), PATIENCE);

const loudestToneHz = () =>
  page.evaluate(() => {
    const levels = new Float32Array(speaker.frequencyBinCount);
    speaker.getFloatFrequencyData(levels);
    return Math.round((levels.indexOf(Math.max(...levels)) * speaker.context.sampleRate) / speaker.fftSize / 100) * 100;
  });

test('a station sounds as its tone, seek finds the next, and a pulled plug leaves a working CONNECT', async () => {
  await page.evaluate(() => {
    dongle.stations = [
      { frequencyHz: 98_500_000, toneHz: 1_000 },
      { frequencyHz: 100_300_000, toneHz: 2_000 },
    ];
  });
  await page.click('#sdr-connect-btn');
  await text('#sdr-connection-state').toBe('STREAMING');
  await expect.poll(loudestToneHz, PATIENCE).toBe(1_000);
  await page.click('#sdr-seek-forward-btn');
  await text('#sdr-status').toContain('Found 100.3 MHz');
  await expect.poll(loudestToneHz, PATIENCE).toBe(2_000);

  await page.evaluate(() => Object.assign(dongle, { fault: 'unplugged' }).fault);
  await text('#sdr-status').toBe('RTL-SDR sample stream stopped');
  await page.evaluate(() => Object.assign(dongle, { fault: null }).fault);
  await page.click('#sdr-connect-btn');
  await text('#sdr-connection-state').toBe('STREAMING');
});

test('ADS-B switches the layer on and puts an aircraft on the globe, which a click selects; FM switches it off', async () => {
  await page.click('#sdr-mode-adsb-btn');
  await text('#sdr-connection-state').toBe('0 HEARD');
  const bursts = [TEST_FRAMES.odd, TEST_FRAMES.even].map((hex) => [...burstOf(hex)]);
  await page.evaluate((all) => dongle.bursts.push(...all.map((bytes) => Uint8Array.from(bytes))), bursts);
  const shown = expect.poll(
    () => page.evaluate(() => window.__zelmora!.dataManager.layers.get('local-adsb')!.module.getAnalystRecords!()),
    PATIENCE,
  );
  await shown.toMatchObject([{ icao24: '40621d', lat: expect.closeTo(52.2572, 3), lon: expect.closeTo(3.9194, 3) }]);

  const clickAndAsk = async () => {
    await page.mouse.click(400, 300);
    return page.evaluate('__zlmContextStore.selectedEntityId');
  };
  await expect.poll(clickAndAsk, { ...PATIENCE, interval: 1_000 }).toBe('local-adsb:40621d');

  await page.click('#sdr-mode-fm-btn');
  await text('#sdr-connection-state').toBe('STREAMING');
  await shown.toEqual([]);
});
