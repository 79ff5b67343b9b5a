/**
 * Loops a short stretch of random noise through a band-pass filter and a gain. `start` builds the
 * chain silent, `setVolume` makes it heard, and `stop` drops the chain but keeps the context
 * suspended for the next `start`.
 */
const LOOP_S = 0.75;
const RAMP_S = 0.025;

/** The soft hiss between two stations. Where the browser has no audio graph, tuning is silent. */
export function createTuningStatic() {
  let context: AudioContext | null = null;
  let hiss: { readonly source: AudioBufferSourceNode; readonly gain: GainNode } | null = null;

  return {
    /** Call it within the user's gesture. It begins silent. */
    start(): void {
      if (typeof AudioContext === 'undefined') return;
      context ??= new AudioContext();
      context.resume().catch(() => {});
      // A second start only wakes the context; the running noise stays.
      if (hiss) return;
      const buffer = context.createBuffer(1, Math.floor(LOOP_S * context.sampleRate), context.sampleRate);
      buffer.copyToChannel(
        Float32Array.from({ length: buffer.length }, () => 2 * Math.random() - 1),
        0,
      );
      hiss = {
        source: new AudioBufferSourceNode(context, { buffer, loop: true }),
        gain: new GainNode(context, { gain: 0 }),
      };
      const band = new BiquadFilterNode(context, { type: 'bandpass', frequency: 1_650, Q: 0.55 });
      hiss.source.connect(band).connect(hiss.gain).connect(context.destination);
      hiss.source.start();
    },
    /** By the user's volume; 0 is silence. */
    setVolume(volume: number): void {
      if (!context || !hiss) return;
      const { gain } = hiss.gain;
      const now = context.currentTime;
      // Pins the present level before the ramp, so that a change midway doesn't jump and click.
      // The level is capped: volume 0.5 gives 0.015, while 0.8 would give 0.024 and is held at
      // 0.018.
      gain
        .cancelScheduledValues(now)
        .setValueAtTime(gain.value, now)
        .linearRampToValueAtTime(Math.min(0.018, 0.03 * volume), now + RAMP_S);
    },
    stop(): void {
      if (!hiss) return;
      // A source node can be started only once, so the next `start` needs a new one.
      hiss.source.stop();
      hiss.gain.disconnect();
      hiss = null;
      context?.suspend().catch(() => {});
    },
    close(): void {
      context?.close().catch(() => {});
      [context, hiss] = [null, null];
    },
  };
}
