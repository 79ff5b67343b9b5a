import { Cartesian3, GeometryInstance, GroundPolylineGeometry, GroundPolylinePrimitive } from '@cesium/engine';
import { bench, describe } from 'vitest';
import { BHOTE_KOSHI_FLOOD_PATH } from '../../../contract/bhoteKoshiFloodPath.ts';
import { createTestGlobe, drawnFrames } from '../../engine/testing/testGlobe.ts';
import { CORRIDOR_STROKES } from './event/corridorView.ts';
import { createGrowingLine, prepareGrowingLines } from './growingLine.ts';

const viewer = createTestGlobe({ width: 64, height: 64 });
const { scene } = viewer;
const points = Cartesian3.fromDegreesArray(BHOTE_KOSHI_FLOOD_PATH.flat());
viewer.camera.setView({ destination: Cartesian3.fromDegrees(85.32, 28.13, 80_000) });
await prepareGrowingLines();
const line = createGrowingLine(scene, points, CORRIDOR_STROKES);
line.draw(1);
await drawnFrames(viewer, 10);
viewer.useDefaultRenderLoop = false;
// Without a graphics card, filling the pixels would hide all else. It costs the same in all three cases.
Object.assign(scene.canvas.getContext('webgl2')!, { drawElements() {}, drawArrays() {}, clear() {} });
let frames = 0;

function frame(): void {
  scene.requestRender();
  viewer.render();
}

describe('a frame of the river line with all 489 points', () => {
  bench('floor: the line stands still', frame, { warmupTime: 3_000 });

  bench('growing', () => {
    line.draw(1 - (++frames % 50) / 100);
    frame();
  });

  bench('for comparison: rebuilt in every frame', () => {
    scene.groundPrimitives.removeAll();
    for (const { widthPx: width } of CORRIDOR_STROKES) {
      const geometryInstances = new GeometryInstance({
        geometry: new GroundPolylineGeometry({ positions: points, width }),
      });
      scene.groundPrimitives.add(new GroundPolylinePrimitive({ geometryInstances, asynchronous: false }));
    }
    frame();
  });
});
