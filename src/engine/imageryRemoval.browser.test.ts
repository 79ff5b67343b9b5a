import { Cartesian2, CesiumWidget, ImageryLayer, WebMercatorTilingScheme } from '@cesium/engine';
import { expect, test, vi } from 'vitest';
import { mendImageryRemoval } from './imageryRemoval.ts';
import { createTestImagery } from './testing/testImagery.ts';

/** A map in the usual projection, so that each picture is drawn anew for the globe. */
const createMap = () =>
  createTestImagery(
    async () => Object.assign(document.createElement('canvas'), { width: 256, height: 256 }),
    new WebMercatorTilingScheme(),
  );

test('a map can be taken away at any moment: clicks go on, and no picture is left behind', async () => {
  document.body.innerHTML = '<div style="width: 200px; height: 150px"></div>';
  const viewer = new CesiumWidget(document.querySelector('div')!, {
    baseLayer: false,
    skyAtmosphere: false,
    useDefaultRenderLoop: false,
  });
  const { scene, imageryLayers } = viewer;
  mendImageryRemoval(scene);
  const gl = viewer.canvas.getContext('webgl2')!;
  const pictures = new Set<WebGLTexture>();
  const { createTexture, deleteTexture } = gl;
  gl.createTexture = () => {
    const texture = createTexture.call(gl);
    pictures.add(texture);
    return texture;
  };
  gl.deleteTexture = (texture) => {
    if (texture) pictures.delete(texture);
    deleteTexture.call(gl, texture);
  };

  const draw = async () => {
    await new Promise((resolve) => setTimeout(resolve));
    scene.render();
  };

  const left = [];
  for (let round = 0; round < 3; round++) {
    viewer.camera.flyHome(0);
    const layer = new ImageryLayer(createMap());
    const waiting = (layer as unknown as { _reprojectComputeCommands: unknown[] })._reprojectComputeCommands;
    imageryLayers.add(layer);
    await draw();
    // The first pictures are on the globe, and further ones wait for the next frame.
    await vi.waitFor(async () => {
      await draw();
      expect(scene.globe.tilesLoaded).toBe(true);
    }, 20_000);
    viewer.camera.zoomIn(viewer.camera.positionCartographic.height * 0.8);
    await vi.waitFor(async () => {
      await draw();
      expect(waiting).not.toHaveLength(0);
    }, 20_000);

    imageryLayers.remove(layer);
    scene.pick(new Cartesian2(100, 75));
    expect(gl.getError()).toBe(gl.NO_ERROR);
    left.push(pictures.size);
  }
  expect(new Set(left).size, `pictures left: ${left}`).toBe(1);
  viewer.destroy();
});
