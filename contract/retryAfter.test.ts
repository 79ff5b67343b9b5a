import { expect, test } from 'vitest';
import { parseRetryAfterMs } from './retryAfter.ts';

test.each([
  ['7', 7000],
  [' 7 ', 7000],
  ['Thu, 01 Jan 1970 00:00:05 GMT', 4000],
  ['Thu, 01 Jan 1970 00:00:00 GMT', 0],
  ['1.5', null],
  ['-3', null],
  ['later', null],
  ['', null],
  [null, null],
])('reads a Retry-After of %j', (value, ms) => {
  expect(parseRetryAfterMs(value, 1000)).toBe(ms);
});
