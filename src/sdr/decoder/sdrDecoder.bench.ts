import { bench } from 'vitest';
import { BLOCK_SAMPLES } from '../sdrReceiver.ts';
import { burstOf, TEST_FRAMES } from '../testing/testFrames.ts';
import { SDR_MODE_PRESETS } from '../tunerSettings.ts';
import { createSdrDecoder } from './sdrDecoder.ts';

// A block lasts 16 ms, and each decoder should need a tenth of that. Loud noise passes for a preamble most often.
const block = Uint8Array.from({ length: 2 * BLOCK_SAMPLES }, () => 128 + 20 * (Math.random() - Math.random()));
for (const [index, hex] of Object.values(TEST_FRAMES).entries()) block.set(burstOf(hex), 10_000 * index);

bench('floor: read a block', () => {
  let sum = 0;
  for (let k = 0; k < block.length; k++) sum += block[k]!;
  if (sum === 0) throw new Error('The block is empty');
});

for (const mode of ['fm', 'adsb'] as const) {
  const decode = createSdrDecoder({ post() {} });
  decode({ type: 'configure', mode, sampleRate: SDR_MODE_PRESETS[mode].sampleRate, location: null, tuning: 0 });
  bench(`a block of 16 ms: ${mode}`, () => decode({ type: 'samples', buffer: block.buffer }));
}
