import { expect, test } from 'vitest';
import { describeStartError } from './startError.ts';

const circular: Record<string, unknown> = {};
circular.self = circular;

test.each([
  [undefined, 'Unknown initialization error'],
  ['', 'Unknown initialization error'],
  [new Error(' No graphics '), 'No graphics'],
  [new TypeError('  '), 'TypeError'],
  ['  offline  ', 'offline'],
  ['No access to https://maps.example/a?key=secret today', 'No access to https://maps.example/a today'],
  [{ message: '', error: 'refused' }, 'refused'],
  [{ status: 503 }, '{"status":503}'],
  [{}, '[object Object]'],
  [circular, '[object Object]'],
  [404, '404'],
])('tells what went wrong in one line: %o', (thrown, line) => {
  expect(describeStartError(thrown)).toBe(line);
});
