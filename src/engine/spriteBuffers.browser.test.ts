import { BillboardCollection, Cartesian3, Color } from '@cesium/engine';
import { expect, onTestFinished, test } from 'vitest';
import { keepBuffers } from './spriteBuffers.ts';
import { createTestGlobe, drawnFrames } from './testing/testGlobe.ts';

const WHITE_SQUARE = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"><path d="M0 0h40v40H0z" fill="#fff"/></svg>',
)}`;

test('billboards that change now and then are drawn as changed, from the same buffers', async () => {
  const viewer = createTestGlobe({ width: 100, height: 100 });
  onTestFinished(() => viewer.destroy());
  const [centre, aside] = [Cartesian3.fromDegrees(0, 0), Cartesian3.fromDegrees(3, 0)];
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(0, 0, 500_000) });
  const collection = keepBuffers(viewer.scene.primitives.add(new BillboardCollection()));
  const billboard = collection.add({ position: aside, image: WHITE_SQUARE });
  const buffers = () => (collection as unknown as { _vaf: unknown })._vaf;
  async function isRedAfter(change: object): Promise<boolean> {
    Object.assign(billboard, change);
    await drawnFrames(viewer, 2);
    const probe = new OffscreenCanvas(1, 1).getContext('2d')!;
    probe.drawImage(viewer.canvas, -viewer.canvas.width / 2, -viewer.canvas.height / 2);
    return probe.getImageData(0, 0, 1, 1).data.slice(0, 3).join() === '255,0,0';
  }
  while (!billboard.ready) await drawnFrames(viewer);
  await drawnFrames(viewer, 3);

  expect(await isRedAfter({ position: centre, color: Color.RED })).toBe(true);
  expect(await isRedAfter({ color: Color.TRANSPARENT })).toBe(false);
  collection.add({ position: aside }); // writes all anew, the transparent one as hidden
  await drawnFrames(viewer, 2);
  const before = buffers();
  expect(await isRedAfter({ color: Color.RED })).toBe(true);
  expect(await isRedAfter({ position: aside })).toBe(false);
  expect(before && buffers() === before).toBe(true);
});
