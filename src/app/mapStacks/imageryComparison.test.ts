import { expect, test, vi } from 'vitest';
import { acquireImageryComparison, type ImageryComparisonPolicy } from './imageryComparison.ts';

/** Stacks whose switches end when told. */
function createStacks(activeId: string) {
  let generation = 0;
  const settlers: (() => void)[] = [];
  return {
    getActiveId: () => activeId,
    getSwitchGeneration: () => generation,
    setStack: vi.fn((id: string) => {
      const own = ++generation;
      return new Promise<null>((resolve) => {
        settlers.push(() => {
          if (own === generation) activeId = id;
          resolve(null);
        });
      });
    }),
    settle: () => {
      for (const settle of settlers.splice(0)) settle();
    },
  };
}

test('borrows the flat imagery and gives the tiles back', async () => {
  const stacks = createStacks('photoreal');
  const hold = acquireImageryComparison(stacks, { owner: 'flood', switchPolicy: 'esri-if-photoreal' });
  expect(() => acquireImageryComparison(stacks)).toThrow('Imagery comparison is already held by flood');
  stacks.settle();
  expect(await hold.ready).toEqual({ status: 'ready', activeId: 'esri-imagery' });

  const released = hold.release();
  expect(hold.release()).toBe(released);
  expect(() => acquireImageryComparison(stacks)).toThrow('is still held by flood until its release settles');
  stacks.settle();
  await released;
  expect(stacks.getActiveId()).toBe('photoreal');
  expect(stacks.setStack).toHaveBeenCalledTimes(2);
  acquireImageryComparison(stacks);
});

test("leaves the user's own choice in place", async () => {
  const stacks = createStacks('photoreal');
  const hold = acquireImageryComparison(stacks, { switchPolicy: 'esri' });
  void stacks.setStack('osm');
  stacks.settle();
  expect(await hold.ready).toEqual({ status: 'superseded', activeId: 'osm' });
  await hold.release();
  expect(stacks.getActiveId()).toBe('osm');
  expect(stacks.setStack).toHaveBeenCalledTimes(2);
});

test('switches nothing when the stack already serves, and takes no hold on a mistake', async () => {
  const stacks = createStacks('esri-imagery');
  const wrong = 'sideways' as ImageryComparisonPolicy;
  expect(() => acquireImageryComparison(stacks, { switchPolicy: wrong })).toThrow(
    'Unknown imagery comparison switch policy: sideways',
  );
  for (const switchPolicy of ['esri', 'esri-if-photoreal', 'preserve'] as const) {
    const hold = acquireImageryComparison(stacks, { switchPolicy });
    expect(await hold.ready).toEqual({ status: 'ready', activeId: 'esri-imagery' });
    await hold.release();
  }
  expect(stacks.setStack).not.toHaveBeenCalled();
});
