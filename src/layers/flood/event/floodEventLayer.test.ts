import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { acquireImageryComparison } from '../../../app/mapStacks/imageryComparison.ts';
import type { MapStackController } from '../../../app/mapStacks/mapStackController.ts';
import type { ChangeOrigin } from '../../../data/dataLayer.ts';
import { DataManager } from '../../../data/manager/dataManager.ts';
import { createTestFlood, pass, TEST_VIDEO, testPack, useFrameClock } from '../testing/testFlood.ts';
import { loadFloodEventPack } from './eventPack.ts';

beforeEach(useFrameClock);
afterEach(() => vi.useRealTimers());

function open(eventLoader = async () => testPack()) {
  const flood = createTestFlood(eventLoader);
  const manager = new DataManager(flood.viewer);
  const map = { id: 'photoreal', generation: 0 };
  const stacks = {
    getActiveId: () => map.id,
    getSwitchGeneration: () => map.generation,
    setStack: async (id: string) => Object.assign(map, { id, generation: map.generation + 1 }) && null,
    acquireImageryComparison: (options: object) => acquireImageryComparison(stacks, options),
  } as unknown as MapStackController;
  const showToast = vi.fn();
  manager.register(flood.layer);
  manager.finalizeRegistrations([{ id: flood.layer.id, disposition: 'enabled-only' }]);
  flood.layer.attachDataManager(manager);
  flood.layer.attachMapStackController(stacks);
  flood.layer.attachShellServices({ showToast });
  const turn = (on: boolean, origin: ChangeOrigin = 'share-restore') =>
    manager.setEnabled(flood.layer.id, on, { origin });
  const text = (name: string) => flood.seen.panel![name]!.textContent;
  return { ...flood, map, stacks, showToast, turn, text };
}

test.each([
  ['voice', true],
  ['tool', true],
  ['share-restore', false],
  ['local-restore', false],
  ['scene', false],
] as const)('switched on by %s, it flies there and plays: %s', async (origin, starts) => {
  const { turn, camera, layer } = open();
  await turn(true, origin);
  await pass(3);
  expect([camera.flyToBoundingSphere.mock.calls.length > 0, layer.getPlaybackState().playing]).toEqual([
    starts,
    starts,
  ]);
});

test('the panel tells the story, and closing it gives the map back and leaves nothing', async () => {
  const { turn, seen, text, readable, map, viewer, layer } = open();
  await turn(true);
  expect([map.id, text('time'), text('beat-index'), text('beat-meta')]).toEqual([
    'esri-imagery',
    '~0:00 / 69:30',
    '01 / 16',
    'INITIATION / TIME UNVERIFIED / OUTSIDE IMAGERY SWIPE',
  ]);
  expect(seen.panel!['open-source']!.disabled).toBe(true);

  seen.commands.step(1);
  expect(readable()).toEqual(['evidence-breadcrumb-immediate-collapse-viewpoint', 'evidence-card-debris-dammed-lake']);
  seen.commands.previewProgress(0.2925);
  expect(text('beat-meta')).toBe('PROPAGATION / TIME UNVERIFIED / 5 SOURCES');
  expect(seen.line).toEqual({ points: 145, fraction: expect.closeTo(0.5), front: true });

  seen.commands.replayStory();
  await pass(90.1);
  expect([text('play'), text('cinematic'), seen.holds.size, seen.line?.front]).toEqual([
    '↺ REPLAY CINEMATIC',
    '◉ CINEMATIC',
    0,
    false,
  ]);
  seen.commands.play();
  await pass(9);
  expect(layer.getCinematicState()).toMatchObject({ active: true, evidenceId: 'debris-dammed-lake' });
  viewer.canvas.dispatchEvent(new Event('wheel'));
  expect([text('play'), text('cinematic')]).toEqual(['Ⅱ PAUSE', '◉ CINEMATIC']);

  seen.commands.close();
  await pass(1);
  expect(seen).toMatchObject({ line: null, imagery: null, panel: null, holds: new Set(), entries: new Map() });
  expect([map.id, vi.getTimerCount(), layer.getParams()]).toEqual([
    'photoreal',
    0,
    { presentation: 'standalone', progress: 0, split: 0.5 },
  ]);
});

test("a post's player takes the card's place, and plays with the story", async () => {
  const { turn, seen, readable } = open(async () => testPack({ sourceUrl: TEST_VIDEO }));
  await turn(true);
  expect([seen.player, readable()]).toEqual([{ id: 'immediate-collapse-viewpoint', autoplay: false }, []]);
  seen.commands.play();
  await pass(6);
  expect(seen.player).toEqual({ id: 'debris-dammed-lake', autoplay: true });
});

test.each([
  [new Response(null, { status: 404 }), 'Bhote Koshi event pack unavailable (404)'],
  [new Response('<html>'), 'Malformed Bhote Koshi event pack response'],
  [Response.json({ ...testPack(), viewpoints: {} }), 'Malformed Bhote Koshi event pack response'],
])('a missing or broken pack says so, and is asked for again', async (bad, message) => {
  const answers = [bad, Response.json(testPack())];
  const { turn, showToast, seen } = open(() => loadFloodEventPack({ fetchImpl: async () => answers.shift()! }));
  await turn(true);
  await pass(0.1);
  expect([showToast.mock.calls, seen.panel]).toEqual([[[message]], null]);
  await turn(true);
  expect(seen.panel).not.toBeNull();
});

test('another comparison, or switching off half-way, leaves nothing behind', async () => {
  const { turn, stacks, showToast, seen, map } = open(
    () => new Promise((resolve) => setTimeout(resolve, 500, testPack())),
  );
  void turn(true);
  await pass(0.1);
  await turn(false);
  await pass(1);
  expect([seen.panel, map.id, showToast.mock.calls]).toEqual([null, 'photoreal', []]);

  stacks.acquireImageryComparison({ owner: 'Recent Imagery' });
  await turn(true);
  await pass(0.1);
  expect([seen.panel, showToast.mock.calls]).toEqual([
    null,
    [['Imagery comparison is already held by Recent Imagery']],
  ]);
});
