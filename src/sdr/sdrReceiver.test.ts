/*
 * Drives the whole receiver against a simulated dongle and simulated audio, and judges it by what
 * is heard, by the dongle's frequency and by the state. Each test builds its own receiver with
 * createTestReceiver, then changes or breaks the dongle, the picker or the audio through the
 * handles that come with it. Reports arrive some time after the call that caused them, so the
 * tests wait for a condition rather than for a fixed time.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { SdrReceiver } from './sdrReceiver.ts';
import { createFakeDongle } from './testing/fakeDongle.ts';
import { burstOf, TEST_FRAMES } from './testing/testFrames.ts';
import { createTestReceiver } from './testing/testReceiver.ts';

vi.setConfig({ testTimeout: 30_000 });
const until = (condition: () => unknown) => vi.waitUntil(condition, { timeout: 20_000, interval: 10 });

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

/** By counting how often the last 0.1 s cross zero upwards. */
async function toneHzOf(audio: { heard: number[] }): Promise<number> {
  await until(() => audio.heard.length > 7_000);
  const last = audio.heard.slice(-4_800);
  // 100 upward crossings in 4,800 samples make 1,000 Hz, so one crossing more or less shifts the
  // result by 10 Hz. The first sample has no predecessor and is not counted.
  return 10 * last.filter((sample, k) => sample >= 0 && last[k - 1]! < 0).length;
}

test('a station comes out as its tone, and seeks find the neighbours although the worker lags', async () => {
  const { receiver, dongle, audio } = createTestReceiver({ workerLagMs: 60 });
  dongle.stations = [
    { frequencyHz: 98_500_000, toneHz: 1_000 },
    { frequencyHz: 101_300_000, toneHz: 2_000 },
  ];
  expect(await receiver.connect()).toBe(true);
  expect(await toneHzOf(audio)).toBeCloseTo(1_000, -2);

  // Not awaited, so that the volume changes in the middle of the seek: the receiver keeps the 0.5
  // but stays silent until the seek ends.
  const seeking = receiver.seekFm(1);
  receiver.setVolume(0.5);
  expect(audio.volume).toBe(0);
  expect(await seeking).toMatchObject({ frequency: 101_300_000 });
  expect(receiver.getState().seekMessage).toMatch(/^Found 101\.3 MHz · \d+\.\d dB$/);
  expect(audio.volume).toBe(0.5);
  expect(await toneHzOf(audio)).toBeCloseTo(2_000, -2);

  expect(await receiver.seekFm(1)).toBeNull();
  expect(receiver.getState().seekMessage).toBe('No FM signal found');
  expect(dongle.centreHz()).toBeCloseTo(101_300_000, -3);

  dongle.stations.push({ frequencyHz: 87_700_000, toneHz: 500 });
  // A frequency beyond the band is pulled to its upper end, and the new message clears the line
  // left by the seek.
  await receiver.tuneFm(120e6);
  expect(receiver.getState()).toMatchObject({ message: 'Tuned to 108.0 MHz FM', seekMessage: '' });
  expect(await receiver.seekFm(-1)).toMatchObject({ frequency: 101_300_000 });
});

test('a seek announces no station that it could not tune to', async () => {
  const { receiver, dongle } = createTestReceiver();
  dongle.stations = [{ frequencyHz: 99_000_000, toneHz: 1_000 }];
  await receiver.connect();
  receiver.subscribe(({ seekMessage }) => {
    // Set only now, so that the connection succeeds and the seek's own tuning is what fails.
    if (seekMessage.startsWith('Scanning')) dongle.fault = 'refuses commands';
  });
  expect(await receiver.seekFm(1)).toBeNull();
  expect(receiver.getState()).toMatchObject({ status: 'error', seeking: false, seekMessage: '' });
});

test('hears aircraft on 1090 MHz, and does not claim FM after a switch that failed', async () => {
  const { receiver, dongle, audio } = createTestReceiver();
  dongle.bursts = [TEST_FRAMES.identification, TEST_FRAMES.odd, TEST_FRAMES.even].map(burstOf);
  await receiver.connect('adsb');
  // The odd and even frames together give one aircraft its position, and the identification comes
  // from another: three messages, two aircraft heard, one positioned.
  await until(() => receiver.getState().decodedMessages === 3);
  expect(receiver.getState()).toMatchObject({
    gain: 28,
    deviceLabel: 'Simulated dongle',
    aircraftHeard: 2,
    aircraftPositioned: 1,
    aircraft: [{ callsign: 'KLM1023' }, { icao: '40621d', altitudeFt: 38_000, lat: expect.closeTo(52.2572, 3) }],
  });

  // The switch fails before the dongle is touched. The mode then reads FM while the dongle is
  // still on 1090 MHz, so tuning tries the switch again and seeking gives up at once.
  audio.runs = false;
  expect([await receiver.setMode('fm'), await receiver.tuneFm(100e6), await receiver.seekFm()]).toEqual([
    false,
    false,
    null,
  ]);
  expect(receiver.getState().message).toBe('Browser audio is suspended; select FM again to resume it');
  expect(dongle.centreHz()).toBeCloseTo(1090e6, -4);
  audio.runs = true;
  expect(await receiver.tuneFm(99.96e6)).toBe(true);
  expect(dongle.centreHz()).toBeCloseTo(100e6, -3);
});

