import { Cartesian4, Matrix4 } from '@cesium/engine';
import { bench, describe } from 'vitest';
import { Horizon } from '../world/horizon.ts';
import { wipe } from '../world/paintLanes.ts';
import { createTestDetection, spreadObjects } from './testing/testDetection.ts';

const LONG_ENOUGH = { time: 2000, warmupTime: 700 };
const objects = spreadObjects(25_000, 'AIR');
let paintedFrames = 0;
const { position: firstPosition } = objects[0]!;
Object.defineProperty(objects[0], 'position', {
  get() {
    paintedFrames += 1;
    return firstPosition;
  },
});
const { viewer, detection, drawFrame } = createTestDetection([{ id: 'flights', getDetectableObjects: () => objects }]);
const ctx = (document.getElementById('world-overlay-detection-surface') as HTMLCanvasElement).getContext('2d')!;
const { camera } = viewer;
const horizon = new Horizon();
const matrix = new Matrix4();
const clip = new Cartesian4();
drawFrame();

describe('a Detection frame over 25,000 objects', () => {
  bench(
    'floor: projecting the points, and drawing the scanlines',
    () => {
      Matrix4.multiply(camera.frustum.projectionMatrix, camera.viewMatrix, matrix);
      horizon.setCamera(camera.positionWC);
      for (const { position } of objects) {
        if (!horizon.isPointVisible(position)) continue;
        Matrix4.multiplyByVector(matrix, Cartesian4.fromElements(position.x, position.y, position.z, 1, clip), clip);
      }
      wipe(ctx, 1);
      for (let y = 0; y < 900; y += 4) ctx.fillRect(0, y, 1440, 1);
    },
    LONG_ENOUGH,
  );

  bench(
    'while the globe turns',
    () => {
      turnGlobe();
      paintFrame();
    },
    LONG_ENOUGH,
  );

  bench(
    'choosing the callouts anew in every frame',
    () => {
      turnGlobe();
      detection.markSourcesChanged();
      paintFrame();
    },
    LONG_ENOUGH,
  );
});

/** After a slow frame the next one is skipped, which must not count as a fast one. */
function paintFrame(): void {
  for (const before = paintedFrames; paintedFrames === before; ) drawFrame();
}

let turnRad = 0.001;

/** To and fro, and so far that no path of the last frame can be kept. */
function turnGlobe(): void {
  turnRad = -turnRad;
  camera.rotateRight(turnRad);
}
