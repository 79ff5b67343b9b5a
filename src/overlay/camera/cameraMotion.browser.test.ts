/*
 * Drives the camera on a real globe with a clock made by hand and compares the pose that results.
 * Time passes when run or drawFrames moves nowMs on: run ticks the viewer's clock without drawing,
 * drawFrames renders whole frames. Spoken moves, both kinds of orbit, routes and flights to a
 * target share the one camera, and much of what is tested is which of them gives way. Before each
 * test the camera goes back to the same view, and afterwards motions, flights and tracking are
 * ended. The last test replaces the terrain for good, so it has to stay at the end.
 */
import {
  Cartesian3,
  Math as CesiumMath,
  CustomHeightmapTerrainProvider,
  GeographicTilingScheme,
  Matrix4,
} from '@cesium/engine';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { getRenderGovernorDiagnostics } from '../../app/renderGovernor.ts';
import { isCameraFlying } from '../../engine/cameraState.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { createTestGlobe } from '../../engine/testing/testGlobe.ts';
import {
  activeCameraMotionId,
  adjustOrbitRange,
  getActiveCameraMotion,
  initCameraVerbs,
  interruptCameraMotion,
  interruptCameraMotionIfActive,
} from './cameraMotion.ts';
import { flyRoute } from './flyRoute.ts';
import { endFlightsOnGesture } from './globeGesture.ts';
import { type MoveCameraParams, moveCamera } from './moveCamera.ts';
import { OrbitController } from './orbitController.ts';
import { flyToWorldTarget } from './worldFocus.ts';

let viewer: GlobeViewer;
let nowMs = 0;
/**
 * Handed to the camera verbs and to the landmark orbits, so that seconds of motion take no real
 * time.
 */
const now = () => nowMs;
/**
 * Stands for the search for what the camera looks at. Undefined means that there is nothing to
 * circle.
 */
const findTarget = vi.fn<() => Cartesian3 | undefined>();

beforeAll(() => {
  viewer = createTestGlobe({ width: 300, height: 200 });
  // Otherwise the engine would draw frames of its own between the steps of a test.
  viewer.useDefaultRenderLoop = false;
  // The pointer of these tests does not exist.
  viewer.canvas.setPointerCapture = () => {};
  viewer.scene.globe.show = true;
  initCameraVerbs(viewer, findTarget, { now });
  endFlightsOnGesture(viewer);
});

afterAll(() => viewer.destroy());

beforeEach(() => lookDownAt(16, 48));

// The viewer is shared, so a motion, a flight or a locked camera left behind would carry over into
// the next test.
afterEach(() => {
  interruptCameraMotion();
  viewer.trackedEntity = undefined;
  viewer.camera.cancelFlight();
  viewer.camera.lookAtTransform(Matrix4.IDENTITY);
});

/** Puts the camera south of a place on the ground, 10 km up, with the place in the middle of the screen. */
function lookDownAt(lon: number, lat: number, { heading = 0, rangeM = 20_000 } = {}): void {
  const target = Cartesian3.fromDegrees(lon, lat);
  // The height is 20 km × sin 30° = 10 km. With another heading the camera stands on another side
  // of the place.
  viewer.camera.lookAt(target, { heading: CesiumMath.toRadians(heading), pitch: -Math.PI / 6, range: rangeM });
  // lookAt leaves the camera in the target's frame of reference. The identity frees it again and
  // keeps its place in the world.
  viewer.camera.lookAtTransform(Matrix4.IDENTITY);
  findTarget.mockReturnValue(target);
}

/**
 * Passes the time in frames, the last one cut short to fit. Flights of the engine stand still
 * meanwhile, since they advance with rendered frames. The tiny limit keeps rounding errors from
 * adding another frame.
 */
function run(seconds: number, frameS = 0.05): void {
  for (let left = seconds; left > 1e-9; left -= frameS) {
    nowMs += Math.min(left, frameS) * 1000;
    viewer.clock.tick();
  }
}

