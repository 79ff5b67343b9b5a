import {
  CallbackPositionProperty,
  Cartesian3,
  type Entity,
  Matrix4,
  ReferenceFrame,
  TrackingReferenceFrame,
} from '@cesium/engine';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { createTestGlobe } from '../../engine/testing/testGlobe.ts';
import type { WorldOverlayEntry } from '../worldOverlayEntry.ts';
import { clearSelectedEntityContextForLayer, registerEntityContext, selectEntityContext } from './entityContext.ts';
import {
  applyTrackedCameraFrame,
  clampTrackedCameraPosition,
  TRACKED_CAMERA_MAX_WAIT_FRAMES,
  trackedModelScaleForPixelCap,
} from './trackedCamera.ts';
import type { TrackedEntity } from './trackedEntity.ts';
import {
  destroyTrackedReadout,
  getActiveTrackedReadoutId,
  initTrackedReadout,
  refreshTrackedReadout,
  trackedLabelModelFromText,
} from './trackedReadout.ts';

// Frames drawn without a graphics card can take long.
vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

let viewer: GlobeViewer;
const behind = new Cartesian3(0, -8_000, 5_500);

beforeAll(() => {
  viewer = createTestGlobe({ width: 150, height: 100 });
});

afterEach(() => {
  viewer.trackedEntity = undefined;
  viewer.entities.removeAll();
});

afterAll(() => viewer.destroy());

/** An aircraft as a layer would add it; `place.now` moves it. */
function addAircraft(address: string, text: string) {
  const place: { now: Cartesian3 | undefined } = { now: Cartesian3.fromDegrees(10, 50, 10_000) };
  const entity = viewer.entities.add({
    id: address,
    position: new CallbackPositionProperty(() => place.now, false, ReferenceFrame.FIXED),
    viewFrom: behind,
    trackingReferenceFrame: TrackingReferenceFrame.ENU,
    point: {},
  }) as Entity & TrackedEntity;
  entity.zlmTrackedId = `flights:${address}`;
  entity.zlmDisplayPosition = () => place.now;
  entity.zlmLabelModel = trackedLabelModelFromText(text);
  return { entity, place };
}

async function frames(count: number): Promise<void> {
  for (let i = 0; i < count; i++) {
    await new Promise<void>((resolve) => {
      const remove = viewer.scene.postRender.addEventListener(() => {
        remove();
        resolve();
      });
    });
  }
}

const range = (to: Cartesian3) => Cartesian3.distance(viewer.camera.positionWC, to);

test('frames a contact, moves along with it, and never comes too close or passes through', async () => {
  const { screenSpaceCameraController: controller } = viewer.scene;
  controller.minimumZoomDistance = 500;
  const { entity, place } = addAircraft('abc123', 'OS 87');
  viewer.trackedEntity = entity;
  const stop = applyTrackedCameraFrame(viewer, entity, behind)!;
  expect([controller.inertiaZoom, controller.minimumZoomDistance]).toEqual([0, 500]);
  await frames(4);
  expect(range(place.now!)).toBeCloseTo(Cartesian3.magnitude(behind), 0);

  place.now = Cartesian3.fromDegrees(11, 50, 10_000);
  await frames(3);
  expect(range(place.now)).toBeCloseTo(Cartesian3.magnitude(behind), 0);

  const { camera } = viewer;
  const side = Cartesian3.normalize(camera.position, new Cartesian3());
  for (const amount of [range(place.now) - 100, 2_000]) {
    camera.move(camera.direction, amount);
    await frames(2);
    expect(range(place.now)).toBeCloseTo(150, 0);
    expect(Cartesian3.dot(camera.position, side)).toBeGreaterThan(140);
  }

  viewer.trackedEntity = undefined;
  await frames(2);
  expect([controller.inertiaZoom, controller.minimumZoomDistance]).toEqual([0.8, 500]);
  expect(Matrix4.equals(camera.transform, Matrix4.IDENTITY)).toBe(true);
  stop();
});

