import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { onWake } from './wake.ts';

const page = Object.assign(new EventTarget(), { hidden: false });
const turn = (hidden: boolean) => {
  page.hidden = hidden;
  page.dispatchEvent(new Event('visibilitychange'));
};

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  vi.stubGlobal('document', page);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('tells that time has jumped, once, and how far', () => {
  const woken = vi.fn();
  const remove = onWake(woken);

  vi.advanceTimersByTime(60_000);
  expect(woken).not.toHaveBeenCalled();

  vi.setSystemTime(Date.now() + 3_600_000); // asleep: no timer ran
  vi.advanceTimersByTime(5_000);
  expect(woken.mock.calls).toEqual([[3_605_000]]);

  turn(true);
  vi.advanceTimersByTime(120_000);
  turn(false);
  expect(woken.mock.calls.slice(1)).toEqual([[120_000]]);

  turn(true);
  vi.advanceTimersByTime(4_000);
  turn(false);
  expect(woken).toHaveBeenCalledTimes(2);

  remove();
  expect(vi.getTimerCount()).toBe(0);
});
