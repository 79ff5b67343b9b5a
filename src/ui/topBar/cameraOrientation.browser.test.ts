import { Cartesian3, Math as EngineMath, Entity } from '@cesium/engine';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { setNavigationPolicy } from '../../app/navigation.ts';
import { createGlobeViewer } from '../../app/viewer/createViewer.ts';
import { NavigationCoordinator } from '../../data/links/navigationCoordinator.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { type CameraOrientationControls, createCameraOrientationControls } from './cameraOrientationControls.ts';
import { readOrbitPose } from './orbitPose.ts';
import markup from './topBar.html?raw';

let viewer: GlobeViewer;
let controls: CameraOrientationControls;
const showToast = vi.fn();
const button = (id: string) => document.getElementById(id)!;

/** Heading and pitch in whole degrees, as the camera circles what it shows. */
function pose() {
  const { heading, pitch, range } = readOrbitPose(viewer)!;
  const degrees = (angle: number) => Math.round(EngineMath.toDegrees(angle)) % 360;
  return { heading: degrees(heading), pitch: degrees(pitch), range };
}

/** The view after a turn, which the clock of the page drives. */
async function turned(id: string) {
  button(id).click();
  await new Promise((resolve) => setTimeout(resolve, 700));
  viewer.render();
  viewer.render();
  return pose();
}

beforeAll(() => {
  document.body.innerHTML = `${markup}
    <div id="globe-container" style="width: 300px; height: 200px"></div><div id="globe-credits"></div>`;
  viewer = createGlobeViewer({ container: button('globe-container'), creditContainer: button('globe-credits') });
  controls = createCameraOrientationControls({ viewer, showToast });
  setNavigationPolicy(new NavigationCoordinator({ viewer, cancelOrientation: controls.cancel }));
});

beforeEach(() => {
  showToast.mockClear();
  viewer.trackedEntity = undefined;
  viewer.camera.setView({
    destination: Cartesian3.fromDegrees(10, 50, 200_000),
    orientation: { heading: EngineMath.toRadians(350), pitch: EngineMath.toRadians(-89), roll: 0 },
  });
  viewer.render();
});

afterAll(() => {
  controls.destroy();
  viewer.destroy();
});

test('tilts about the middle of the view and back, and turns north up the short way', async () => {
  const { range } = pose();
  const tilted = await turned('tilt-map-view');
  expect(tilted).toMatchObject({ heading: 350, pitch: -35 });
  expect(tilted.range / range).toBeCloseTo(1, 1);
  expect(button('tilt-map-view').ariaPressed).toBe('true');
  expect(button('north-up-view').style.getPropertyValue('--camera-heading')).toBe('350deg');

  expect(await turned('north-up-view')).toMatchObject({ heading: 0, pitch: -35 });
  expect(button('north-up-view').dataset.northUp).toBe('true');
  expect((await turned('tilt-map-view')).pitch).toBe(-89);
  expect(showToast.mock.calls.flat()).toEqual(['Tilted view', 'North up', 'Straight-down view']);
});

test('a second press turns back before the first has ended, and a wheel stops the view where it is', async () => {
  button('tilt-map-view').click();
  viewer.render();
  expect((await turned('tilt-map-view')).pitch).toBe(-89);
  button('tilt-map-view').click();
  viewer.canvas.dispatchEvent(new WheelEvent('wheel'));
  await new Promise((resolve) => setTimeout(resolve, 700));
  viewer.render();
  expect(pose().pitch).toBe(-89);
});

test('stays with what it follows', async () => {
  const aircraft = new Entity({ position: Cartesian3.fromDegrees(10, 50, 10_000) as never });
  aircraft.viewFrom = new Cartesian3(0, -5000, 20_000) as never;
  viewer.entities.add(aircraft);
  viewer.trackedEntity = aircraft;
  viewer.render();
  viewer.render();
  const { pitch } = await turned('tilt-map-view');
  expect(pitch).toBe(-35);
  expect(viewer.trackedEntity).toBe(aircraft);
  expect(viewer.camera.transform[12]).not.toBe(0);
});
