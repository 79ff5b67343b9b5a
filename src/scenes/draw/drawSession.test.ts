import { expect, test } from 'vitest';
import { addDrawVertex, type DrawSession, type DrawShape, drawHint } from './drawSession.ts';

test.each<[DrawShape, number[][], string]>([
  [
    'area',
    [
      [0, 0],
      [0, 0],
      [1, 0],
    ],
    'Click 1 more point.',
  ],
  [
    'area',
    [
      [0, 0],
      [1, 1],
      [2, 2],
    ],
    'Those points are in a line',
  ],
  [
    'area',
    [
      [179.999, 0],
      [-179.999, 0],
      [-179.999, 0.001],
    ],
    '1.2 ha · double-click',
  ],
  [
    'line',
    [
      [0, 0],
      [0.004, 0],
    ],
    '445 m · double-click',
  ],
  [
    'line',
    Array.from({ length: 600 }, (_, index) => [index / 100, 0]),
    '568 km · double-click or Enter to finish, Backspace undoes, Esc cancels. · 512-point limit reached',
  ],
])('the hint for %s %#', (shape, points, hint) => {
  const session: DrawSession = { shape, vertices: [] };
  for (const [lon, lat] of points) addDrawVertex(session, { lon: lon!, lat: lat!, height: 0 });
  expect(drawHint(session)).toContain(hint);
  expect(drawHint(session, { isTouch: true })).not.toMatch(/Enter|Esc|Backspace/);
});
