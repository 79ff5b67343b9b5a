import { expect, test } from 'vitest';
import { createReplaceableSource } from './replaceableSource.ts';

test('drops an answer that a swap overtook, and an old release leaves the new implementation', async () => {
  const { source, configure } = createReplaceableSource({ ask: async () => 1 }, ['ask'], 'Tide service');
  const overtaken = source.ask();
  const releaseOld = configure({ ask: async () => 2 });
  await expect(overtaken).rejects.toMatchObject({ name: 'AbortError', message: 'Tide service was replaced' });
  const release = configure({ ask: async () => 3 });
  releaseOld();
  expect(await source.ask()).toBe(3);
  release();
  expect(() => source.ask()).toThrow('Tide service is not configured');
});
