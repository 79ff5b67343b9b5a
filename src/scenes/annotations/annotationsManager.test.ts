import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { featureSourceUnavailable } from '../../app/serverClient/featureOutcome.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { ResolvedTarget } from '../../places/resolver/annotationTarget.ts';
import { OUTLINE_FAILED } from '../../places/resolver/lookups.ts';
import type { Outline, OutlineOutcome } from '../../places/resolver/outlineStep.ts';
import type { PlaceSearch } from '../../places/search/placeSearch.ts';
import type { AnnotationRecord, OutlineEvent } from './annotation.ts';
import { AnnotationsManager } from './annotationsManager.ts';
import { framingRadiusM } from './markFraming.ts';

const PARK: Outline = {
  lat: 1,
  lon: 1,
  height: 0,
  ring: [
    [0, 0],
    [2, 0],
    [1, 2],
  ],
  footprintKind: 'area',
  buildingHeight: null,
  synthesized: false,
};
const pin = (longitude: number, more = {}) => ({ type: 'pin', latitude: 0, longitude, ...more });
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

function openBoard() {
  const drawn = new Set<AnnotationRecord>();
  const renderer = {
    add: vi.fn((record) => void drawn.add(record)),
    remove: (record: AnnotationRecord) => drawn.delete(record),
    update: vi.fn(),
    sync() {},
    destroy() {},
  };
  const lookUp = vi.fn(async (): Promise<OutlineOutcome> => PARK);
  const route = vi.fn<PlaceSearch['route']>().mockRejectedValue(new Error('down'));
  const manager = new AnnotationsManager({
    viewer: { scene: {} } as GlobeViewer,
    renderer,
    placeSearch: { route } as unknown as PlaceSearch,
    async resolveTarget({ target, latitude, longitude, deferFootprint }) {
      const found = {
        lat: latitude ?? 1,
        lon: longitude ?? 1,
        height: 0,
        source: 'geocode',
        resolveOutline: deferFootprint ? lookUp : undefined,
      };
      return target === 'Nowhere' ? null : (found as ResolvedTarget);
    },
  });
  const events: OutlineEvent[] = [];
  manager.onOutlineEvent((event) => events.push(event));
  return { manager, drawn, renderer, lookUp, route, events };
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('requestAnimationFrame', (step: () => void) => setTimeout(step, 20));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('each spec has its own result; routes and arrows say how far, a drawn area how large', async () => {
  const { manager, route } = openBoard();
  route.mockResolvedValueOnce({
    ok: true,
    profile: 'bike',
    geometry: [
      [0, 0],
      [0.01, 0],
    ],
    distanceM: 1_240,
    durationS: 290,
  });
  const { results } = await manager.annotate([
    { type: 'path', mode: 'Cycling', label: 'Home', points: [pin(0), pin(0.01)] },
    { type: 'route', points: [pin(1), pin(2)] },
    { type: 'arrow', latitude: 0, longitude: 0, toLatitude: 0, toLongitude: 0.004 },
    { type: 'route', points: [{ name: 'Nowhere' }, pin(1)] },
    { target: 'Nowhere' },
    {
      type: 'area',
      manual: true,
      label: 'Field',
      ring: [
        [0, 0],
        [0.01, 0],
        [0.01, 0.01],
        [0, 0.01],
        [0, 0],
      ],
    },
  ]);
  expect(results).toMatchObject([
    { label: 'Home — 1.2 km · 5 min ride' },
    { label: '111 km · direct line (no route)', fallback: true },
    { label: '440 m' },
    { error: 'could not locate one or more route waypoints', failedTargets: ['Nowhere'] },
    { error: 'could not resolve location' },
    { label: 'Field — 1.24 km²' },
  ]);
});

test('a repeated mark is refreshed or restyled, and a failed restyling keeps the old one', async () => {
  const { manager, drawn, renderer } = openBoard();
  expect((await manager.annotate([pin(0), pin(0.0001), pin(5)])).ids).toEqual(['anno-1', 'anno-1', 'anno-3']);
  await manager.annotate(pin(0, { color: 'red' }));
  renderer.add.mockImplementationOnce(() => {
    throw new Error('no room');
  });
  expect((await manager.annotate(pin(0, { color: 'green' }))).results).toMatchObject([{ error: 'no room' }]);
  expect(manager.list().map(({ color }) => color)).toEqual(['primary', 'red']);
  expect([...drawn]).toEqual(manager.list());
});

test('marks drawn by hand may lie side by side', async () => {
  const { manager } = openBoard();
  const line = (lat: number) => ({ type: 'line', path: [0, 0.002].map((lon) => ({ lon, lat })) });
  const drawn = [pin(0), pin(0.0003), pin(0.0003, { color: 'red' }), line(0), line(0.0002)];
  await manager.annotate(drawn.map((spec) => ({ ...spec, manual: true })));
  expect(manager.list().map(({ id }) => id)).toEqual(['anno-1', 'anno-3', 'anno-4', 'anno-5']);
});

test('the board holds 120 marks, and clearing it cancels a call under way', async () => {
  const { manager, drawn } = openBoard();
  expect(await manager.annotate(Array.from({ length: 121 }, (_, index) => pin(index)))).toMatchObject({
    drawn: 120,
    failed: 1,
    capped: true,
  });
  const late = manager.annotate(pin(-5));
  manager.clear();
  expect([(await late).aborted, drawn.size]).toEqual([true, 0]);
});

test('a mark with a lifetime fades and leaves, and then nothing runs', async () => {
  const { manager } = openBoard();
  await manager.annotate([pin(0, { ttlMs: 5_000 }), pin(1)], { persist: false });
  await manager.annotate(pin(1));
  await pass(5_600);
  expect(manager.list().map(({ alpha }) => alpha)).toEqual([0.5, 1]);
  await pass(620);
  expect([manager.count(), vi.getTimerCount()]).toEqual([1, 0]);
});

test.each<[OutlineOutcome[], number, string]>([
  [[OUTLINE_FAILED, OUTLINE_FAILED, PARK], 33_000, 'resolved'],
  [[OUTLINE_FAILED, OUTLINE_FAILED, OUTLINE_FAILED], 33_000, 'failed'],
  [
    [
      { rateLimited: true, retryAfterMs: 30_000 },
      { rateLimited: true, retryAfterMs: 1 },
    ],
    30_000,
    'failed',
  ],
  [[OUTLINE_FAILED, featureSourceUnavailable()], 8_000, 'unavailable'],
])('a late outline %# settles after its retries', async (answers, afterMs, status) => {
  const { manager, lookUp, events } = openBoard();
  for (const answer of answers) lookUp.mockResolvedValueOnce(answer);
  expect((await manager.annotate({ type: 'area', target: 'Park, Town' })).results).toMatchObject([
    { outlinePending: true },
  ]);
  await pass(afterMs - 1);
  expect(events).toEqual([]);
  await pass(1);
  expect(events).toMatchObject([{ target: 'park', status }]);
  expect(manager.list()[0]!.ring).toBe(status === 'resolved' ? PARK.ring : null);
});

test('outlines are looked up two at a time, and no more after a clear', async () => {
  const { manager, lookUp, events } = openBoard();
  lookUp.mockResolvedValue(OUTLINE_FAILED);
  await manager.annotate(['a', 'b', 'c'].map((target) => ({ type: 'area', target })));
  await pass(1_000);
  manager.clear();
  await pass(60_000);
  expect([lookUp.mock.calls.length, events]).toEqual([2, []]);
});

test('an area across the antimeridian is anchored and framed there', async () => {
  const { manager } = openBoard();
  await manager.annotate({
    type: 'area',
    manual: true,
    ring: [
      [179, 0],
      [-179, 0],
      [-179, 1],
      [179, 1],
      [179, 0],
    ],
  });
  const [record] = manager.list();
  expect([Math.abs(record!.anchor.lon), record!.anchor.lat]).toEqual([180, 0.5]);
  expect(framingRadiusM(record!)).toBeLessThan(200_000);
});
