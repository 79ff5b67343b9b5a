import { expect, test, vi } from 'vitest';
import { CctvRecords } from './cctvRecords.ts';
import { type CctvParts, CctvState } from './cctvState.ts';
import { Selection } from './selection.ts';

function open() {
  const getCatalog = vi.fn();
  const parts = {
    state: new CctvState(),
    source: { getCatalog },
    icons: { add() {}, remove() {} },
    calibrations: { applyStored() {} },
  } as unknown as CctvParts;
  Object.assign(parts, { selection: new Selection(parts) });
  const records = new CctvRecords(parts);
  return { state: parts.state, records, getCatalog, load: () => records.load(new AbortController().signal) };
}

test('after an outage the nearest camera takes the place of a built-in one', async () => {
  const { state, getCatalog, load } = open();
  getCatalog.mockRejectedValueOnce(new Error('down'));
  await load();
  expect(state.active).not.toBeNull();
  // Without a globe the view is at 0° / 0°.
  const sources = [
    { id: 'far', lat: 50, lon: 8 },
    { id: 'near', lat: 1, lon: 1 },
  ];
  getCatalog.mockResolvedValueOnce({ sources });
  await load();
  expect(state.active!.camera.id).toBe('near');
});

test('while an operator stays silent, the list is asked for less and less often, and stays the same', async () => {
  vi.useFakeTimers();
  const { state, records, getCatalog, load } = open();
  getCatalog.mockImplementation(async () => ({ sources: [{ id: 'a', lat: 0, lon: 0 }], missingProviders: ['B'] }));
  await load();
  const first = state.records;
  const waits: number[] = [];
  for (let minutes = 1; waits.length < 6; minutes++) {
    vi.advanceTimersByTime(60_000);
    if (!records.isReloadDue) continue;
    await load();
    waits.push(minutes);
    minutes = 0;
  }
  expect(waits).toEqual([1, 2, 4, 8, 16, 16]);
  expect(state.records).toBe(first);
  vi.useRealTimers();
});
