import {
  Cartesian3,
  Cesium3DTileset,
  Math as CesiumMath,
  CesiumWidget,
  EllipsoidTerrainProvider,
  HeadingPitchRange,
  Matrix4,
  Model,
  Transforms,
} from '@cesium/engine';
import { afterEach, expect, test, vi } from 'vitest';
import { createSurfaceServices } from './surfaceServices.ts';

const [LON, LAT] = [16, 48];

let widget: CesiumWidget;

afterEach(() => widget.destroy());

test('reads the ground off real 3D tiles, and not off what stands on them', async () => {
  const container = document.body.appendChild(document.createElement('div'));
  container.style.height = '300px';
  widget = new CesiumWidget(container, {
    baseLayer: false,
    skyBox: false,
    skyAtmosphere: false,
    terrainProvider: new EllipsoidTerrainProvider(),
    useDefaultRenderLoop: false,
  });
  const { scene } = widget;
  scene.globe.show = false;
  const at = (heightM: number) => Transforms.eastNorthUpToFixedFrame(Cartesian3.fromDegrees(LON, LAT, heightM));

  const tileset = await Cesium3DTileset.fromUrl(file(tilesetJson(at(100)), 'application/json'));
  scene.primitives.add(tileset);
  const aircraft = await Model.fromGltfAsync({ url: file(plate(20), 'model/gltf+json'), modelMatrix: at(104) });
  scene.primitives.add(aircraft);
  widget.camera.lookAt(Cartesian3.fromDegrees(LON, LAT, 100), new HeadingPitchRange(0, -CesiumMath.PI_OVER_TWO, 800));

  const surface = createSurfaceServices({
    terrainSource: { getHeights: async (points) => points.map(() => ({ ellipsoid: 90, elevation: 90, geoid: 0 })) },
  });
  const place = { lat: LAT, lon: LON };
  await surface.groundFloor.resolveGroundFloorCells([place]);
  expect(surface.meshFloor.visibleTilesetLoaded(scene)).toBe(false);
  await vi.waitFor(
    () => {
      widget.render();
      expect([surface.meshFloor.visibleTilesetLoaded(scene), aircraft.ready]).toEqual([true, true]);
    },
    { timeout: 10_000, interval: 20 },
  );
  widget.render();

  const snap = surface.groundSnap.createGroundSnap();
  const position = Cartesian3.fromDegrees(LON, LAT, 500);
  expect(snap.heightFor(widget, 'seen', position)).toBeCloseTo(104, 0);
  expect(snap.heightFor(widget, 'own', position, () => [aircraft])).toBeCloseTo(100, 0);
});

function file(content: object, type: string): string {
  return URL.createObjectURL(new Blob([JSON.stringify(content)], { type }));
}

function tilesetJson(transform: Matrix4): object {
  return {
    asset: { version: '1.1' },
    geometricError: 1000,
    root: {
      transform: Matrix4.toArray(transform),
      boundingVolume: { sphere: [0, 0, 0, 300] },
      geometricError: 0,
      refine: 'REPLACE',
      content: { uri: file(plate(200), 'model/gltf+json') },
    },
  };
}

/** A level square, so many metres to each side of its middle. */
function plate(reachM: number): object {
  const corners = new Float32Array([-1, 0, 1, 1, 0, 1, 1, 0, -1, -1, 0, 1, 1, 0, -1, -1, 0, -1].map((c) => c * reachM));
  const bytes = String.fromCharCode(...new Uint8Array(corners.buffer));
  return {
    asset: { version: '2.0' },
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0 }],
    meshes: [{ primitives: [{ attributes: { POSITION: 0 } }] }],
    accessors: [
      {
        bufferView: 0,
        componentType: 5126,
        count: 6,
        type: 'VEC3',
        min: [-reachM, 0, -reachM],
        max: [reachM, 0, reachM],
      },
    ],
    bufferViews: [{ buffer: 0, byteLength: corners.byteLength }],
    buffers: [{ byteLength: corners.byteLength, uri: `data:application/octet-stream;base64,${btoa(bytes)}` }],
  };
}
