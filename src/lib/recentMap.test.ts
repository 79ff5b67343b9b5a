import { expect, test } from 'vitest';
import { RecentMap } from './recentMap.ts';

test('forgets what was used longest ago', () => {
  const map = new RecentMap<string, number>(3);
  for (const [key, value] of Object.entries({ a: 1, b: 2, c: 3 })) map.set(key, value);

  map.get('a'); // a use
  map.peek('b'); // no use
  map.set('d', 4);
  expect(map.peek('b')).toBeUndefined();

  map.set('c', 30); // a use
  map.set('e', 5);
  map.set('f', 6);
  expect(['a', 'c', 'd', 'e', 'f'].map((key) => map.peek(key))).toEqual([undefined, 30, undefined, 5, 6]);
  expect(map.size).toBe(3);

  map.clear();
  map.set('g', 7);
  expect([map.size, map.get('g'), map.get('e')]).toEqual([1, 7, undefined]);
});
