import { BillboardCollection, Cartesian2, Cartesian3 } from '@cesium/engine';
import { bench, describe } from 'vitest';
import { createTestOverlay, createTestServices } from '../../catalog/testing/testServices.ts';
import { createTestGlobe, drawnFrames } from '../../engine/testing/testGlobe.ts';
import { WindowProjector } from '../../engine/windowProjector.ts';
import { createTestServer, vesselRow } from './testing/testVessels.ts';
import { VesselDrawing } from './vesselDrawing.ts';
import { vesselRecordFromContact } from './vesselStore.ts';

// The worst case: all ships are in view, and the camera has turned.
const viewer = createTestGlobe({ width: 1440, height: 900 });
viewer.camera.setView({ destination: Cartesian3.fromDegrees(0, 0, 15_000_000) });
await drawnFrames(viewer);
viewer.useDefaultRenderLoop = false;

const { server, source } = createTestServer();
server.body = {
  rows: Array.from({ length: 12_000 }, (_, index) =>
    vesselRow(index, { lat: (index % 80) - 40, lon: index / 150 - 40 }),
  ),
};
const drawing = new VesselDrawing(viewer, {
  ...createTestServices(createTestOverlay()),
  maxLabels: 900,
  onActivate() {},
});
const bare = new BillboardCollection();
const billboards = (await source.getSnapshot()).records.map((contact) => {
  drawing.add(vesselRecordFromContact(contact, 0));
  return bare.add({ position: drawing.seaPosition(contact.latitude, contact.longitude) });
});
drawing.setVisible(true);
const projector = new WindowProjector();
projector.setView(viewer);
const point = new Cartesian2();

describe('the visibility pass over 12,000 ships', () => {
  bench('floor: show, turn and project each', () => {
    for (const billboard of billboards) {
      billboard.show = true;
      billboard.rotation += 0.01;
      projector.project(billboard.position, point);
    }
  });
  bench('the pass, with its cards', () => {
    viewer.camera.twistLeft(0.01);
    drawing.updateVisibility(true);
  });
});
