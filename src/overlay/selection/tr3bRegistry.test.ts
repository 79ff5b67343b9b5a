import { expect, test } from 'vitest';
import { isTr3b, setTr3b, toggleTr3b, tr3bCount, tr3bIconKind, tr3bTypeLabel } from './tr3bRegistry.ts';

test('knows an aircraft however its address is written, and restores it', () => {
  expect(toggleTr3b('a1b2c3')).toBe(true);
  expect(isTr3b(' A1B2C3 ')).toBe(true);
  expect(tr3bIconKind('A1B2C3', 'fastjet', { hot: true })).toBe('tr3bHot');
  expect(tr3bTypeLabel('a1b2c3', 'F-16')).toBe('TR-3B');
  expect(toggleTr3b('a1b2c3')).toBe(false);
  expect(tr3bIconKind('a1b2c3', 'fastjet', { hot: true })).toBe('fastjet');
  expect(setTr3b(' ', true)).toBe(false);
  expect(tr3bCount()).toBe(0);
});
