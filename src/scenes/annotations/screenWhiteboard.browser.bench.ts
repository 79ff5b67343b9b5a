import { Cartesian2, Cartesian3 } from '@cesium/engine';
import { bench, describe } from 'vitest';
import { createTestGlobe, drawnFrames } from '../../engine/testing/testGlobe.ts';
import { WindowProjector } from '../../engine/windowProjector.ts';
import './whiteboard.css';
import { ANNOTATION_LIMIT } from './annotation.ts';
import { buildRecord } from './annotationRecord.ts';
import { createScreenWhiteboard } from './screenWhiteboard.ts';

// The worst case: a full board, every mark labelled and in view, and a camera that moves in every frame.
const viewer = createTestGlobe({ width: 1440, height: 900 });
viewer.camera.setView({ destination: Cartesian3.fromDegrees(0, 0, 3_000_000) });
await drawnFrames(viewer);
viewer.useDefaultRenderLoop = false;

const whiteboard = createScreenWhiteboard(viewer);
const bare = Array.from({ length: ANNOTATION_LIMIT }, (_, index) => {
  const anchor = { lon: (index % 12) * 2 - 12, lat: index / 9 - 7, height: 0 };
  const record = buildRecord(
    { label: `Mark ${index}` },
    { anchor, source: 'manual' },
    { id: `${index}`, now: 0, persist: true },
  );
  whiteboard.show({ record, kind: 'point', anchor });
  return {
    position: Cartesian3.fromDegrees(anchor.lon, anchor.lat),
    group: document.querySelector('.zlm-anno:last-child')!,
  };
});
const projector = new WindowProjector();
const at = new Cartesian2();
let stepM = 5_000;

function moveCamera(): void {
  stepM = -stepM;
  viewer.camera.moveRight(stepM);
}

describe('a frame of the whiteboard with 120 marks', () => {
  bench('floor: project each point and move its group', () => {
    moveCamera();
    projector.setView(viewer);
    for (const { position, group } of bare) {
      projector.project(position, at);
      group.setAttribute('transform', `translate(${at.x.toFixed(1)} ${at.y.toFixed(1)})`);
    }
  });

  bench('whiteboard', () => {
    moveCamera();
    whiteboard.sync();
  });
});
