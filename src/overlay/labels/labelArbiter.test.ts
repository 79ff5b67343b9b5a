import { expect, test } from 'vitest';
import { LabelArbiter, type LabelCandidate } from './labelArbiter.ts';
import { allocateLabelQuotas } from './labelQuotas.ts';

const OPTIONS = { capacity: 100 };

test('labels never touch; of two that want one place the more important gets it, the other its next side', () => {
  const arbiter = new LabelArbiter();
  arbiter.solve([label('low', 0, { priority: 1 }), label('high', 10, { priority: 2 })], { ...OPTIONS, now: 0 });

  expect(sides(arbiter, 200)).toEqual({ high: 'above', low: 'below' });
});

test('a label fades in, out, and stays away for a while', () => {
  const arbiter = new LabelArbiter();
  const labels = [label('a', 0)];
  const alphaAt = (now: number) => arbiter.renderEntries(labels, now)[0]?.temporalAlpha;
  arbiter.solve(labels, { ...OPTIONS, now: 1000 });
  expect([alphaAt(1000), alphaAt(1075), alphaAt(1150)]).toEqual([undefined, 0.5, 1]);

  arbiter.solve([], { ...OPTIONS, now: 2000 });
  expect([alphaAt(2150), alphaAt(2300)]).toEqual([0.5, undefined]);
  expect(arbiter.liveIdentities({ now: 2100 })).toEqual(new Map([['layer', new Set(['a'])]]));
  expect(arbiter.liveIdentities({ now: 2100, includeFading: false }).size).toBe(0);

  arbiter.solve(labels, { ...OPTIONS, now: 3499 });
  expect(arbiter.selectedKeys.size).toBe(0);
  arbiter.solve(labels, { ...OPTIONS, now: 3500 });
  expect(alphaAt(3575)).toBe(0.5);

  arbiter.solve([], { ...OPTIONS, now: 4000 });
  arbiter.solve([], { ...OPTIONS, now: 5501 });
  expect(arbiter.activeStateCount()).toBe(0);
});

test('a label on show keeps its place beside newcomers, until another layer joins', () => {
  const arbiter = new LabelArbiter();
  const here = { ...OPTIONS, capacity: 1 };
  const [old, better] = [label('old', 0), label('better', 500, { priority: 9 })];
  const other = label('other', 1000, { layerId: 'another layer', priority: 5 });
  arbiter.solve([old], { ...here, now: 0 });
  arbiter.solve([old, better], { ...here, now: 100 });
  expect([...arbiter.selectedKeys]).toEqual(['old']);

  arbiter.solve([old, better, other], { ...here, capacity: 2, now: 200 });
  expect([...arbiter.selectedKeys].sort()).toEqual(['better', 'other']);
});

test('labels that drift together change sides, and go when no side is free', () => {
  const arbiter = new LabelArbiter();
  const at = (...places: number[]) => places.map((x, index) => label('abc'[index]!, x));
  arbiter.solve(at(0, 100, 200), { ...OPTIONS, now: 0 });
  arbiter.solve(at(0, 20, 40), { ...OPTIONS, now: 100 });

  expect([...arbiter.selectedKeys]).toEqual(['a', 'b']);
  expect(sides(arbiter, 500)).toEqual({ a: 'above', b: 'below' });
});

test('labels that would be steady leave rather than overlap or change sides', () => {
  const arbiter = new LabelArbiter();
  const steady = { ...OPTIONS, steady: 'still' as const };
  arbiter.solve([label('a', 0, { priority: 1 }), label('b', 500)], { ...steady, now: 0 });
  arbiter.solve([label('a', 0, { priority: 1 }), label('b', 40)], { ...steady, now: 100 });

  expect([...arbiter.selectedKeys]).toEqual(['a']);
  expect(arbiter.nextReturnAt).toBe(1600);
});

test('candidates that cannot be shown are passed over', () => {
  const arbiter = new LabelArbiter();
  const nowhere = { corner: 'above', rect: { x: Number.NaN, y: 0, w: 10, h: 10 } };
  const useless = [
    null,
    label('', 0),
    label('outside', 100, { keyholeAlpha: 0 }),
    label('n', 0, { placements: [nowhere] }),
  ];
  arbiter.solve([...useless, label('a', 300), label('a', 600)], { ...OPTIONS, now: 0 });

  expect([...arbiter.selectedKeys]).toEqual(['a']);
});

test('layers share the capacity by quota, and stay within their limits', () => {
  const arbiter = new LabelArbiter();
  const row = (layerId: string) =>
    Array.from({ length: 10 }, (_, index) =>
      label(`${layerId}${index}`, index * 100, { layerId, y: layerId === 'a' ? 100 : 300 }),
    );
  const solved = arbiter.solve([...row('a'), ...row('b')], {
    capacity: 12,
    limitsByLayer: new Map([['a', 2]]),
    now: 0,
  });

  expect(solved).toMatchObject({ capacity: 12, demand: { a: 2, b: 10 }, labelsByLayer: { a: 2, b: 10 } });
});

test.each<QuotaCase>([
  { strategy: 'ELASTIC', demand: { a: 1, b: 10, c: 10 }, capacity: 7, quotas: { a: 1, b: 3, c: 3 } },
  { strategy: 'weighted', demand: { a: 1, b: 4, c: 9 }, capacity: 2, quotas: { a: 0, b: 1, c: 1 } },
  { strategy: 'WEIGHTED', demand: { a: 100, b: 100 }, capacity: 10, weights: { b: 3 }, quotas: { a: 3, b: 7 } },
  { strategy: 'unknown', demand: { a: 2, b: -1, c: 0.5 }, capacity: 9, quotas: { a: 2 } },
])('$strategy quotas for $demand', ({ strategy, demand, capacity, weights, quotas }) => {
  expect(Object.fromEntries(allocateLabelQuotas(demand, capacity, strategy, weights))).toEqual(quotas);
});

interface QuotaCase {
  strategy: string;
  demand: Record<string, number>;
  capacity: number;
  weights?: Record<string, number>;
  quotas: Record<string, number>;
}

type Given = Partial<LabelCandidate> & { y?: number };

/** 80 by 20 pixels, above or below its anchor. */
function label(key: string, x: number, { y = 100, ...given }: Given = {}): LabelCandidate {
  const place = (corner: string, top: number) => ({ corner, rect: { x, y: top, w: 80, h: 20 } });
  return {
    key,
    layerId: 'layer',
    sourceId: key,
    keyholeAlpha: 1,
    screenX: x + 40,
    screenY: y,
    placements: [place('above', y - 30), place('below', y + 10)],
    ...given,
  };
}

function sides(arbiter: LabelArbiter, now: number): Record<string, string> {
  return Object.fromEntries(
    arbiter.renderEntries([], now).map(({ candidate, placement }) => [candidate.key, placement.corner]),
  );
}
