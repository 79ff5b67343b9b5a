import { bench, describe } from 'vitest';
import { parseFireDetections } from './fireDetections.ts';
import { FireIndex } from './fireIndex.ts';

describe('200,000 fires', () => {
  const rows = Array.from({ length: 200_000 }, (_, i) => ({
    lat: 40 * Math.sin(i),
    lon: 60 * Math.sin(i * 1.7),
    frp: Math.round(1 / (0.00002 + ((i * 0.618) % 1) / 200)) / 100,
    confidence: 'nominal',
    brightness: 330,
    daynight: 'D',
    acqDate: '2026-06-21',
    acqTime: String(100 * (i % 24) + (i % 59)),
    instrument: 'VIIRS',
    satellite: 'N20',
  }));
  const index = new FireIndex(parseFireDetections(rows));
  const view = { west: 10, south: 10, east: 12, north: 12, wraps: false };

  bench('floor: one pass that copies each row', () => void rows.map((row) => ({ ...row })));
  bench('a new snapshot: parsed, sorted, into cells and sprites', () => {
    const fires = new FireIndex(parseFireDetections(rows));
    fires.hottestCells(2, null, 1800);
    fires.strongest(view, 3000);
  });
  bench('a new view: cells and sprites chosen', () => {
    index.hottestCells(1, view, 3600);
    index.strongest(view, 3000);
  });
});
