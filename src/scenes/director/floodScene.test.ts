/** The built-in flood scene: the real director over the real flood layers, on a controlled clock. */

import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FloodMedia } from '../../../contract/floodEvent.ts';
import { DataManager } from '../../data/manager/dataManager.ts';
import { createTestFlood, pass, TEST_VIDEO, testPack, useFrameClock } from '../../layers/flood/testing/testFlood.ts';
import { createTestShell, memoryStorage } from '../testing/testShell.ts';
import { SceneDirector } from './sceneDirector.ts';

beforeEach(useFrameClock);
afterEach(() => vi.useRealTimers());

function open(media?: FloodMedia) {
  const flood = createTestFlood(async () => testPack(media));
  const { layer, locator, viewer, seen, readable } = flood;
  const manager = new DataManager(viewer);
  for (const each of [layer, locator]) manager.register(each);
  manager.finalizeRegistrations([layer, locator].map(({ id }) => ({ id, disposition: 'enabled-only' })));
  const director = new SceneDirector(viewer, createTestShell().shell, manager, { storage: memoryStorage() });
  layer.attachSceneController(director);
  const sceneId = director.findSceneByQuery('Nepal')!.id;
  const clock = () => director.getPlaybackTimingState().snapshot!;
  const shot = () => seen.panel?.['beat-title']?.textContent;
  const until = async (title: string) => {
    for (let i = 0; i < 4_000 && shot() !== title; i++) await pass(0.1);
    expect(shot()).toBe(title);
  };
  const picture = () => ({
    shot: shot(),
    points: seen.line!.points,
    fraction: seen.line!.fraction,
    imagery: seen.imagery!.visible,
    cards: readable(),
    player: seen.player?.id,
  });
  const start = () => director.startScene(sceneId, { single: true });
  return { ...flood, director, sceneId, clock, until, picture, start };
}

const NOTHING = {
  line: null,
  imagery: null,
  panel: null,
  player: null,
  holds: new Set(),
  entries: new Map(),
  locatorLines: new Map(),
};

test.each([
  ['cards', undefined],
  ['players', { sourceUrl: TEST_VIDEO, embedEndAtSec: undefined }],
])('with %s, seeking backwards through the beats shows what playing showed', async (_, media) => {
  const { start, until, director, sceneId, clock, picture, seen } = open(media);
  const played: [progress: number, ReturnType<typeof picture>][] = [];
  void start();
  await until('Upper Valley Collapse');
  // In each flight, early in each hold, and later in it.
  while (director.running) {
    const { shotIndex } = clock();
    for (const seconds of [1, 7, 2.5]) {
      await pass(seconds);
      played.push([clock().sceneProgress, picture()]);
    }
    while (director.running && clock().shotIndex === shotIndex) await pass(0.05);
  }
  expect(seen).toMatchObject(NOTHING);
  expect(played).toHaveLength(17 * 3);
  expect(played.at(-1)![1]).toMatchObject({ shot: 'Final view', points: 386, fraction: 1 });
  expect(played.filter(([, { imagery }]) => imagery)).toHaveLength(3 * 3);
  expect(
    played.filter(([, { cards, player }], i) => i % 3 === 1 && (media ? player : cards.length === 1)),
  ).toHaveLength(16);

  for (const [progress, expected] of played.reverse()) {
    await director.seekScene(sceneId, progress);
    expect(picture()).toEqual({ ...expected, fraction: expect.closeTo(expected.fraction, 1) });
    expect(seen.holds.size).toBe(0);
  }
});

test("seeking backwards through the overview shows the locator's marks as playing did, and no flight", async () => {
  const { start, until, director, sceneId, clock, readable, seen, camera } = open();
  const marks = () => readable('bhote-koshi-locator-callout');
  const drawn = () => [...seen.locatorLines.values()].map((fraction) => Math.min(1, fraction));
  const played: { progress: number; marks: string[]; drawn: number[] }[] = [];
  void start();
  await until('Global Incident Context');
  for (await pass(0.2); clock().shotIndex < 8; await pass(1.7)) {
    played.push({ progress: clock().sceneProgress, marks: marks(), drawn: drawn() });
  }
  director.stopScene();
  await pass(1);
  expect(new Set(played.map(({ marks }) => marks.length)).size).toBeGreaterThan(8);

  for (const { progress, ...expected } of played.reverse()) {
    await director.seekScene(sceneId, progress);
    camera.flyTo.mockClear();
    await pass(1);
    expect(marks()).toEqual(expected.marks);
    expect(drawn()).toEqual(expected.drawn.map((fraction) => expect.closeTo(fraction, 1)));
    expect(camera.flyTo).not.toHaveBeenCalled();
  }
});

test.each([0.01, 12, 57, 85, 118, 150])('stopping after %s s leaves nothing behind', async (seconds) => {
  const { start, director, seen } = open({ sourceUrl: TEST_VIDEO });
  void start();
  await pass(seconds);
  director.stopScene();
  await pass(0.1);
  expect(seen).toMatchObject(NOTHING);
  expect(vi.getTimerCount()).toBe(0);
});

test.each([
  ['blocked', 0.75],
  ['playing', 18.65],
] as const)('a shot with an excerpt waits for a player that is %s', async (phase, heldSec) => {
  const { start, until, seen } = open({ sourceUrl: TEST_VIDEO });
  seen.clipPhase = phase;
  void start();
  await until('Mailung Bazzar, Dandaguan');
  const startedAt = Date.now();
  await until('Dandagaun, Rasuwa');
  expect((Date.now() - startedAt) / 1000).toBeCloseTo(4.2 + heldSec, 0);
});

test("the panel's buttons and slider drive the scene", async () => {
  const { director, sceneId, seen, clock, picture } = open();
  await director.seekScene(sceneId, 0.5);
  const { shotIndex } = clock();
  seen.commands.step(1);
  expect(seen.panel!.play).toMatchObject({ textContent: '… PLAYING SHOT', disabled: true });
  await pass(6);
  expect([clock().shotIndex, picture().cards.length, seen.panel!.play!.disabled]).toEqual([shotIndex + 1, 1, false]);

  seen.commands.playScene();
  await pass(1);
  expect([director.running, seen.panel!['play-scene']!.textContent]).toEqual([true, '… PLAYING SCENE']);
  seen.commands.previewProgress(0.9);
  await pass(0.2);
  seen.commands.commitProgress(1);
  await pass(0.2);
  expect([director.running, picture().shot]).toEqual([false, 'Final view']);
  expect(seen.panel).toMatchObject({
    progress: { value: '1000' },
    'play-scene': { disabled: true },
    play: { disabled: false },
  });
});
