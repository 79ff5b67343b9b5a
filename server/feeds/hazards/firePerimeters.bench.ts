import { bench, describe } from 'vitest';
import { inWorker } from '../../workers/inWorker.ts';
import type * as perimetersWork from './perimetersWork.ts';

describe('80 MiB of perimeters', () => {
  const work = inWorker<typeof perimetersWork>(new URL('./perimetersWork.ts', import.meta.url));
  const ring = Array.from({ length: 2000 }, (_, i) => [-120 + Math.sin(i / 318) / 20, 38 + Math.cos(i / 318) / 20]);
  const feature = JSON.stringify({ geometry: { type: 'Polygon', coordinates: [ring] }, properties: {} });
  const page = Buffer.from(`{"features":[${Array(Math.floor((80 * 1024 ** 2) / feature.length)).fill(feature)}]}`);
  const once = { iterations: 2, time: 0, warmupIterations: 0, warmupTime: 0 };

  bench('floor: parsed', () => void JSON.parse(page.toString()), once);

  bench(
    'regrouped, simplified and packed in the worker',
    async () => {
      await work('packPerimeters', [page]);
    },
    once,
  );
});
