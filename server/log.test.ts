import * as v from 'valibot';
import { expect, test } from 'vitest';
import { createLog } from './log.ts';

test.each([
  ['JSON', () => JSON.parse('<b>SECRET</b>')],
  ['a schema', () => v.parse(v.number(), 'SECRET')],
])('does not quote what a service sent when %s refuses it', (_, read) => {
  const lines: string[] = [];
  try {
    read();
  } catch (cause) {
    createLog((line) => lines.push(line)).problem('Failed', new Error('Unexpected', { cause }));
  }
  expect(lines).toEqual([expect.not.stringContaining('SECRET')]);
});
