import { expect, test } from 'vitest';
import { flapTextAt, planSplitFlap } from './splitFlap.ts';

test('only what changes turns, from left to right, and never for long', () => {
  const plan = planSplitFlap('LOADING LIVE DATA', 'LOAD COMPLETE')!;
  expect(plan.durationMs).toBe(502);
  expect(plan.cells.slice(3, 6).map(({ delayMs }) => delayMs)).toEqual([null, 0, 26]);
  expect(planSplitFlap('a'.repeat(30), 'b'.repeat(30))!.durationMs).toBe(620);
  expect(planSplitFlap('🛰 ON', '🛩 ON')!.cells).toHaveLength(4);
  expect(planSplitFlap('SAME', 'SAME')).toBeNull();
});

test('a change on the way shows both texts', () => {
  const plan = planSplitFlap('AAAAA', 'BBB')!;
  expect([0, 95, 95 + 26, 95 + 4 * 26].map((elapsed) => flapTextAt(plan, elapsed))).toEqual([
    'AAAAA',
    'BAAAA',
    'BBAAA',
    'BBB  ',
  ]);
});
