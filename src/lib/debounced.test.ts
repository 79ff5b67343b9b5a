import { afterEach, expect, test, vi } from 'vitest';
import { debounced } from './debounced.ts';
import { Lifetime } from './lifetime.ts';

afterEach(() => void vi.useRealTimers());

test('waits until the calls pause, though never for longer than a second', () => {
  vi.useFakeTimers();
  const work = vi.fn();
  const call = debounced(new Lifetime(), 300, work);
  call();
  vi.advanceTimersByTime(299);
  expect(work).toHaveBeenCalledTimes(0);
  vi.advanceTimersByTime(1);
  expect(work).toHaveBeenCalledTimes(1);
  for (let ms = 0; ms < 3_500; ms += 100) {
    call();
    vi.advanceTimersByTime(100);
  }
  expect(work).toHaveBeenCalledTimes(4);
});
