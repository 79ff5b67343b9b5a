import { afterEach, expect, test } from 'vitest';
import {
  findPickOwner,
  isOwnedByOtherLayer,
  registerPickOwner,
  resolvePickId,
  unregisterPickOwner,
} from './pickOwners.ts';
import {
  claimPointer,
  isPointerFree,
  pointerOwner,
  releasePointer,
  resetPointerOwnership,
} from './pointerOwnership.ts';

afterEach(() => {
  resetPointerOwnership();
});

test('lends the pointer to one tool at a time, and takes it back only for the current lease', () => {
  const first = claimPointer(' draw ')!;
  expect(first).toEqual({ owner: 'draw', id: expect.any(Number) });
  expect(claimPointer('draw')).toBeNull();
  expect(releasePointer(first)).toBe(true);

  const second = claimPointer('draw')!;
  expect(second.id).toBe(first.id + 1);
  expect(releasePointer(first)).toBe(false);
  expect(pointerOwner()).toBe('draw');
  expect(resetPointerOwnership()).toBe('draw');
  expect(releasePointer(second)).toBe(false);
  expect(claimPointer('  ')).toBeNull();
  expect(isPointerFree()).toBe(true);
});

test('names the first layer that claims an id, and bears predicates that fail', () => {
  registerPickOwner('broken', () => {
    throw new Error('not ready');
  });
  registerPickOwner('ships', (id) => id.startsWith('2'));
  registerPickOwner('buoys', (id) => id === '211234560');
  const id = resolvePickId({ id: { mmsi: 211234560, id: 'other' } });
  expect(findPickOwner(id)).toBe('ships');
  expect(isOwnedByOtherLayer('ships', id)).toBe(true);
  expect(isOwnedByOtherLayer('buoys', id)).toBe(true);
  unregisterPickOwner('buoys');
  expect(isOwnedByOtherLayer('ships', id)).toBe(false);
  expect(findPickOwner(null)).toBeNull();
});

test.each([
  [{ id: { id: 'abc' } }, 'abc'],
  [{ id: 7 }, '7'],
  [{ primitive: { id: 42 } }, '42'],
  [{ id: true }, null],
  [undefined, null],
])('resolves the id of %o', (picked, id) => {
  expect(resolvePickId(picked)).toBe(id);
});
