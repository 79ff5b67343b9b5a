import { Cartesian3, Cartographic, Math as CesiumMath } from '@cesium/engine';
import { expect, test, vi } from 'vitest';
import { routeSpeedProfile } from './routeCinema.ts';
import {
  advanceRouteFlight,
  createRouteFlight,
  type RouteFlight,
  type RouteFlightOptions,
  type RoutePose,
  routeProgress,
} from './routeFlight.ts';
import { measureRoute, routeCorridorCells } from './routePath.ts';

const FRAME_S = 0.05;

/** A flight along points given as longitude, latitude and perhaps height. */
function fly(points: readonly (readonly number[])[], options: Partial<RouteFlightOptions> = {}): RouteFlight {
  const path = measureRoute(points.map(([lon, lat, height]) => Cartesian3.fromDegrees(lon!, lat!, height)));
  return createRouteFlight({ path, ...options });
}

function run(flight: RouteFlight, seconds: number, look: (pose: RoutePose) => void = () => {}): void {
  for (let t = 0; t < seconds; t += FRAME_S) {
    const pose = advanceRouteFlight(flight, FRAME_S);
    if (!pose.arming) look(pose);
  }
}

const straight = [
  [16, 48],
  [16, 48.1],
];

test('eases in and out, and arrives exactly at the end', () => {
  const long = fly([
    [0, 0],
    [0.35933, 0],
  ]);
  expect([long.durationS, long.ramp]).toEqual([expect.closeTo(1000, 0), expect.closeTo(0.0024, 4)]);
  const short = fly([
    [0, 0],
    [0.00009, 0],
  ]);
  expect([short.durationS, short.ramp]).toEqual([0.5, 0.35]);

  let last = { distance: 0, speed: 0 };
  for (let u = 0; u <= 1.0001; u += 0.001) {
    const next = routeSpeedProfile(u, 0.1);
    // The distance is the sum of the speeds.
    expect(next.distance - last.distance).toBeCloseTo((0.001 * (next.speed + last.speed)) / 2 / 0.9, 5);
    last = next;
  }
  expect(last).toEqual({ distance: expect.closeTo(1), speed: expect.closeTo(0, 4) });

  let finished = 0;
  run(fly(straight, { speed: 'fast' }), 130, (pose) => {
    finished += Number(pose.finished);
  });
  expect(finished).toBeGreaterThan(0);
});

test('clears ground that rises at once, and sinks gently where it falls away', () => {
  // A plateau 500 m high, a kilometre long.
  const floorFn = (lat: number) => (lat > 48.03 && lat < 48.039 ? 700 : 200);
  const flight = fly(straight, { floorFn, cameraHeightM: 3000 });
  let lastM = Number.NaN;
  let highestM = 0;
  run(flight, 250, ({ eye, heightM }) => {
    const { latitude, height } = Cartographic.fromCartesian(eye);
    expect(height).toBeCloseTo(heightM, 3);
    expect(height).toBeGreaterThanOrEqual(floorFn(CesiumMath.toDegrees(latitude)) + 90);
    if (lastM) expect(height).toBeGreaterThan(lastM - 10 * FRAME_S - 0.01);
    highestM = Math.max(highestM, height);
    lastM = height;
  });
  expect(highestM).toBeGreaterThan(790);
  expect(lastM).toBeLessThan(500);
});

test('waits a moment for unknown ground, then keeps the height it has until that is known', () => {
  let known = false;
  const warmFn = vi.fn();
  const probeFn = vi.fn(() => ({ heightM: Number.NaN, sampled: 0, requested: 8 }));
  const floorFn = () => {
    if (known) return 100;
    throw new Error('not yet');
  };
  const flight = fly(straight, { floorFn, warmFn, probeFn, cameraHeightM: 3000 });
  run(flight, 1.1);
  expect(routeProgress(flight)).toMatchObject({ arming: true, progress: 0, meshProbeSpent: true });
  run(flight, 20, ({ heightM }) => expect(heightM).toBeGreaterThanOrEqual(3000));
  expect(routeProgress(flight)).toMatchObject({ arming: false, floorKnown: false });
  expect(probeFn).toHaveBeenCalledTimes(1);
  expect(warmFn.mock.calls.length).toBeGreaterThan(5);
  expect(warmFn.mock.calls[0]![0][0]).toEqual({ lat: 48, lon: 16 });

  known = true;
  run(flight, 60);
  expect(flight.appliedHeightM).toBeLessThan(2500);

  const probed = fly(straight, { probeFn: (cells) => ({ heightM: 350, sampled: cells.length, requested: 8 }) });
  run(probed, 1, ({ heightM }) => expect(heightM).toBeCloseTo(610, -1));
  expect(routeProgress(probed)).toMatchObject({ floorKnown: true, floorFromMeshProbe: true });
});

test('banks into a turn, but not for people who want less motion', () => {
  const corner = [
    [16, 48],
    [16, 48.02],
    [16.03, 48.02],
  ];
  let bank = 0;
  run(fly(corner), 90, ({ bankDeg, up, direction }) => {
    if (bankDeg <= Math.max(1, bank)) return;
    bank = bankDeg;
    // To the right, the inside of this turn.
    const normal = Cartesian3.normalize(Cartesian3.fromDegrees(16, 48.02), new Cartesian3());
    const right = Cartesian3.cross(direction, normal, new Cartesian3());
    expect(Cartesian3.dot(up, right)).toBeGreaterThan(0);
  });
  expect(bank).toBeGreaterThan(3);
  expect(bank).toBeLessThanOrEqual(10);

  run(fly(corner, { reducedMotion: true, floorFn: () => 0 }), 90, ({ bankDeg, heightM }) => {
    expect([bankDeg, heightM]).toEqual([0, 260]);
  });
});

test.each([
  [
    'over the North Pole',
    [
      [20, 89.97],
      [-160, 89.97],
    ],
  ],
  [
    'across the antimeridian',
    [
      [179.98, 10],
      [-179.96, 10],
    ],
  ],
])('flies straight on %s', (_, points) => {
  let last: { eye: Cartesian3; direction: Cartesian3 } | undefined;
  run(fly(points), 180, ({ eye, direction, up }) => {
    expect(Cartesian3.dot(direction, up)).toBeCloseTo(0);
    if (last) {
      expect(Cartesian3.distance(eye, last.eye)).toBeLessThan(5);
      expect(Cartesian3.angleBetween(direction, last.direction)).toBeLessThan(0.01);
    }
    last = { eye: Cartesian3.clone(eye), direction: Cartesian3.clone(direction) };
  });
  const end = Cartesian3.fromDegrees(points[1]![0]!, points[1]![1]!);
  expect(Cartesian3.distance(last!.eye, end)).toBeLessThan(300);
});

test('asks for each piece of ground once, in walking order', () => {
  const { path } = fly(straight);
  const cells = routeCorridorCells(path, 0, 3000);
  expect(cells.slice(0, 3)).toEqual([48, 48.001, 48.002].map((lat) => ({ lat, lon: 16 })));
  expect(cells).toHaveLength(28);
  expect(routeCorridorCells(path, 0, 1e6)).toHaveLength(96);
  expect(routeCorridorCells(path, 0, 0)).toEqual([]);
});