test.each([
  ['claimed', 'Could not connect to the RTL-SDR stick. Are you using it in another application?'],
  ['other tuner', 'Sorry, your USB dongle has an unsupported tuner chip.'],
  ['unplugged', 'No RTL-SDR device selected'],
] as const)('a dongle that is %s at the start is told plainly, and left closed', async (fault, message) => {
  const { receiver, dongle } = createTestReceiver();
  dongle.fault = fault;
  expect(await receiver.connect()).toBe(false);
  expect(receiver.getState()).toMatchObject({ connected: false, status: 'error', message });
  expect(dongle.opened).toBe(false);
  dongle.fault = null;
  expect(await receiver.connect()).toBe(true);
});

test.each(['unplugged', 'hangs'] as const)('a dongle that %s during a seek can be connected again', async (fault) => {
  // The stall limit is what notices a dongle that hangs, and the short close timeout keeps its
  // release from waiting long.
  const { receiver, dongle } = createTestReceiver({ readStallMs: 1_500, closeTimeoutMs: 100 });
  await receiver.connect();
  dongle.fault = fault;
  void receiver.seekFm();
  await until(() => !dongle.opened);
  const message = 'RTL-SDR sample stream stopped';
  expect(receiver.getState()).toMatchObject({ connected: false, status: 'error', message, seekMessage: '' });
  dongle.fault = null;
  expect(await receiver.connect()).toBe(true);
  // The count went back to 0 with the connection, so anything above it means that new samples
  // reach the worker.
  await until(() => receiver.getState().workerBlocks > 0);
});

test('a failed worker closes the dongle, and the next connection gets a new one', async () => {
  const { receiver, dongle, workers } = createTestReceiver();
  await receiver.connect();
  workers[0]!.onerror!.call(workers[0] as Worker, { message: 'out of memory' } as ErrorEvent);
  await until(() => !dongle.opened);
  expect(receiver.getState()).toMatchObject({ connected: false, message: 'SDR decoder worker failed' });
  await receiver.connect();
  expect(workers).toHaveLength(2);
});

test('a picker that answers after its connection was overtaken neither opens nor closes the dongle', async () => {
  const { receiver, dongle, usb } = createTestReceiver({ closeTimeoutMs: 20 });
  let answer: (() => void) | undefined;
  usb.pick = () => new Promise((resolve) => (answer = () => resolve(dongle)));
  const first = receiver.connect();
  await until(() => answer);
  await receiver.stop();
  // Lets the second connection do without the picker, whose answer to the first is still open.
  usb.permitted = [dongle];
  expect(await receiver.connect()).toBe(true);
  answer!();
  expect(await first).toBe(false);
  expect([dongle.opened, receiver.getState().status]).toEqual([true, 'streaming']);
});

test('each mode gets the dongle named for it, until the user picks another', async () => {
  const { receiver, dongle, usb } = createTestReceiver();
  const second = createFakeDongle('Stick ADS-B 1090');
  usb.permitted = [second, dongle];
  const opened = () => [dongle.opened, second.opened];
  await receiver.connect('fm');
  expect(opened()).toEqual([true, false]);
  await receiver.setMode('adsb');
  expect(opened()).toEqual([false, true]);
  await receiver.changeDevice();
  await receiver.stop();
  await receiver.connect();
  // The mode is still ADS-B, and the name alone would lead to the second dongle, but the user's
  // pick counts for more.
  expect(opened()).toEqual([true, false]);
});

test('gains go to the nearest step and are remembered for each mode', async () => {
  const { receiver, storage } = createTestReceiver();
  const taken = await Promise.all([' AUTO ', 28.7, 0.45, 60, '', 'loud'].map((value) => receiver.setGain(value)));
  // 28.7 lies 0.7 from the step 28 and 1.0 from 29.7. What cannot be read gives null and leaves
  // the remembered gain alone, so 49.6 is the last one kept for FM.
  expect(taken).toEqual(['auto', 28, 0, 49.6, null, null]);
  await receiver.setGain('30', { mode: 'adsb' });
  const next = new SdrReceiver({ storage, webUsb: null });
  expect([next.getState().gain, next.getGain('adsb')]).toEqual([49.6, 29.7]);
  expect([await next.connect(), next.getState().message]).toEqual([false, 'WebUSB requires desktop Chrome or Edge']);
});
