import { VectorTile } from '@mapbox/vector-tile';
import Pbf from 'pbf';
import { bench, describe } from 'vitest';
import { encodeTestTile } from '../../../../app/vectorTiles/testing/testTile.ts';
import { decodeCoverageTile } from './decodeCoverageTile.ts';
import { buildLines } from './sequenceLines.ts';

describe('a dense coverage tile: 666 sequences of 40 points', () => {
  const bytes = encodeTestTile({
    sequence: Array.from({ length: 666 }, (_, index) => ({
      type: 'line',
      properties: { id: `sequence-${index}`, captured_at: index, is_pano: index % 3 === 0 },
      parts: [Array.from({ length: 40 }, (_, step) => [step * 100, index * 6 + (step % 3)] as const)],
    })),
  });

  bench('floor: the tile decoded', () => {
    const layer = new VectorTile(new Pbf(bytes)).layers.sequence!;
    for (let index = 0; index < layer.length; index++) layer.feature(index).toGeoJSON(3251, 6258, 14);
  });
  bench('decoded and turned into lines', () => {
    buildLines(decodeCoverageTile(bytes, { z: 14, x: 3251, y: 6258 }).sequences, null);
  });
});
