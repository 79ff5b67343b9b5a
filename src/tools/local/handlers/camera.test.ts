import { Cartesian3, HeadingPitchRange, Transforms } from '@cesium/engine';
import { expect, test } from 'vitest';
import { createTestViewer } from '../../../layers/mobility/testing/testViewer.ts';
import type { ToolContext } from '../toolContext.ts';
import { adjustCameraZoom } from './camera.ts';

function setUp() {
  const { viewer, moveTo } = createTestViewer();
  const screenSpaceCameraController = { minimumZoomDistance: 1, maximumZoomDistance: 100e6 };
  Object.assign(viewer.scene, { screenSpaceCameraController, postProcessStages: [], requestRender() {} });
  const context = { viewer, controls: { cockpitView: {} } } as unknown as ToolContext;
  const zoom = (direction: string, amount: string) => adjustCameraZoom({ direction, amount }, context);
  return { camera: viewer.camera, moveTo, zoom };
}

test('a large zoom ends neither on the ground nor where the Earth is a dot', async () => {
  const { moveTo, zoom } = setUp();
  moveTo(0, 0, 18e6);
  expect(await zoom('in', 'lot')).toMatchObject({ ok: true, afterHeightM: 3.6e6 });
  moveTo(0, 0, 60e6);
  expect(await zoom('out', 'lot')).toMatchObject({ ok: true, afterHeightM: 100e6 });
  expect(await zoom('out', 'lot')).toMatchObject({ ok: false });
});

test('zooming in on a contact that is followed measures to it, not to the ground behind it', async () => {
  const { camera, zoom } = setUp();
  const plane = Transforms.eastNorthUpToFixedFrame(Cartesian3.fromDegrees(0, 0, 10_000));
  camera.lookAtTransform(plane, new HeadingPitchRange(0, -0.5, 4_000));
  await zoom('in', 'little');
  expect(Cartesian3.magnitude(camera.position)).toBeCloseTo(3_000);
});
