import { afterAll, beforeAll, expect, test } from 'vitest';
import type { RadioLayer } from '../src/layers/radio/radioLayer.ts';
import type {} from '../src/voice/mountVoice.ts';
import type { VoiceDirections } from '../world/services/voice/voiceCalls.ts';
import type { VoicePeer } from '../world/services/voice/voicePeer.ts';
import { type Journey, silence, startJourney, untilReady, type Visit } from './journey.ts';

const PATIENCE = { timeout: 40_000, interval: 200 };

let journey: Journey;
let page: Visit['page'];

beforeAll(async () => {
  journey = await startJourney();
  ({ page } = await journey.open('/#v=2&lat=40&lon=-20&alt=9000000&pitch=-90', {
    viewport: { width: 900, height: 601 },
    permissions: ['microphone'],
  }));
  await untilReady(page);
});
afterAll(() => journey.end());

async function direct(directions: VoiceDirections = {}): Promise<VoicePeer['record']> {
  const response = await fetch(`${journey.world.url}/openai/script`, {
    method: 'POST',
    body: JSON.stringify(directions),
  });
  return response.json() as Promise<VoicePeer['record']>;
}

const text = (name: string) => () => page.locator(`#zlm-voice-${name}`).textContent();
const widget = (attribute: string) => () => page.locator('#zlm-voice-control').getAttribute(attribute);
const receivedTypes = async () => (await direct()).received.map(({ type }) => type);

test('a spoken request moves the globe, is answered aloud and priced, and a hang-up is told', async () => {
  const calls = [
    { name: 'fly_to_location', arguments: { locationId: 'paris' } },
    { name: 'set_layer_visibility', arguments: { layerId: 'ais-live-vessels', enabled: true } },
  ];
  await direct({ turns: [{ heard: 'Fly to Paris and show the ships.', calls, say: 'Flying to Paris.' }] });
  await page.click('#zlm-voice-button');
  await expect.poll(text('card-assistant-text'), PATIENCE).toBe('Flying to Paris.');
  expect(await text('card-user-text')()).toBe('Fly to Paris and show the ships.');
  expect(await page.locator('.zlm-voice-card-step[data-status="done"]').count()).toBe(2);
  expect(await page.evaluate(() => window.__zelmora!.dataManager.isEnabled('ais-live-vessels'))).toBe(true);
  const latitude = () =>
    page.evaluate(() => (window.__zelmora!.viewer.camera.positionCartographic.latitude * 180) / Math.PI);
  await expect.poll(latitude, PATIENCE).toBeCloseTo(48.85, 0);

  const energyHeard = () =>
    page.evaluate(async () => {
      const stats = await window.__zlmVoiceCommands!.connection.pc!.getStats();
      return [...stats.values()].find(({ type }) => type === 'inbound-rtp')?.totalAudioEnergy;
    });
  await expect.poll(energyHeard, PATIENCE).toBeGreaterThan(0.001);
  expect(await text('cost-value')()).toMatch(/^~\$0\.0[1-9]$/);

  const microphone = await page.evaluateHandle(() => window.__zlmVoiceCommands!.connection.stream!);
  await direct({ end: 'hangUp' });
  await expect.poll(text('error-detail'), PATIENCE).toContain('Realtime data channel');
  expect(await microphone.evaluate((stream) => stream.active)).toBe(false);
  expect(await page.locator('audio[data-zlm-realtime-audio]').count()).toBe(0);
  expect(await page.evaluate(() => JSON.stringify([localStorage, sessionStorage]))).not.toContain('ek_');
});

