import type { DetectionRequest } from '../../data/layerHooks.ts';

/** At most `maxCount` items at equal steps; the seed chooses where the steps begin. */
export function evenSample<Item>(items: readonly Item[], { maxCount, seed = 0 }: DetectionRequest = {}): Item[] {
  const limit = Math.max(1, Math.floor(maxCount ?? items.length));
  const stride = Math.max(1, Math.ceil(items.length / limit));
  const sample: Item[] = [];
  for (let i = Math.abs(Math.floor(seed)) % stride; i < items.length; i += stride) sample.push(items[i]!);
  return sample;
}
