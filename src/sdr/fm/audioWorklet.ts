import { AUDIO_PROCESSOR_NAME, AudioQueue } from './audioQueue.ts';

// What the audio thread offers; TypeScript's own libraries lack it.
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;

class SdrAudioPlayer extends AudioWorkletProcessor {
  readonly #queue = new AudioQueue();

  constructor() {
    super();
    this.port.onmessage = ({ data }) => this.#queue.receive(data);
  }

  process(_inputs: Float32Array[][], outputs: Float32Array[][]): boolean {
    this.#queue.playInto(outputs[0]![0]!);
    return true;
  }
}

registerProcessor(AUDIO_PROCESSOR_NAME, SdrAudioPlayer);