/**
 * For whatever depends on the scene being rendered, which run doesn't do.
 */
function drawFrames(count: number, frameS: number): void {
  for (let frame = 0; frame < count; frame++) {
    nowMs += frameS * 1000;
    viewer.render();
  }
}

/**
 * Degrees and metres. Heading and roll run from -180 to 180, so a turn to the left from north
 * reads -15 and not 345.
 */
function pose() {
  const { camera } = viewer;
  const { longitude, latitude, height } = camera.positionCartographic;
  return {
    lon: CesiumMath.toDegrees(longitude),
    lat: CesiumMath.toDegrees(latitude),
    height,
    heading: CesiumMath.toDegrees(CesiumMath.negativePiToPi(camera.heading)),
    pitch: CesiumMath.toDegrees(camera.pitch),
    roll: CesiumMath.toDegrees(CesiumMath.negativePiToPi(camera.roll)),
  };
}

/**
 * An orbit holds the camera in its target's frame; any other transform than the identity means
 * that it is still locked.
 */
const isFree = () => Matrix4.equals(viewer.camera.transform, Matrix4.IDENTITY);
/**
 * A press alone is a click; with the 20 pixels of movement below it becomes a drag. The tests
 * expect different answers to the two.
 */
const press = () => viewer.canvas.dispatchEvent(new PointerEvent('pointerdown', { clientX: 50, clientY: 50 }));
const drag = () => {
  press();
  viewer.canvas.dispatchEvent(new PointerEvent('pointermove', { clientX: 70, clientY: 50 }));
};

describe('spoken moves', () => {
  // Each case starts at a pitch of -30° and a heading of 0°. A single step changes either by 15°,
  // while a continuous turn makes 10° a second, 50° in 5 s. Continuous tilting ends at the limits,
  // -5° and -89°. Capitals are accepted, and a tilt to the left counts as down.
  test.each<[MoveCameraParams, Partial<ReturnType<typeof pose>>]>([
    [
      { motion: 'tilt', direction: 'up' },
      { pitch: -15, heading: 0 },
    ],
    [
      { motion: 'Tilt', direction: 'left' },
      { pitch: -45, heading: 0 },
    ],
    [
      { motion: 'rotate', direction: 'left' },
      { pitch: -30, heading: -15, roll: 0 },
    ],
    [
      { motion: 'rotate', direction: 'right', mode: 'continuous' },
      { pitch: -30, heading: 50, roll: 0 },
    ],
    [{ motion: 'tilt', direction: 'up', mode: 'continuous' }, { pitch: -5 }],
    [{ motion: 'tilt', direction: 'down', speed: 'fast', mode: 'continuous' }, { pitch: -89 }],
  ])('%o', (params, expected) => {
    expect(moveCamera(params)).toMatchObject({ ok: true });
    run(5);
    for (const [name, value] of Object.entries(expected)) {
      expect(Math.abs(pose()[name as keyof typeof expected] - value), name).toBeLessThan(1.1);
    }
  });

  test('pan by a quarter of the height', () => {
    const from = Cartesian3.clone(viewer.camera.positionWC);
    // About 10 km, so the camera should move some 2.5 km. It is read before the move, which may
    // change it.
    const { height } = pose();
    moveCamera({ motion: 'pan', direction: 'right' });
    run(1);
    expect(Cartesian3.distance(from, viewer.camera.positionWC)).toBeCloseTo(height / 4, 0);
    // A motion that has ended must also give back its hold on the render governor, or frames would
    // go on being drawn for nothing.
    expect(getRenderGovernorDiagnostics().holds).toEqual([]);
  });

  test('are refused in words when they make no sense', () => {
    const refusal = (params: MoveCameraParams) => moveCamera(params) as { error?: string };
    expect(refusal({ motion: 'Fly' }).error).toBe('Unknown motion "Fly" — use orbit, pan, tilt, rotate, or stop.');
    expect(refusal({}).error).toMatch('Unknown motion');
    expect(refusal({ motion: 'pan' }).error).toBe('pan needs a direction (left/right/up/down).');
    expect(refusal({ motion: 'rotate', direction: 'up' }).error).toBe('rotate needs left or right.');
    // Straight down is already beyond the lower limit of -89°; the -0.05 rad below are about
    // -2.9°, above the upper limit of -5°.
    viewer.camera.setView({ orientation: { pitch: -Math.PI / 2 } });
    expect(refusal({ motion: 'tilt', direction: 'down' }).error).toMatch(/^Already looking straight down/);
    viewer.camera.setView({ orientation: { pitch: -0.05 } });
    expect(refusal({ motion: 'tilt', direction: 'up' }).error).toMatch(/^Already at the upper tilt limit/);
    viewer.trackedEntity = viewer.entities.add({ name: 'KLF622' });
    expect(refusal({ motion: 'orbit' }).error).toMatch(/^Already following KLF622 —/);
    // 0 stands for no motion: none of the refused requests may have started one.
    expect(activeCameraMotionId()).toBe(0);
  });

  test('leave the camera where it was after a long sleep', () => {
    moveCamera({ motion: 'rotate', direction: 'right', mode: 'continuous' });
    run(0.1);
    // A single frame that lasts an hour. At 10° a second it would add 36,000°, so the time that
    // one frame counts for must be limited.
    run(3600, 3600);
    expect(pose().heading).toBeLessThan(5);
  });
});

