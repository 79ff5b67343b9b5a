import type { Speaker } from '../widget/voiceControl.ts';

/** Below these levels a bar stays down. A room is noisier than the assistant's line. */
const USER_LEVEL_FLOOR = 0.12;
const ASSISTANT_LEVEL_FLOOR = 0.04;
const FFT_SIZE = 64;

/** The widget's level meter: the microphone, or the assistant while it speaks. */
export class VoiceVisualizer {
  speaker: Speaker = 'idle';
  readonly #bars: readonly HTMLElement[];
  readonly #bins = new Uint8Array(FFT_SIZE / 2);
  #context: AudioContext | null = null;
  #user: Tap | null = null;
  #assistant: Tap | null = null;
  #frame = 0;

  constructor(bars: readonly HTMLElement[]) {
    this.#bars = bars;
  }

  startVoiceVisualizer(stream: MediaStream): void {
    this.stopVoiceVisualizer();
    try {
      this.#context = new AudioContext();
      this.#context.resume().catch(() => {});
      this.#user = tap(this.#context, stream);
      this.#draw();
    } catch {
      this.stopVoiceVisualizer(); // the call works without a meter
    }
  }

  startAssistantVoiceVisualizer(stream: MediaStream): void {
    this.#assistant?.source.disconnect();
    this.#assistant = this.#context && tap(this.#context, stream);
  }

  stopVoiceVisualizer(): void {
    this.speaker = 'idle';
    if (!this.#context) return;
    cancelAnimationFrame(this.#frame);
    this.#context.close().catch(() => {});
    this.#context = this.#user = this.#assistant = null;
    for (const { style } of this.#bars) {
      style.removeProperty('--audio-level');
      style.removeProperty('--audio-opacity');
    }
  }

  readonly #draw = (): void => {
    const isAssistant = this.speaker === 'ai';
    const bars = this.#bars;
    this.#bins.fill(0);
    (isAssistant ? this.#assistant : this.#user)?.analyser.getByteFrequencyData(this.#bins);
    for (let bar = 0; bar < bars.length; bar++) {
      const level = barLevel(this.#bins, bar, bars.length, isAssistant ? ASSISTANT_LEVEL_FLOOR : USER_LEVEL_FLOOR);
      bars[bar]!.style.setProperty('--audio-level', `${Math.round(5 + level * 29)}px`);
      bars[bar]!.style.setProperty('--audio-opacity', (0.5 + level * 0.5).toFixed(2));
    }
    this.#frame = requestAnimationFrame(this.#draw);
  };
}

type Tap = ReturnType<typeof tap>;

function tap(context: AudioContext, stream: MediaStream) {
  const analyser = new AnalyserNode(context, { fftSize: FFT_SIZE, smoothingTimeConstant: 0.72 });
  const source = context.createMediaStreamSource(stream);
  source.connect(analyser);
  return { source, analyser };
}

/** From 0 to 1, over this bar's share of the frequency bins. */
function barLevel(bins: Uint8Array, bar: number, barCount: number, floor: number): number {
  const start = Math.floor((bar * bins.length) / barCount);
  const end = Math.max(start + 1, Math.floor(((bar + 1) * bins.length) / barCount));
  let sum = 0;
  for (let bin = start; bin < end; bin++) sum += bins[bin]!;
  const level = Math.min(1, sum / (end - start) / 190);
  return level <= floor ? 0 : ((level - floor) / (1 - floor)) ** 0.72;
}
