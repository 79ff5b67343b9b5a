import { Cartesian3 } from '@cesium/engine';
import { createTestGlobe } from '../../../engine/testing/testGlobe.ts';
import { destroyWorldOverlay, initWorldOverlay } from '../../world/worldOverlay.ts';
import type { DetectableLayer, DetectableObject } from '../detectableObject.ts';
import { DetectionOverlay } from '../detectionOverlay.ts';

/** Spread evenly over the Earth. */
export function spreadObjects(count: number, type: DetectableObject['type']): DetectableObject[] {
  return Array.from({ length: count }, (_, index) => ({
    position: Cartesian3.fromRadians(2.39996 * index, Math.asin((2 * index + 1) / count - 1), 10_000),
    id: `${type}${index}`,
    metric: 'FL350',
    type,
  }));
}

/** Detection over a globe that is never drawn: `drawFrame` runs the overlay's part of a frame alone. */
export function createTestDetection(layers: readonly DetectableLayer[]) {
  const viewer = createTestGlobe({ width: 1440, height: 900 });
  viewer.useDefaultRenderLoop = false;
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(0, 0, 16_000_000) });
  initWorldOverlay(viewer);
  const detection = new DetectionOverlay();
  detection.initDetection(viewer, layers);
  detection.setDetectionModeByLabel('dense');
  return {
    viewer,
    detection,
    drawFrame: () => viewer.scene.postRender.raiseEvent(viewer.scene, viewer.clock.currentTime),
    destroy() {
      detection.destroyDetection();
      destroyWorldOverlay();
      viewer.destroy();
    },
  };
}
