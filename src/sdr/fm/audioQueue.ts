import { AUDIO_RATE } from '../tunerSettings.ts';

export const AUDIO_PROCESSOR_NAME = 'zlm-sdr-audio-player';

export type AudioMessage =
  { type: 'samples'; samples: Float32Array<ArrayBuffer> } | { type: 'volume'; value: number } | { type: 'clear' };

/** Blocks come through the page's thread, which stalls for a frame now and then. */
const PREFILL_SAMPLES = 0.12 * AUDIO_RATE;
/** The dongle's clock is not the sound card's: what piles up beyond this is dropped. */
const CAPACITY_SAMPLES = 0.5 * AUDIO_RATE;

/** Holds FM audio until the sound card asks for it. When it runs dry, it is silent until it has filled up again. */
export class AudioQueue {
  readonly #ring = new Float32Array(CAPACITY_SAMPLES);
  #start = 0;
  #length = 0;
  #isPlaying = false;
  #volume = 0;

  receive(message: AudioMessage): void {
    if (message.type === 'volume') this.#volume = message.value;
    else if (message.type === 'clear') this.#keepNewest(0);
    else for (const sample of message.samples) this.#push(sample);
  }

  playInto(output: Float32Array): void {
    this.#isPlaying = this.#length >= (this.#isPlaying ? output.length : PREFILL_SAMPLES);
    if (!this.#isPlaying) {
      output.fill(0);
      return;
    }
    for (let k = 0; k < output.length; k++)
      output[k] = this.#ring[(this.#start + k) % CAPACITY_SAMPLES]! * this.#volume;
    this.#keepNewest(this.#length - output.length);
  }

  #push(sample: number): void {
    if (this.#length === CAPACITY_SAMPLES) this.#keepNewest(PREFILL_SAMPLES);
    this.#ring[(this.#start + this.#length++) % CAPACITY_SAMPLES] = sample;
  }

  #keepNewest(count: number): void {
    this.#start = (this.#start + this.#length - count) % CAPACITY_SAMPLES;
    this.#length = count;
  }
}
