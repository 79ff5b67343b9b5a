import { Cartesian3, Event, Matrix4 } from '@cesium/engine';
import { expect, test } from 'vitest';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { freeCamera } from '../../../overlay/camera/takeCamera.ts';
import type { Mission } from './mission.ts';
import { MissionCamera } from './missionCamera.ts';

test('whoever takes the camera takes it off the launch pad', () => {
  const site = Cartesian3.fromDegrees(-80, 28);
  const pad = Matrix4.fromTranslation(site);
  const camera = {
    transform: Matrix4.IDENTITY,
    frustum: {},
    flyTo: ({ complete }: { complete(): void }) => complete(),
    lookAt: () => camera.lookAtTransform(pad),
    lookAtTransform(transform: Matrix4) {
      camera.transform = transform;
    },
  };
  const viewer = { camera, trackedEntityChanged: new Event() } as unknown as GlobeViewer;
  new MissionCamera(viewer).focusMission({ site, flight: null } as unknown as Mission);
  expect(camera.transform).toBe(pad);
  freeCamera();
  expect(camera.transform).toBe(Matrix4.IDENTITY);
});
