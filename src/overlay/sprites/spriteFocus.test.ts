/*
 * Checks the dimming of sprites around a followed subject with plain numbers, without a scene.
 * Place, distance, target and clock are all handed in, so an easing can be read at an exact
 * millisecond. Progress is kept per sprite object, so calls with the same sprite build on each
 * other and their order matters. Parameters that a test changes are put back after it.
 */
import { afterEach, expect, test } from 'vitest';
import { resetFocusDeemphasisParams, setFocusDeemphasisParams } from './focusParams.ts';
import type { FocusTarget } from './focusTarget.ts';
import { advanceSpriteFocus, nearFarScalarValueAtDistance, smoothFocusEmphasis } from './spriteFocus.ts';

afterEach(resetFocusDeemphasisParams);

/** An aircraft of 24 px in the middle of the screen, 100 km away. */
const target: FocusTarget = {
  ownerLayer: 'flights',
  id: 'abc123',
  screenRect: { left: 470, top: 270, right: 530, bottom: 330 },
  paddingPx: 18,
  cameraDistance: 100_000,
  frameNumber: 1,
};

/** Where a sprite's factor ends after standing still. */
function settle(sprite: object, cameraDistance: number, x = 500, over: FocusTarget | null = target): number {
  const input = { screenPosition: { x, y: 300 }, cameraDistance, target: over };
  // The first call only starts an easing; the second reads it long after its end.
  advanceSpriteFocus(sprite, { ...input, nowMs: 0 });
  return advanceSpriteFocus(sprite, { ...input, nowMs: 10_000 }).factor;
}

test('dims what lies behind the subject, and holds on to that at the edges', () => {
  const sprite = {};
  // The subject is 100 km away. An undimmed sprite must be clearly farther to dim, so 105 km isn't
  // enough; a dimmed one must come clearly nearer to recover, so 93 km isn't either.
  expect(settle(sprite, 105_000)).toBe(1);
  expect(settle(sprite, 109_000)).toBe(0.25);
  expect(settle(sprite, 93_000)).toBe(0.25);
  expect(settle(sprite, 91_000)).toBe(1);

  // The rectangle ends at 530. Only a sprite that is already dimmed gets the extra margin that
  // takes in 534.
  expect(settle(sprite, 200_000, 534)).toBe(1);
  expect(settle(sprite, 200_000)).toBe(0.25);
  expect(settle(sprite, 200_000, 534)).toBe(0.25);
  expect(settle(sprite, 200_000, 537)).toBe(1);

  setFocusDeemphasisParams({ nearerBehavior: 'partial' });
  expect(settle(sprite, 50_000)).toBe(0.625);
});

test('eases down in 300 ms and back in 600, and reports every step worth writing', () => {
  const sprite = {};
  // Copied, because the next call overwrites the shared record.
  const step = (nowMs: number, over: FocusTarget | null) => ({
    ...advanceSpriteFocus(sprite, { screenPosition: { x: 500, y: 300 }, cameraDistance: 200_000, nowMs, target: over }),
  });
  expect(step(0, target)).toMatchObject({ factor: 1, changed: false, transitioning: true });
  expect(step(150, target).factor).toBeCloseTo(1 - 0.75 * (1 - 0.5 ** 3));
  expect(step(300, target)).toMatchObject({ factor: 0.25, changed: true, transitioning: false, active: true });
  // Starts the way back at 1,000, so that 1,300 is half of its 600 ms.
  step(1_000, null);
  expect(step(1_300, null).factor).toBeCloseTo(1 - 0.75 * 0.5 ** 3);

  // In small steps the last writes together still reach the end.
  let written = step(1_301, null).factor;
  // Steps below the write threshold report no change, so only the forced write on arrival brings
  // the kept value to exactly 1.
  for (let nowMs = 1_302; nowMs <= 1_600; nowMs++) {
    const { factor, changed } = step(nowMs, null);
    if (changed) written = factor;
  }
  expect(written).toBe(1);
  expect(step(1_700, null)).toMatchObject({ factor: 1, changed: false, active: false });
});

test('takes a factor that is no number for full strength, and scales like the engine', () => {
  expect(smoothFocusEmphasis(Number.NaN, 1, 100)).toBe(1);
  const scale = { near: 1_000, nearValue: 2, far: 10_000, farValue: 1 };
  expect([500, 1_000, 10_000, 20_000].map((m) => nearFarScalarValueAtDistance(scale, m))).toEqual([2, 2, 1, 1]);
  expect(nearFarScalarValueAtDistance(null, 5)).toBe(1);
});
