import {
  Camera,
  Cartesian3,
  Ellipsoid,
  Event,
  GeographicProjection,
  HeadingPitchRange,
  Matrix4,
  SceneMode,
} from '@cesium/engine';
import { expect, test } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { viewFromCircle } from './circle.ts';
import { moveAlong } from './moveAlong.ts';
import { freeCamera } from './takeCamera.ts';

/** The engine's camera over a sea without pictures. */
function createSeaView() {
  const mapProjection = new GeographicProjection();
  const scene = {
    mode: SceneMode.SCENE3D,
    mapProjection,
    ellipsoid: Ellipsoid.WGS84,
    drawingBufferWidth: 1440,
    drawingBufferHeight: 900,
    preRender: new Event(),
    globe: { show: true, getHeight: () => 0 },
  };
  const camera = new Camera(scene as never);
  Object.assign(scene, { camera });
  return { scene, camera, trackedEntityChanged: new Event() } as unknown as GlobeViewer;
}

test.each<[string, (viewer: GlobeViewer) => void, boolean]>([
  ['stays with the ship', () => {}, true],
  ['stays where the user has moved it', ({ camera }) => camera.moveRight(5), false],
  ['stays where the user has turned it', ({ camera }) => camera.lookRight(0.01), false],
  ['stays when somebody takes the camera', freeCamera, false],
])('the view %s', (_, interfere, movesAlong) => {
  const viewer = createSeaView();
  const { scene, camera } = viewer;
  const ship = Cartesian3.fromDegrees(4, 52);
  const view = new HeadingPitchRange(1, -0.5, 1200);
  camera.lookAt(ship, view);
  camera.lookAtTransform(Matrix4.IDENTITY);
  let seconds = 0;
  const wait = (duration: number) => {
    for (const end = seconds + duration; seconds < end; seconds += 0.05) scene.preRender.raiseEvent(scene);
  };
  moveAlong(viewer, ship, { now: () => seconds * 1000 });
  wait(1);
  interfere(viewer);
  const before = camera.positionWC.clone();

  Cartesian3.fromDegrees(4.007, 52, 0, undefined, ship); // half a kilometre
  wait(10);
  if (!movesAlong) {
    expect(camera.positionWC).toEqual(before);
    return;
  }
  const { heading, pitch, range } = viewFromCircle(viewer, ship);
  expect(heading).toBeCloseTo(view.heading, 3);
  expect(pitch).toBeCloseTo(view.pitch, 3);
  expect(range).toBeCloseTo(view.range, -1);
});
