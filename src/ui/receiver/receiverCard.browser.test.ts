import { expect, onTestFinished, test, vi } from 'vitest';
import { Listeners } from '../../lib/listeners.ts';
import { SdrReceiver } from '../../sdr/sdrReceiver.ts';
import { createFakeDongle } from '../../sdr/testing/fakeDongle.ts';
import markup from './receiverCard.html?raw';
import { LocalSdrControls } from './receiverCard.ts';

test('local FM and internet radio stop each other', async () => {
  document.body.innerHTML = markup;
  const dongle = createFakeDongle();
  const receiver = new SdrReceiver({
    webUsb: { getDevices: async () => [dongle], requestDevice: async () => dongle },
    createAudio: () => ({ start: async () => true, post() {}, close: async () => {} }),
    startWorker: () => ({ onmessage: null, onerror: null, postMessage() {}, terminate() {} }),
  });
  const states = new Listeners<{ audioState: string }>('radio');
  const stopPlayback = vi.fn(() => states.publish({ audioState: 'idle' }));
  const card = new LocalSdrControls({
    receiver,
    radio: { subscribe: (listener) => states.add(listener), stopPlayback },
    actions: { isLocalAdsbEnabled: () => false, setLocalAdsbEnabled() {}, scheduleLayout() {} },
  });
  onTestFinished(() => {
    card.destroy();
    return receiver.destroy();
  });
  const status = expect.poll(() => document.getElementById('sdr-status')!.textContent, { timeout: 30_000 });

  states.publish({ audioState: 'playing' });
  document.getElementById('sdr-connect-btn')!.click();
  expect(stopPlayback).toHaveBeenCalledOnce();
  await status.toContain('Receiving broadcast FM');
  states.publish({ audioState: 'loading' });
  await status.toBe('Local FM stopped: internet radio started');
  expect(dongle.opened).toBe(false);
});
