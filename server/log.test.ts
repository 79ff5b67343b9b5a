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

test('removes passwords and queries from addresses', () => {
  const lines: string[] = [];
  createLog((line) => lines.push(line)).info('Asked https://me:secret@tides.example/api?key=secret twice');
  expect(lines).toEqual(['Asked https://…@tides.example/api?… twice']);
});
