import { expect, onTestFinished, test, vi } from 'vitest';
import { rectIntersectsAny } from '../labels/labelKit.ts';
import { markSourcesChanged } from '../sourceChanges.ts';
import { keepOverlayClear } from '../world/worldOverlay.ts';
import { createTestDetection, spreadObjects } from './testing/testDetection.ts';

test('shares the budget between layers, and keeps its callouts while the globe turns', () => {
  let now = 1000;
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now);
  const aircraft = spreadObjects(3000, 'AIR');
  const ships = spreadObjects(700, 'SEA');
  const broken = () => {
    throw new Error('Broken');
  };
  const { viewer, detection, drawFrame, destroy } = createTestDetection([
    { id: 'flights', getDetectableObjects: () => aircraft },
    { id: 'cctv', getDetectableObjects: broken },
    { id: 'ais-live-vessels', getDetectableObjects: () => ships },
  ]);
  onTestFinished(() => {
    destroy();
    clock.mockRestore();
  });
  const step = (ms: number) => {
    now += ms;
    drawFrame();
    return detection.readDetectionDiagnostics()!;
  };

  step(0);
  const first = step(400);
  expect(first).toMatchObject({ observationCount: 3700, labelsByLayer: { flights: 21, 'ais-live-vessels': 21 } });
  expect(first.visibleCount).toBeLessThan(3700 / 2);
  expect(first.calloutRects.filter((rect, at, all) => rectIntersectsAny(rect, all.slice(at + 1)))).toEqual([]);

  expect(step(10).didSolve).toBe(false);
  markSourcesChanged('local-adsb-update');
  expect(step(10).didSolve).toBe(true);

  // Only those that go over the horizon may leave, and none comes back.
  const gone = new Set<string>();
  let shown = first.labeledKeys;
  let solveCount = 0;
  for (let frame = 0; frame < 60; frame += 1) {
    viewer.camera.rotateRight(0.001);
    keepOverlayClear('mark', [{ x: frame, y: 0, w: 9, h: 9 }]);
    const { labeledKeys, didSolve } = step(16);
    if (didSolve) solveCount += 1;
    expect(labeledKeys.filter((key) => gone.has(key))).toEqual([]);
    for (const key of shown) if (!labeledKeys.includes(key)) gone.add(key);
    shown = labeledKeys;
  }
  expect(gone.size).toBeLessThan(10);
  expect(solveCount).toBeLessThan(10);

  detection.cycleDetectionMode();
  detection.setDetectionTuning({ densityPct: 12 });
  detection.cycleDetectionMode();
  expect(step(400)).toMatchObject({ profile: 'SPARSE', selectedCount: 6, fadingCount: 0 });
});
