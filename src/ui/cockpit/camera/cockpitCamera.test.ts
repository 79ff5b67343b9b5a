import { Cartesian3, Cartographic } from '@cesium/engine';
import { expect, test } from 'vitest';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { TrackedAircraftInfo } from '../trackedAircraft.ts';
import { CockpitCamera, type GroundServices } from './cockpitCamera.ts';

const METRES_PER_DEGREE = 111_319.5;

/** A seat in an aircraft that flies east along the equator. */
function board(ground: Partial<GroundServices> = {}, track = 90) {
  const eyes: Cartesian3[] = [];
  const setView = ({ destination }: { destination: Cartesian3 }) => eyes.push(destination.clone());
  const viewer = { camera: { setView, positionCartographic: new Cartographic() } } as unknown as GlobeViewer;
  const services = {
    cachedGroundFloor: () => null,
    cachedMeshFloor: () => null,
    meshFloorPreferred: () => false,
    warmGroundFloor() {},
    sampleMeshFloorCells() {},
    GROUND_FLOOR_LIFT_M: 1.5,
    ...ground,
  } as GroundServices;
  const camera = new CockpitCamera(viewer, services, { entity: null, track, now: 0 });
  /** Answers how far the eye is from the aircraft. */
  function step(now: number, eastM: number, heightM: number, info: Partial<TrackedAircraftInfo> = {}): number {
    const longitude = eastM / METRES_PER_DEGREE;
    const target = Cartesian3.fromDegrees(longitude, 0, heightM);
    camera.step(target, { latitude: 0, longitude, velocityMps: 250, track: 90, ...info } as TrackedAircraftInfo, now);
    return Cartesian3.distance(target, eyes.at(-1) ?? target);
  }
  return { camera, eyes, step, eyeHeight: () => Cartographic.fromCartesian(eyes.at(-1)!).height };
}

test('a jump of the feed is taken up gently', () => {
  const { eyes, step } = board();
  step(0, 0, 10_000);
  let gap = 0;
  for (let now = 50; now <= 15_000; now += 50) gap = step(now, 500 + now / 4, 10_000);
  const speeds = eyes.slice(1).map((eye, index) => Cartesian3.distance(eye, eyes[index]!) / 0.05);
  expect(Math.max(...speeds)).toBeLessThan(250 * 1.22 + 1);
  expect(gap).toBeLessThan(10);
});

test.each([
  ['slow frames', 400],
  ['a tab that was hidden', 120_000],
])('the view stays with the aircraft through %s', (_, frameMs) => {
  const { step } = board();
  const gaps = Array.from({ length: 20 }, (_, frame) => step(frame * frameMs, (frame * frameMs) / 4, 10_000));
  expect(Math.max(...gaps)).toBeLessThan(60);
});

test('the course turns the short way, 28 degrees a second', () => {
  const { camera, step } = board({}, 1);
  step(100, 0, 10_000, { track: 350 });
  expect(camera.heading).toBeCloseTo(358.2);
});

test('a descent never takes the eye nearer than 12 m to the ground', () => {
  const { step, eyeHeight } = board({ cachedGroundFloor: () => 300 });
  for (let now = 0; now <= 20_000; now += 50) step(now, now / 4, 500 - now / 50);
  expect(eyeHeight()).toBeCloseTo(312, 1);
});

test('on the ground among 3D tiles, the view waits five seconds for their height', () => {
  const { camera, eyes, step, eyeHeight } = board({ meshFloorPreferred: () => true });
  const parked = { onGround: true, velocityMps: 0 };
  step(50, 0, 100, parked);
  step(5_000, 0, 100, parked);
  expect([camera.surface, eyes.length]).toEqual(['acquiring', 0]);
  step(5_050, 0, 100, parked);
  expect(camera.surface).toBe('fallback');
  expect(eyeHeight()).toBeCloseTo(110.5, 1);
});