describe('the orbit', () => {
  // The circles have a radius of about 17 km, while the polar targets lie 1.1 km and 5.6 km from
  // their poles. The camera therefore goes round the pole too, where longitude and heading change
  // abruptly.
  test.each([
    ['in the middle of Europe', 16, 48],
    ['beside the North Pole', 20, 89.99],
    ['on the far side of the South Pole', 20, -89.95],
    ['across the antimeridian', 179.99, 10],
  ])('begins without a jump and turns about its target %s', (_, lon, lat) => {
    // A heading other than north shows whether the orbit starts from the bearing that the camera
    // has.
    lookDownAt(lon, lat, { heading: 100 });
    const target = Cartesian3.fromDegrees(lon, lat);
    const from = Cartesian3.clone(viewer.camera.positionWC);
    moveCamera({ motion: 'orbit', mode: 'continuous', speed: 'fast' });
    // One frame: a camera put on the wrong side of the circle would already be kilometres away.
    run(0.05);
    expect(Cartesian3.distance(from, viewer.camera.positionWC)).toBeLessThan(500);
    // About half a turn at the fast speed. Opposite points of the circle are 2 × 20 km × cos 30° =
    // 34.6 km apart, hence the 34 km below.
    run(12);
    expect(Cartesian3.distance(target, viewer.camera.positionWC)).toBeCloseTo(20_000, 0);
    // Half way round.
    expect(Cartesian3.distance(from, viewer.camera.positionWC)).toBeGreaterThan(34_000);
    expect(interruptCameraMotion()).toEqual({ wasActive: true, reason: 'interrupt', leveled: false });
    expect(isFree()).toBe(true);
  });

  test('turns the picture when it looks straight down, and widens on request', () => {
    // Looking straight down, the camera is above its target and has no circle to follow, so the
    // turn shows in the heading alone.
    viewer.camera.setView({ destination: Cartesian3.fromDegrees(16, 48, 4_000_000) });
    moveCamera({ motion: 'orbit', direction: 'left' });
    run(1);
    expect(pose().heading).toBeCloseTo(-30, 0);
    // The single orbit is over after its 30°, so there is no range left to change.
    expect(adjustOrbitRange(2)).toBe(false);

    moveCamera({ motion: 'orbit', mode: 'continuous' });
    expect(adjustOrbitRange(2)).toBe(true);
    run(0.1);
    // Twice 4,000 km would be 8,000 km, but the range stops at 5,000 km.
    expect(pose().height).toBeCloseTo(5_000_000, -3);
  });

  test('waits for a flight to end, and gives up when there is nothing to circle', () => {
    viewer.camera.flyTo({ destination: Cartesian3.fromDegrees(17, 48, 9000), duration: 9 });
    // Passes the start straight through, so that the test can see which options moveCamera hands
    // to its runner.
    const runner = vi.fn((start: () => unknown) => start());
    expect(moveCamera({ motion: 'orbit' }, runner)).toMatchObject({ armed: 'waiting-for-arrival' });
    expect(runner).toHaveBeenCalledWith(expect.any(Function), { keep: 'flight' });
    expect(adjustOrbitRange(2)).toBe(false);
    // No frame is rendered, so the flight can't arrive, and the orbit has to go on waiting with
    // its hold on rendering.
    run(2);
    expect(isCameraFlying(viewer.scene)).toBe(true);
    expect(getRenderGovernorDiagnostics().holds).toEqual(['camera-verb']);
    viewer.camera.cancelFlight();
    // The orbit doesn't begin as soon as the flight is over: the camera is still free after 0.7 s
    // and locked after 1 s.
    run(0.7);
    expect(isFree()).toBe(true);
    run(0.3);
    expect(isFree()).toBe(false);
    run(1);
    expect(getActiveCameraMotion()).toBeNull();

    findTarget.mockReturnValue(undefined);
    expect(moveCamera({ motion: 'orbit' })).toMatchObject({ armed: 'waiting-for-arrival' });
    // Without a target the wait has an end: the orbit is still pending after 29 s and given up by
    // 31 s.
    run(29);
    expect(getActiveCameraMotion()).toMatchObject({ kind: 'orbit', mode: 'once' });
    run(2);
    expect(getActiveCameraMotion()).toBeNull();
  });
});

