import { afterEach, expect, test, vi } from 'vitest';
import { buildCatalogFromSources } from '../model/catalog.ts';
import { pickSeparatedCards, retainCardsWithGrace, selectAmbientCards } from './cardChoice.ts';
import { CardFrames } from './cardFrames.ts';

afterEach(() => vi.useRealTimers());

const at = (id: string, distanceKm: number, sx: number, sy = 400) => ({ id, distanceKm, sx, sy, rankKm: 0 });
const choose = (candidates: ReturnType<typeof at>[], limit: number, shown: string[] = []) =>
  selectAmbientCards(candidates, { limit, incumbentIds: new Set(shown), viewW: 1000, viewH: 800 });

test('cards spread over the screen, favour those already shown, and keep apart', () => {
  const crowd = [at('near', 1, 500), at('next', 1.1, 500), at('edge', 9, 20)];
  expect(choose(crowd, 2).map(({ id }) => id)).toEqual(['near', 'edge']);
  expect(choose(crowd, 1, ['next'])[0]!.id).toBe('next');
  expect(pickSeparatedCards(choose([...crowd, at('close', 2, 600)], 9))).toEqual(['near', 'edge']);
});

test('a card that lost its place stays for two more choices, while there is room', () => {
  const choice = { selectedIds: ['a'], builtIds: ['a', 'b'], nowMs: 0, cardLimit: 2 };
  const first = retainCardsWithGrace({ ...choice, graceState: new Map() });
  const second = retainCardsWithGrace({ ...choice, ...first });
  expect(second.keepIds).toEqual(['a', 'b']);
  expect(retainCardsWithGrace({ ...choice, ...second }).keepIds).toEqual(['a']);
  expect(retainCardsWithGrace({ ...choice, ...first, nowMs: 5000 }).keepIds).toEqual(['a']);
  expect(retainCardsWithGrace({ ...choice, ...first, cardLimit: 1 }).keepIds).toEqual(['a']);
});

/** Seconds at which fetches start. */
async function fetchTimes(count: number, load: () => Promise<object | null>, seconds: number, mayBurst = true) {
  vi.useFakeTimers();
  const start = Date.now();
  const times: number[] = [];
  const cameras = buildCatalogFromSources(
    Array.from({ length: count }, (_, id) => ({ id, lat: 1, lon: 1, provider: 'TxDOT' })),
  );
  const frames = new CardFrames({
    frameUrlFor: () => '',
    onFrame() {},
    isHidden: () => false,
    loadFrame() {
      times.push((Date.now() - start) / 1000);
      return load() as Promise<HTMLCanvasElement | null>;
    },
  });
  for (let tick = 0; tick < seconds * 4; tick++) {
    frames.tick(cameras, { mayBurst });
    await vi.advanceTimersByTimeAsync(250);
  }
  return times;
}

test("pictures come four at a time at first, then at the operator's pace, and less often after failures", async () => {
  expect(await fetchTimes(10, () => new Promise(() => {}), 5)).toEqual([0, 0.25, 0.5, 0.75]);
  expect(await fetchTimes(2, async () => ({}), 200)).toEqual([0, 0.25, 180, 181]);
  expect(await fetchTimes(3, async () => ({}), 5, false)).toEqual([0, 1, 2]);
  expect(await fetchTimes(1, async () => null, 800)).toEqual([0, 30, 90, 210, 450, 750]);
});
