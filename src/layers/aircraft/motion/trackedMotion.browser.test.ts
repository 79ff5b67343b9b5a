import { Cartesian3 } from '@cesium/engine';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { createTestGlobe } from '../../../engine/testing/testGlobe.ts';
import { getFocusTarget } from '../../../overlay/sprites/focusTarget.ts';
import { contact, createTestFleet, snapshot } from '../testing/testFleet.ts';
import { createTrackedMotion, type TrackedModelView } from './trackedMotion.ts';

let viewer: GlobeViewer;

beforeAll(() => {
  viewer = createTestGlobe({ width: 300, height: 200 });
});

afterAll(() => viewer.destroy());

test('the followed aircraft has one place in each frame, and others give way to it there', () => {
  let nowMs = Date.UTC(2026, 0, 31, 12);
  const { state, motion, apply } = createTestFleet({ now: () => nowMs });
  state.viewer = viewer;
  apply(snapshot(nowMs - 5_000, [contact({ id: 'abc123', positionTimeMs: nowMs - 6_000 })]));
  let model: TrackedModelView | null = null;
  const tracked = createTrackedMotion({
    state,
    motion,
    getModelView: () => model,
    standingPlace: (_, path) => path,
    iconSizePx: () => 30,
  });
  expect(tracked.trackedDisplayPosition()).toBeNull();

  state.trackedId = 'abc123';
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(15.6, 48, 60_000) });
  viewer.scene.render();
  const first = Cartesian3.clone(tracked.trackedDisplayPosition()!);
  nowMs += 1_000;
  expect(tracked.trackedDisplayPosition()).toEqual(first);
  const iconFocus = getFocusTarget()!;
  expect(iconFocus).toMatchObject({ ownerLayer: 'flights', id: 'abc123' });

  const centre = Cartesian3.fromDegrees(16, 48, 10_000);
  model = {
    baseScale: 1,
    nativeRadiusM: 34,
    radiusM: 34,
    center: centre,
    visualCenter: centre,
    trailAnchor: centre,
  };
  viewer.scene.render();
  const moved = tracked.trackedDisplayPosition()!;
  expect(Cartesian3.distance(moved, first)).toBeCloseTo(250, -2);
  expect(tracked.trackedVisualCached()).toBe(centre);
  const widthOf = ({ screenRect: { left, right } }: typeof iconFocus) => right - left;
  expect(widthOf(getFocusTarget()!) - widthOf(iconFocus)).toBeCloseTo(10);
  expect(tracked.trackedDisplayCourse()).toBeCloseTo(90, 0);

  model = null;
  const last = Cartesian3.clone(moved);
  nowMs += 480_000; // the device sleeps, and then nobody hears the aircraft
  apply(snapshot(nowMs - 5_000, []));
  viewer.scene.render();
  expect(state.fleet.size).toBe(1);
  expect(Cartesian3.distance(tracked.trackedDisplayPosition()!, last)).toBeLessThan(1_000);

  state.fleet.clear();
  state.trackedId = null;
  expect(tracked.trackedDisplayCached()).toBeNull();
});
