import { expect, test } from 'vitest';
import { BoundedCandidateHeap, overlayCohortHash } from './candidateHeap.ts';
import {
  acquireAlpha,
  appendTransitBracket,
  composeLabel,
  formatFlightLevel,
  formatKnots,
  measureLabelCard,
  measureTrackLabel,
  nearFarScale,
} from './labelKit.ts';

test('contacts name their height and speed', () => {
  expect([10_000, 300, 0, Number.NaN].map(formatFlightLevel)).toEqual(['FL328', 'FL010', '', '']);
  expect([12.6, -3].map(formatKnots)).toEqual(['13 kn', '']);
  expect(composeLabel({ id: 'A'.repeat(20), klass: ' B789 ', metric: 'FL370' })).toEqual({
    primary: 'A'.repeat(18),
    secondary: 'B789 · FL370',
  });
});

test('boxes fit their monospace texts', () => {
  expect(measureTrackLabel('ABCD', '', 6)).toMatchObject({ w: 37, hasMicro: false });
  expect(measureTrackLabel('ABCD', '12345', 6)).toMatchObject({ w: 70, microX: 37 });
  expect(measureLabelCard('ABCD', 'ABCDEF', 6)).toMatchObject({ w: 49, h: 30, subBase: 23 });
});

test('scales and fades hold their ends', () => {
  expect([500, 3000, 9000].map((distance) => nearFarScale(distance, 1000, 3, 5000, 1))).toEqual([3, 2, 1]);
  expect([acquireAlpha(1000, 1100, 400), acquireAlpha(1000, 1100, 0), acquireAlpha(1000, 900, 400)]).toEqual([
    0.25, 1, 0,
  ]);
});

test('brackets lie on pixel centres', () => {
  const points: number[][] = [];
  const note = (x: number, y: number) => void points.push([x, y]);
  appendTransitBracket({ moveTo: note, lineTo: note } as unknown as CanvasPath, 100.2, 50.8, 5, 30);
  expect(points.slice(0, 3)).toEqual([
    [95.5, 24.5],
    [95.5, 20.5],
    [99.5, 20.5],
  ]);
});

test('of a crowd the heap keeps what is on show, then the best', () => {
  const heap = new BoundedCandidateHeap<ReturnType<typeof ranked>>(3);
  for (let index = 0; index < 50; index += 1) heap.consider(ranked((index * 7) % 50), index === 3);
  expect(heap.values().map(({ cohortPriority }) => cohortPriority)).toEqual([21, 49, 48]);
  expect([overlayCohortHash('flights', 'abc123'), overlayCohortHash('a', 'b')]).toEqual([1744384, 284404690]);
});

function ranked(priority: number) {
  return { cohortPriority: priority, cohortBand: 0, cohortHash: 0, cohortSourceId: String(priority) };
}
