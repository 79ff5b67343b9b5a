import { onTestFinished } from 'vitest';
import type { SafeStorage } from '../../lib/storage.ts';
import type { DecoderWorker } from '../decoder/decoderLink.ts';
import { createSdrDecoder } from '../decoder/sdrDecoder.ts';
import type { AudioMessage } from '../fm/audioQueue.ts';
import { SdrReceiver, type SdrReceiverOptions } from '../sdrReceiver.ts';
import type { UsbDevice } from '../usb/driver.ts';
import { createFakeDongle } from './fakeDongle.ts';

/** The real receiver, driver and decoder over a fake dongle, without threads or a sound card. */
export function createTestReceiver({
  workerLagMs = 0,
  ...options
}: SdrReceiverOptions & { workerLagMs?: number } = {}) {
  const dongle = Object.assign(createFakeDongle(), { blockMs: 1 });
  const usb = {
    permitted: [] as UsbDevice[],
    pick: async (): Promise<UsbDevice> => dongle,
    getDevices: async () => usb.permitted,
    async requestDevice() {
      const picked = await usb.pick();
      usb.permitted.push(picked);
      return picked;
    },
  };
  const stored = new Map<string, string>();
  const storage: SafeStorage = {
    read: (key) => stored.get(key) ?? null,
    write: (key, value) => Boolean(stored.set(key, value)),
    remove: (key) => stored.delete(key),
  };
  const audio = { runs: true, volume: 0, heard: [] as number[] };
  const post = (message: AudioMessage) => {
    if (message.type === 'volume') audio.volume = message.value;
    else if (message.type === 'clear') audio.heard = [];
    else audio.heard.push(...message.samples);
  };
  const workers: DecoderWorker[] = [];

  function startWorker(): DecoderWorker {
    const decode = createSdrDecoder({
      now: options.now,
      post: (data) => setTimeout(() => worker.onmessage?.call(worker as Worker, { data } as MessageEvent), workerLagMs),
    });
    const worker: DecoderWorker = { onmessage: null, onerror: null, postMessage: decode, terminate() {} };
    workers.push(worker);
    return worker;
  }

  const createAudio = () => ({ start: async () => audio.runs, post, close: async () => {} });
  const receiver = new SdrReceiver({ webUsb: usb, storage, startWorker, createAudio, ...options });
  onTestFinished(() => receiver.destroy());
  return { receiver, dongle, usb, storage, audio, workers };
}
