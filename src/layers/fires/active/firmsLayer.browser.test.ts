import { Cartesian3 } from '@cesium/engine';
import { expect, onTestFinished, test } from 'vitest';
import type { FireRow } from '../../../../contract/fires.ts';
import { createTestOverlay, createTestServices } from '../../../catalog/testing/testServices.ts';
import { createTestGlobe, drawnFrames } from '../../../engine/testing/testGlobe.ts';
import { createFirmsLayer } from './firmsLayer.ts';

test('cells become single fires on the way down; a selection outlasts a snapshot, and an empty one clears all', async () => {
  const viewer = createTestGlobe();
  const { overlay, entriesOf } = createTestOverlay();
  let fires = [20, 120].map((frp, index) => ({ lat: 11, lon: 21 + index / 100, frp }) as FireRow);
  const getSnapshot = async () => ({ fires, stale: true, fetchedAt: Date.now() - 3 * 3_600_000, sources: [] });
  const layer = createFirmsLayer({ ...createTestServices({ overlay }), source: { getSnapshot } });
  onTestFinished(() => {
    layer.destroy();
    viewer.destroy();
  });
  const titles = () => entriesOf('firms').map(({ title }) => title);
  const update = () => layer.update(viewer, { signal: null });
  async function lookFrom(heightM: number) {
    viewer.camera.setView({ destination: Cartesian3.fromDegrees(21, 11, heightM) });
    await drawnFrames(viewer);
  }

  await lookFrom(10_000_000);
  layer.enable(viewer);
  await update();
  expect(titles()).toEqual(['2 FIRES']);
  expect(layer.getStats()).toMatchObject({ count: 2, error: 'STALE · cached 3h' });

  await lookFrom(900_000);
  await expect.poll(titles, { timeout: 30_000 }).toEqual(['▲ 120 MW']);
  const spot = viewer.scene.cartesianToCanvasCoordinates(entriesOf('firms')[0]!.position as Cartesian3)!;
  const top = async () => {
    await drawnFrames(viewer);
    return viewer.scene.pick(spot)?.id;
  };
  await expect.poll(top, { timeout: 30_000 }).toBe('firms-1'); // the strongest
  entriesOf('firms')[0]!.activate!();
  await update();
  expect(titles()).toEqual(['FIRE · 120 MW']);
  expect(layer.getAnalystRecords(1)[0]!.id).toBe(layer.getDetectableObjects()[0]!.id);

  fires = [];
  await update();
  expect([titles(), layer.getSelectedInfo(), layer.getStats().cells]).toEqual([[], null, 0]);
});
