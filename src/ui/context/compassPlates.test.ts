import { expect, test } from 'vitest';
import { arrangePlates } from './compassPlates.ts';

test('plates of contacts in one direction move apart, and one without room is left out', () => {
  const plate = { x: 100, y: 100, w: 150, h: 36 };
  const heading = { x: 120, y: 150, w: 60, h: 16 };
  const tops = (count: number, taken = [heading]) =>
    arrangePlates(new Array(count).fill(plate), taken, 400).map((placed) => placed?.y ?? null);

  expect(tops(3, [])).toEqual([100, 140, 60]);
  expect(tops(4)).toEqual([100, 60, 180, 20]);
  expect(tops(5)[4]).toBeNull();
});
