import { Cartesian3, Cartographic, Event } from '@cesium/engine';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../engine/globeViewer.ts';
import { flyInToStartView } from './startView.ts';

type Phase = 'shown' | 'awaited' | 'missing';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/** A flight over a map whose finest pictures match the screen pixel for pixel from `finestHeightM` up. */
function startFlight(phase: Phase, finestHeightM = 0) {
  const heights: number[] = [];
  const sky = { phase, finestHeightM, takeCamera: () => {} };
  const onDescent = vi.fn();
  const preUpdate = new Event();
  const camera = {
    positionWC: new Cartesian3(),
    setView({ destination }: { destination: Cartesian3 }) {
      camera.positionWC = destination;
      heights.push(Math.round(Cartographic.fromCartesian(destination).height));
    },
  };
  const scene = { preUpdate, tweens: [] };
  const viewer = { camera, scene, trackedEntityChanged: new Event() };
  flyInToStartView(viewer as unknown as GlobeViewer, {
    map: { getPhase: () => sky.phase, getImageryHostTileset: () => null },
    onDescent,
    onCameraTaken(listener) {
      sky.takeCamera = listener;
      return () => {};
    },
    mapPixelWidthOf: () => sky.finestHeightM / heights.at(-1)!,
  });
  const heightAfter = (seconds: number) => {
    for (let frame = 0; frame < seconds * 20; frame++) {
      vi.advanceTimersByTime(50);
      preUpdate.raiseEvent();
    }
    return heights.at(-1);
  };
  return { sky, camera, onDescent, heightAfter };
}

test('flies down to the first city', () => {
  const flight = startFlight('shown');
  expect([0.4, 2.1, 2.1].map(flight.heightAfter)).toEqual([25_000, 12_800, 600]);
  expect(flight.onDescent).toHaveBeenCalledOnce();
});

test.each<[string, (flight: ReturnType<typeof startFlight>) => void]>([
  ['an ordered move', ({ sky }) => sky.takeCamera()],
  [
    'a drag of the mouse',
    ({ camera }) => void Object.assign(camera, { positionWC: Cartesian3.fromDegrees(-97.7, 30.3, 25_000) }),
  ],
])('%s ends the flight', (_, takeCamera) => {
  const flight = startFlight('shown');
  flight.heightAfter(0.4);
  takeCamera(flight);
  expect(flight.heightAfter(9)).toBe(25_000);
});

test('sinks no lower than the pictures are fine enough for', () => {
  const { sky, heightAfter } = startFlight('shown', 12 * 5_000);
  const height = heightAfter(60)!;
  expect(height).toBeGreaterThan(3_500);
  expect(height).toBeLessThan(5_100);
  sky.finestHeightM = 0;
  expect(heightAfter(4)).toBe(600);
});

test('waits over the whole globe while there is nothing to see of the city', () => {
  const late = startFlight('awaited');
  expect(late.heightAfter(30)).toBe(18_000_000);
  late.sky.phase = 'shown';
  expect(late.heightAfter(10)).toBe(600);

  const slow = startFlight('shown', 1e9);
  expect(slow.heightAfter(1)).toBe(25_000);
  expect(slow.heightAfter(2)).toBeGreaterThan(15_000_000);
});

test.each([0, 2, 3.5])(
  'a map that is given up after %i s leaves the camera with the whole globe, for good',
  (seconds) => {
    const { sky, heightAfter } = startFlight(seconds === 0 ? 'missing' : 'shown');
    heightAfter(seconds);
    sky.phase = 'missing';
    expect(heightAfter(1)).toBe(18_000_000);
    sky.phase = 'shown';
    expect(heightAfter(9)).toBe(18_000_000);
  },
);
