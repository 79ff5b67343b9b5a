import { bench, describe } from 'vitest';
import { ANALYST_RECORD_CAP } from './recordSource.ts';
import { createTestAnalyst } from './testing/testAnalyst.ts';

const flights = Array.from({ length: ANALYST_RECORD_CAP }, (_, i) => ({
  id: i.toString(16),
  lat: (i % 1600) / 10 - 80,
  lon: (i % 3599) / 10 - 180,
  altitudeM: (i * 7919) % 12_000,
  speedMps: ((i * 104_729) % 300_007) / 1000,
}));
const { ask } = createTestAnalyst({ flights });

function plainPass(records: typeof flights) {
  const high = [];
  let fastest = records[0]!;
  for (const record of records) {
    if (record.altitudeM <= 3048) continue;
    high.push(record);
    if (record.speedMps > fastest.speedMps) fastest = record;
  }
  return [high, fastest];
}

describe('the ten fastest above 10,000 ft, of 250,000 aircraft', () => {
  bench('one plain pass', () => void plainPass(flights));
  bench('floor: that pass with the 12 pauses in which the globe draws', async () => {
    plainPass(flights);
    for (let i = 0; i < 12; i++) await new Promise((resolve) => setTimeout(resolve));
  });
  bench('the analyst query', async () => {
    await ask({
      scope: { kind: 'anywhere' },
      filters: [{ field: 'altitudeM (ft)', op: 'gt', value: 10_000 }],
      sortBy: 'speedMps',
    });
  });
});