test('holding Space talks and interrupts, but not while one types', async () => {
  await direct({ turns: [{ heard: 'Tell me a story.', say: 'Once upon a time.', speakMs: 120_000 }] });
  await page.keyboard.down('Space');
  await expect.poll(text('card-assistant-text'), PATIENCE).toBe('Once upon a time.');
  await page.keyboard.up('Space');
  expect([await text('detail')(), await widget('data-microphone')()]).toEqual(['Hold Space to talk', 'muted']);

  await page.evaluate(() => document.body.appendChild(document.createElement('textarea')).focus());
  await page.keyboard.down('Space');
  expect(await page.evaluate(() => window.__zlmVoiceCommands!.input.spaceKeyHeld)).toBe(false);
  await page.keyboard.up('Space');
  expect(await page.evaluate(() => (document.activeElement as HTMLTextAreaElement).value)).toBe(' ');
  await page.evaluate(() => document.activeElement!.remove());

  await page.keyboard.down('Space');
  await expect.poll(receivedTypes, PATIENCE).toContain('output_audio_buffer.clear');
  expect(await widget('data-microphone')()).toBe('active');
  await page.keyboard.up('Space');

  await page.click('#zlm-voice-button');
  expect(await text('status')()).toBe('OFF');
  await expect.poll(async () => (await direct()).isOpen, PATIENCE).toBe(false);
});

test('"play the radio and turn on the ships" ends with both', async () => {
  await page.route('https://radio.example/*', (route) => route.fulfill({ body: silence(), contentType: 'audio/wav' }));
  await page.evaluate(() => window.__zelmora!.dataManager.setEnabled('ais-live-vessels', false, { origin: 'user' }));
  const calls = [
    { name: 'control_radio', arguments: { action: 'play' } },
    { name: 'set_layer_visibility', arguments: { layerId: 'ais-live-vessels', enabled: true } },
  ];
  await direct({ turns: [{ heard: 'Play the radio and turn on the ships.', calls, say: 'Turning on the radio.' }] });
  await page.click('#zlm-voice-button');
  const outcome = () =>
    page.evaluate(() => {
      const { dataManager, voiceCommands } = window.__zelmora!;
      const radio = dataManager.layers.get('radio')!.module as RadioLayer;
      return [radio.getUIState().audioState, dataManager.isEnabled('ais-live-vessels'), voiceCommands.status];
    });
  await expect.poll(outcome, PATIENCE).toEqual(['playing', true, 'idle']);
  await page.evaluate(() => window.__zelmora!.dataManager.setEnabled('radio', false, { origin: 'user' }));
});

test("this machine's ChatGPT account pays for a call, whose price nobody knows, until the key is back", async () => {
  async function choose(name: string, answer: string): Promise<void> {
    await page.getByRole('button', { name: 'Project keys' }).click();
    await page.getByRole('button', { name }).click();
    await page.getByText(answer).waitFor();
    await page.keyboard.press('Escape');
  }
  await choose('USE CHATGPT OAUTH', 'ChatGPT OAuth selected for cloud voice.');
  await direct({ turns: [{ heard: 'Hello.', say: 'Hello.' }] });
  await page.click('#zlm-voice-button');
  const counts = () => page.locator('#zlm-voice-cost-value').getAttribute('title');
  await expect.poll(counts, PATIENCE).toMatch(/^ChatGPT OAuth session: 1 response/);
  expect(await text('cost-value')()).toBe('COST UNKNOWN');
  await page.click('#zlm-voice-button');
  await choose('USE API KEY', 'Cloud voice will use OPENAI_API_KEY on the next session.');
});

test('a call that goes on in the cockpit can be seen, priced and ended there', async () => {
  await direct({ turns: [{ heard: 'Hello.', say: 'Hello.' }] });
  await page.click('#zlm-voice-button');
  await expect.poll(text('cost-value'), PATIENCE).toMatch(/^~\$0\.0[1-9]$/);
  const run = (name: string, args: object) =>
    page.evaluate(([tool, given]) => window.__zelmora!.voiceCommands.runner(tool, given), [name, args] as const);
  const nearest = await run('select_nearest_aircraft', { layerId: 'flights', locationId: 'london' });
  expect(nearest).toMatchObject({ ok: true });
  expect(await run('control_cockpit', { action: 'enter' })).toMatchObject({ ok: true });
  const isSeen = (name: string) => page.locator(`#zlm-voice-${name}`).isVisible();
  expect([await isSeen('button'), await isSeen('cost-value'), await text('status')()]).toEqual([
    true,
    true,
    'LISTENING',
  ]);
  await page.click('#zlm-voice-button');
  await expect.poll(async () => (await direct()).isOpen, PATIENCE).toBe(false);
  expect(await isSeen('button')).toBe(false);
});
