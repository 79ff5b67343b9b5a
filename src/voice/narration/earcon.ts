const EARCON_INTERVAL_S = 1.1;
const EARCON_GAIN = 0.035;

/** A soft two-tone blip that repeats while the user waits. */
export class Earcon {
  readonly #isMicrophoneMuted: () => boolean;
  #context: AudioContext | null = null;
  #timer: ReturnType<typeof setInterval> | undefined;

  constructor(isMicrophoneMuted: () => boolean) {
    this.#isMicrophoneMuted = isMicrophoneMuted;
  }

  /** An open microphone could take the blip for speech. */
  get available(): boolean {
    return this.#isMicrophoneMuted();
  }

  start(): void {
    if (this.#timer !== undefined || typeof AudioContext !== 'function') return;
    this.#context ??= new AudioContext();
    const context = this.#context;
    context.resume().catch(() => {});
    blip(context);
    this.#timer = setInterval(blip, EARCON_INTERVAL_S * 1000, context);
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  dispose(): void {
    this.stop();
    this.#context?.close().catch(() => {});
    this.#context = null;
  }
}

function blip(context: AudioContext): void {
  tone(context, 880, context.currentTime + 0.01);
  tone(context, 1320, context.currentTime + 0.1);
}

function tone(context: AudioContext, frequency: number, startS: number): void {
  const oscillator = new OscillatorNode(context, { frequency });
  const volume = new GainNode(context);
  volume.gain
    .setValueAtTime(0, startS)
    .linearRampToValueAtTime(EARCON_GAIN, startS + 0.012)
    .exponentialRampToValueAtTime(0.0001, startS + 0.09);
  oscillator.connect(volume).connect(context.destination);
  oscillator.start(startS);
  oscillator.stop(startS + 0.1);
}
