import { Cartesian3, ImageryLayer } from '@cesium/engine';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { createTestGlobe, drawnFrames } from '../../engine/testing/testGlobe.ts';
import { createTestImagery } from '../../engine/testing/testImagery.ts';
import { untilMapShows } from './firstView.ts';

const WAIT = { timeout: 60_000 };
const PICTURE = document.createElement('canvas');
PICTURE.width = PICTURE.height = 256;

let viewer: GlobeViewer;
let release: (picture: unknown) => void;

beforeEach(() => {
  viewer = createTestGlobe();
  const picture = new Promise((resolve) => (release = resolve));
  viewer.imageryLayers.add(new ImageryLayer(createTestImagery(() => picture)));
  viewer.scene.globe.show = true;
});
afterEach(() => viewer.destroy());

test.each([
  ['the whole globe', {}],
  ['the edge of the Earth, with the sky in the middle', { orientation: { heading: 0, pitch: -0.9, roll: 0 } }],
])('%s shows once its pictures are drawn', async (_, view) => {
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(-97, 30, 9_000_000), ...view });
  const onShown = vi.fn();
  void untilMapShows(viewer, new AbortController().signal).then(onShown);
  await drawnFrames(viewer, 10);
  expect(onShown).not.toHaveBeenCalled();
  release(PICTURE);
  await vi.waitFor(() => expect(onShown).toHaveBeenCalled(), WAIT);
});

test('a view of nothing but the sky has no pictures to wait for', async () => {
  const orientation = { heading: 0, pitch: 0.4, roll: 0 };
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(-97, 30, 2_000_000), orientation });
  release(PICTURE);
  const shown = untilMapShows(viewer, new AbortController().signal).then(() => true);
  expect(await Promise.race([shown, drawnFrames(viewer, 200)])).toBe(true);
});