test('shows the contact beside a panel that covers the middle, and in the middle again without it', async () => {
  const { entity, place } = addAircraft('abc123', 'OS 87');
  const sheet = document.createElement('div');
  sheet.id = 'command-dock';
  sheet.style.cssText = 'position: absolute; top: 46px; left: 0; width: 150px; height: 54px';
  document.body.append(sheet);
  viewer.trackedEntity = entity;
  applyTrackedCameraFrame(viewer, entity, behind);
  const shownAt = () => viewer.scene.cartesianToCanvasCoordinates(place.now!)!.y;
  await frames(4);
  expect(shownAt()).toBeCloseTo(20, 0);
  expect(range(place.now!)).toBeCloseTo(Cartesian3.magnitude(behind), 0);
  sheet.remove();
  await expect
    .poll(
      async () => {
        await frames(1);
        return Math.abs(shownAt() - 50);
      },
      { timeout: 20_000 },
    )
    .toBeLessThan(1.5);
});

test('gives up on a contact that never gets a position, and on an empty offset', async () => {
  const { screenSpaceCameraController: controller, preUpdate } = viewer.scene;
  const { entity, place } = addAircraft('abc123', 'OS 87');
  place.now = undefined;
  viewer.trackedEntity = entity;
  applyTrackedCameraFrame(viewer, entity, behind);
  for (let i = 1; i < TRACKED_CAMERA_MAX_WAIT_FRAMES; i++) preUpdate.raiseEvent();
  expect(controller.inertiaZoom).toBe(0);
  preUpdate.raiseEvent();
  expect(controller.inertiaZoom).toBe(0.8);

  place.now = Cartesian3.fromDegrees(10, 50, 10_000);
  applyTrackedCameraFrame(viewer, entity, new Cartesian3());
  preUpdate.raiseEvent();
  expect(controller.inertiaZoom).toBe(0.8);
});

test('a quick turn round the contact is no passage through it', () => {
  const camera = { position: new Cartesian3(0, 9_000, 0), direction: new Cartesian3(0, -1, 0) };
  expect(clampTrackedCameraPosition(camera, new Cartesian3(0, -9_000, 0))).toBe(false);
  expect(camera.position.y).toBe(9_000);
});

test('caps the size of a tracked model on the screen', () => {
  const view = { baseScale: 1, nativeRadiusM: 10, rangeM: 250, viewportHeightPx: 1_000, fovyRad: Math.PI / 3 };
  expect(trackedModelScaleForPixelCap({ ...view, maximumPixelSize: 20 })).toBeCloseTo(0.289, 3);
  expect(trackedModelScaleForPixelCap({ ...view, maximumPixelSize: 100 })).toBe(1);
});

test('one card names the tracked contact, else what was selected in a layer that wants it', () => {
  let shown: readonly WorldOverlayEntry[] = [];
  initTrackedReadout(viewer, {
    host: {
      setEntries: (_, entries) => {
        shown = entries;
      },
      clearSource: () => {
        shown = [];
        return true;
      },
      setVisible: vi.fn(),
    },
  });
  const { entity: camera } = addAircraft('cam', 'Main Street · north');
  camera.zlmTrackedId = undefined;
  registerEntityContext(camera, { id: 'cam', layerId: 'alpr-cameras' });
  selectEntityContext(camera);
  expect(shown).toMatchObject([{ id: 'entity:cam', title: 'Main Street', details: ['north'] }]);

  const { entity: plane } = addAircraft('abc123', 'OS 87\nA320 · FL 350');
  viewer.trackedEntity = plane;
  clearSelectedEntityContextForLayer('alpr-cameras');
  expect(shown).toMatchObject([{ id: 'flights:abc123', title: 'OS 87', details: ['A320 · FL 350'] }]);

  refreshTrackedReadout(camera);
  expect(getActiveTrackedReadoutId()).toBe('flights:abc123');
  plane.zlmLabelModel = trackedLabelModelFromText(' ');
  refreshTrackedReadout(plane);
  expect(shown).toEqual([]);
  destroyTrackedReadout();
});