describe('who moves the camera', () => {
  const landmark = Cartesian3.fromDegrees(16, 48, 200);
  const route = [
    {
      type: 'route',
      path: [
        { lat: 48, lon: 16 },
        { lat: 48.2, lon: 16 },
      ],
    },
  ];
  const ship = { kind: 'vessel', id: '1', label: 'NORDIC AURORA', position: landmark } as const;
  const onStop = vi.fn();

  /** Every way to move the camera, and whether it is doing so. */
  const movers = {
    verb: {
      start: () => void moveCamera({ motion: 'pan', direction: 'left', mode: 'continuous' }),
      isMoving: () => getActiveCameraMotion()?.kind === 'pan',
    },
    orbit: {
      start: () => void moveCamera({ motion: 'orbit', mode: 'continuous' }),
      isMoving: () => getActiveCameraMotion()?.kind === 'orbit',
    },
    route: {
      start: () => void flyRoute(route),
      isMoving: () => getActiveCameraMotion()?.kind === 'route',
    },
    landmark: {
      start: () => landmarkOrbit.start(landmark),
      isMoving: () => landmarkOrbit.active,
    },
    focus: {
      start: () => void flyToWorldTarget(viewer, ship),
      // Such a flight belongs to the engine, so its state is read from the scene and not from the
      // active motion.
      isMoving: () => isCameraFlying(viewer.scene),
    },
  };
  // The movers above read this when they are called, so each test gets the controller made just
  // before it.
  let landmarkOrbit: OrbitController;

  // A controller remembers the distance of its last orbit; a new one keeps that from reaching the
  // next test.
  beforeEach(() => {
    landmarkOrbit = new OrbitController(viewer, { onStop, now });
  });
  afterEach(() => landmarkOrbit.stop());

  const names = Object.keys(movers) as (keyof typeof movers)[];
  // An orbit asked for during a flight waits until that has arrived.
  const pairs = names.flatMap((older) =>
    names
      .filter((newer) => newer !== older && !(older === 'focus' && newer === 'orbit'))
      .map((newer) => [older, newer]),
  ) as [keyof typeof movers, keyof typeof movers][];

  // Five movers make 20 ordered pairs, 19 without the orbit that waits for a flight. The list of
  // all that still move must hold the newer one alone.
  test.each(pairs)('the newest: %s gives way to %s', (older, newer) => {
    movers[older].start();
    run(0.1);
    expect(movers[older].isMoving()).toBe(true);
    movers[newer].start();
    run(0.1);
    expect(names.filter((name) => movers[name].isMoving())).toEqual([newer]);
  });

  test.each(names)('the user, who drags the globe or turns the wheel during %s', (name) => {
    // Each mover is started anew for the second touch, since the first has ended it.
    for (const touch of [drag, () => viewer.canvas.dispatchEvent(new WheelEvent('wheel', { deltaY: 1 }))]) {
      movers[name].start();
      run(0.1);
      viewer.render();
      touch();
      // No time passes after the touch: the motion must end within the event itself, before
      // another frame can pull against the user's hand.
      expect(movers[name].isMoving()).toBe(false);
      expect(isFree()).toBe(true);
      expect(getRenderGovernorDiagnostics().holds).toEqual([]);
    }
  });

  test('somebody else: a flight of the engine, or whatever is followed from now on', () => {
    for (const name of ['verb', 'orbit', 'route', 'landmark'] as const) {
      movers[name].start();
      run(0.1);
      // This flight starts behind the motions' backs. They have to notice it and stop without
      // cancelling it.
      viewer.camera.flyTo({ destination: Cartesian3.fromDegrees(17, 48, 9000), duration: 9 });
      run(0.1);
      viewer.render();
      // The name is part of the comparison, so that a failure tells which mover it was.
      expect([name, movers[name].isMoving(), isCameraFlying(viewer.scene)]).toEqual([name, false, true]);

      movers[name].start();
      run(0.1);
      viewer.trackedEntity = viewer.entities.add({ position: landmark });
      // Checked without another tick, so setting the tracked entity must itself end the motion.
      expect([name, movers[name].isMoving()]).toEqual([name, false]);
      viewer.trackedEntity = undefined;
    }
  });

  test('a ship that was clicked, seen from where the camera already looked', async () => {
    lookDownAt(16, 48, { heading: 70 });
    // This flight lasts 0.1 s of real time, so the test waits and renders instead of moving its
    // own clock.
    flyToWorldTarget(viewer, { ...ship, durationSec: 0.1 });
    await vi.waitFor(() => {
      viewer.render();
      expect(isCameraFlying(viewer.scene)).toBe(false);
    });
    expect(Cartesian3.distance(landmark, viewer.camera.positionWC)).toBeCloseTo(1200, 0);
    // The heading of 70° is the one the camera had before the flight, not one that the target
    // brings along.
    expect([pose().heading, pose().pitch].map(Math.round)).toEqual([70, -30]);
    expect(isFree()).toBe(true);
  });

  test('not an owner whose motion is long over', () => {
    expect(interruptCameraMotionIfActive(0).wasActive).toBe(false);
    movers.route.start();
    const own = activeCameraMotionId();
    movers.verb.start();
    // The route's id went out of date when the pan replaced it. A late cancel by the route's owner
    // must not stop the pan.
    expect(interruptCameraMotionIfActive(own)).toEqual({ wasActive: false, reason: 'owner-cancel', leveled: false });
    // Ends the active motion before the start function runs. The stop must still report that
    // something was stopped, so it can't wait until then to look.
    const freeAndStart = <Result>(start: () => Result) => {
      interruptCameraMotion('explicit-navigation');
      return start();
    };
    expect(moveCamera({ motion: 'stop' }, freeAndStart)).toMatchObject({ stopped: true });
    expect(moveCamera({ motion: 'stop' })).toMatchObject({ stopped: false });
  });

  test('a landmark keeps its distance from orbit to orbit, and a click leaves it turning', () => {
    // The mock is shared by the tests of this group, which may have called it already.
    onStop.mockClear();
    expect(landmarkOrbit.toggle(null)).toBe(false);
    expect(landmarkOrbit.toggle(landmark, { radius: 1200, pitch: -40 })).toBe(true);
    // Ten seconds at 6° a second.
    drawFrames(40, 0.25);
    expect(pose().heading).toBeCloseTo(60, 0);
    drawFrames(1, 3600);
    expect(pose().heading).toBeLessThan(65);
    press();
    // False means that the toggle switched the orbit off, so it was still turning after the click.
    expect(landmarkOrbit.toggle(landmark)).toBe(false);
    expect(onStop).toHaveBeenCalledTimes(1);
    // No radius is given, and the 1,200 m of the first orbit still hold. So does its pitch of
    // -40°, in spite of the 0 asked for here.
    landmarkOrbit.toggle(landmark, { pitch: 0 });
    viewer.render();
    expect(Cartesian3.distance(landmark, viewer.camera.positionWC)).toBeCloseTo(1200, 0);
    expect(pose().pitch).toBeCloseTo(-40, 0);
  });
});

