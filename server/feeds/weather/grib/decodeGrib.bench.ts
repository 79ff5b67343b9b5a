import { bench, describe } from 'vitest';
import { writeGrib } from '../../../../world/drawing/grib.ts';
import { decodeGrib } from './decodeGrib.ts';

describe('a global field of 1440 × 721 values', () => {
  const message = writeGrib(
    { step: 0.25, firstLongitude: 180 },
    { min: -200, decimals: 2 },
    (lon, lat) => (lon - lat) / 9,
  );

  bench('floor: 16-bit numbers into floats', () => {
    const view = new DataView(message.buffer, message.byteOffset);
    const values = new Float32Array(1440 * 721);
    for (let i = 0; i < values.length; i++) values[i] = (view.getUint16(2 * i) - 20_000) / 100;
  });

  bench('decoded', () => void decodeGrib(message));
});
