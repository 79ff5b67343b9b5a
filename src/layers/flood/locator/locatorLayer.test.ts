import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { freeCamera } from '../../../overlay/camera/takeCamera.ts';
import { createTestFlood, pass, testPack, useFrameClock } from '../testing/testFlood.ts';
import type { BoundaryResolver } from './locatorLayer.ts';

beforeEach(useFrameClock);
afterEach(() => vi.useRealTimers());

// biome-ignore format: a triangle
const slowBorder: BoundaryResolver = () => new Promise((resolve) => setTimeout(resolve, 2_000, { ring: [[80, 28], [88, 27], [84, 30]] }));

function open(resolver?: BoundaryResolver) {
  const flood = createTestFlood(async () => testPack(), resolver);
  return { ...flood, readable: () => flood.readable('bhote-koshi-locator-callout') };
}

test('Nepal comes first, then its border once that is found, then the incident', async () => {
  const { locator, viewer, seen, readable } = open(slowBorder);
  void locator.enable(viewer, undefined);
  await pass(1.5);
  expect([readable(), seen.locatorLines.size]).toEqual([['nepal-context-callout'], 0]);
  await pass(0.5 + 0.7 + 1.2);
  expect(seen.locatorLines.get('nepal-border-halo')).toBeCloseTo(0.5, 1);
  await pass(2.7);
  expect([readable(), locator.getStats().status]).toEqual([
    ['nepal-context-callout', 'bhote-koshi-incident-callout'],
    'nominal',
  ]);
  locator.disable();
  expect([seen.entries.size, seen.locatorLines.size, vi.getTimerCount()]).toEqual([0, 0, 0]);
});

test('a failed lookup costs only the border; switching off during the lookup cancels', async () => {
  const failing = open(() => Promise.reject(new Error('down')));
  await failing.locator.enable(failing.viewer, undefined);
  await pass(2);
  expect([failing.readable().length, failing.locator.getStats().status]).toEqual([2, 'degraded']);

  const { locator, viewer, seen } = open(slowBorder);
  const enabling = locator.enable(viewer, undefined).catch(({ name }) => name);
  await pass(1);
  locator.disable();
  await pass(2);
  expect([await enabling, seen.entries.size]).toEqual(['AbortError', 0]);
});

test.each([
  { name: 'a preview leaves the camera alone', preview: true, cancelAtSec: 9, flights: 0, shown: 1 },
  { name: 'a shot closes in and drifts', preview: false, cancelAtSec: 9, flights: 2, shown: 1 },
  { name: 'cancelled before the flight, it stays hidden', preview: false, cancelAtSec: 0.2, flights: 0, shown: 0 },
  { name: 'cancelled in flight, it stays', preview: false, cancelAtSec: 2, flights: 1, shown: 1 },
  { name: 'who goes elsewhere is left there', preview: false, cancelAtSec: 0.2, isFreed: true, flights: 0, shown: 0 },
])('the trigger record: $name', async ({ preview, cancelAtSec, isFreed, flights, shown }) => {
  const { locator, viewer, camera, readable } = open();
  locator.setParams({ presentation: 'bhote-koshi-trigger-record', preview });
  await locator.enable(viewer, undefined);
  await pass(cancelAtSec);
  if (isFreed) freeCamera();
  else locator.cancelSceneMotion();
  await pass(9);
  expect([camera.flyTo.mock.calls.length, readable().length]).toEqual([flights, shown]);
});