test('never stays inside a mountain', async () => {
  // A plain with a ridge 3 km high north of 48.02°.
  viewer.terrainProvider = new CustomHeightmapTerrainProvider({
    width: 16,
    height: 16,
    callback(x, y, level) {
      const { south, north } = new GeographicTilingScheme().tileXYToRectangle(x, y, level);
      // Sixteen rows from the north edge of the tile to the south edge, the order in which a
      // heightmap is read. Each is then repeated across the 16 columns.
      const rows = Array.from({ length: 16 }, (_, row) => CesiumMath.toDegrees(north - ((north - south) * row) / 15));
      return Float32Array.from(rows.flatMap((lat) => Array(16).fill(lat > 48.02 ? 3000 : 0)));
    },
  });
  const target = Cartesian3.fromDegrees(16, 48);
  // Without a loaded tile the height is NaN, and a comparison with it fails instead of passing by
  // accident.
  const groundAt = () => viewer.scene.globe.getHeight(viewer.camera.positionCartographic) ?? Number.NaN;
  // Above the ridge, so that its fine tiles are loaded before a motion depends on them.
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(16, 48.03, 9000) });
  await vi.waitFor(
    () => {
      viewer.render();
      expect(groundAt()).toBeGreaterThan(2900);
    },
    { timeout: 50_000, interval: 20 },
  );

  // Both circles lead through the ridge.
  const orbit = new OrbitController(viewer, { now });
  // At this pitch the camera would be about 4,000 m × sin 10° = 695 m up, far below the top of the
  // ridge.
  orbit.start(target, { radius: 4000, pitch: -10 });
  // Half a turn at once, which would otherwise take 30 s.
  orbit.angle = Math.PI;
  drawFrames(1, 0.05);
  expect(pose().height).toBeGreaterThan(groundAt());
  orbit.stop();

  viewer.camera.lookAt(target, { heading: 0, pitch: -0.2, range: 4000 });
  viewer.camera.lookAtTransform(Matrix4.IDENTITY);
  findTarget.mockReturnValue(target);
  moveCamera({ motion: 'orbit', speed: 'fast', mode: 'continuous' });
  // Twelve seconds, about half a turn at the fast speed, bring the camera from the south of the
  // target to the ridge in the north.
  drawFrames(60, 0.2);
  expect(pose().height).toBeGreaterThan(groundAt());

  // Starts 100 m above the ridge and sinks for 8 s, so the ground has to stop it.
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(16, 48.03, 3100), orientation: { pitch: 0 } });
  moveCamera({ motion: 'pan', direction: 'down', mode: 'continuous' });
  drawFrames(40, 0.2);
  expect(pose().height).toBeGreaterThan(groundAt());
});
