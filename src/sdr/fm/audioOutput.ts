import { withTimeout } from '../../lib/withTimeout.ts';
import { AUDIO_RATE } from '../tunerSettings.ts';
import { AUDIO_PROCESSOR_NAME, type AudioMessage } from './audioQueue.ts';
import workletUrl from './audioWorklet.ts?worker&url';

/** A browser that wants a click first leaves `resume` unanswered. */
const RESUME_TIMEOUT_MS = 3_000;

export interface AudioOutput {
  /** Answers whether audio runs. */
  start(): Promise<boolean>;
  /** Dropped before the first `start`. */
  post(message: AudioMessage): void;
  close(): Promise<void>;
}

export function createAudioOutput(onState: (state: AudioContextState) => void): AudioOutput {
  let context: AudioContext | null = null;
  let loading: Promise<void> | null = null;
  let node: AudioWorkletNode | null = null;

  async function loadPlayer(into: AudioContext): Promise<void> {
    await into.audioWorklet.addModule(workletUrl);
    node = new AudioWorkletNode(into, AUDIO_PROCESSOR_NAME, { numberOfInputs: 0, outputChannelCount: [1] });
    node.connect(into.destination);
  }

  return {
    async start() {
      if (typeof AudioContext === 'undefined') return false;
      context ??= new AudioContext({ sampleRate: AUDIO_RATE, latencyHint: 'interactive' });
      const started = context;
      started.onstatechange = () => onState(started.state);
      loading ??= loadPlayer(started).catch((error: unknown) => {
        loading = null;
        throw error;
      });
      await loading;
      if (started.state !== 'running') await withTimeout(started.resume(), RESUME_TIMEOUT_MS, '').catch(() => {});
      onState(started.state);
      return started.state === 'running';
    },
    post: (message) => node?.port.postMessage(message, message.type === 'samples' ? [message.samples.buffer] : []),
    async close() {
      const closing = context;
      [context, loading, node] = [null, null, null];
      await closing?.close();
    },
  };
}
