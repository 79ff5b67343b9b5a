/*
 * Draws annotations with the real renderer on a real globe and judges them by the pixel in the
 * middle of the canvas. The tests share one viewer and one renderer, so each takes away what it
 * adds. Other tests skip the drawing and check the shapes and the measured ground height as plain
 * numbers. The last test gives the viewer a terrain of its own and leaves it there, so the tests
 * that expect the plain globe have to run before it.
 */
import { Cartesian3, CustomHeightmapTerrainProvider, HeadingPitchRange, Matrix4 } from '@cesium/engine';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { LonLat } from '../../../contract/geo.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { createTestGlobe } from '../../engine/testing/testGlobe.ts';
import { annotationShapes, type DrawnAnnotation } from './annotationShapes.ts';
import { estimateFootprintBaseHeight } from './footprint.ts';
import { createWorldAnnotationRenderer, type WorldAnnotationRenderer } from './worldAnnotationRenderer.ts';

let viewer: GlobeViewer;
let renderer: WorldAnnotationRenderer;

beforeAll(() => {
  viewer = createTestGlobe({ width: 600, height: 400 });
  viewer.scene.globe.show = true;
  renderer = createWorldAnnotationRenderer(viewer);
});

afterAll(() => viewer.destroy());

const PATIENCE = { timeout: 20_000, interval: 50 };

/** What the user sees in the middle of the globe. */
function middlePixel(): number[] {
  // The frame must be drawn in the same task as the copy: a WebGL canvas may lose its contents
  // once the browser has shown it.
  viewer.render();
  const picture = new OffscreenCanvas(1, 1).getContext('2d')!;
  const { canvas } = viewer;
  picture.drawImage(canvas, canvas.width / 2, canvas.height / 2, 1, 1, 0, 0, 1, 1);
  return [...picture.getImageData(0, 0, 1, 1).data];
}

/**
 * In degrees: 0.002° of latitude is about 220 m.
 */
const REACH = 0.002;
const place = ([lon, lat]: LonLat) => ({ lon, lat });

/**
 * Gives the corners in the order south-west, south-east, north-east, north-west; the routes and
 * arrows below pick theirs by index.
 */
function around([lon, lat]: LonLat, reach = REACH): LonLat[] {
  // Next to a pole the longitudes lie close together.
  const east = Math.min(90, reach / Math.cos((lat * Math.PI) / 180));
  // Around the pole a box of longitudes and latitudes would reach past 90°, so the corners lie a
  // quarter turn apart on the parallel of 89.998°.
  const corners = [-1.5, -0.5, 0.5, 1.5].map((turn): LonLat => [turn * 90, 90 - reach]);
  if (lat > 89.9) return corners;
  return [
    [lon - east, lat - reach],
    [wrap(lon + east), lat - reach],
    [wrap(lon + east), lat + reach],
    [lon - east, lat + reach],
  ];
}

/**
 * 179.9995° plus 0.002° gives 180.0015°, which becomes -179.9985°. Western corners need no such
 * step at the places used here.
 */
function wrap(lon: number): number {
  return lon > 180 ? lon - 360 : lon;
}

/**
 * Each call makes a new object. The renderer finds what it has drawn by that object, so the same
 * one must go to add and remove.
 */
const kinds: Record<string, (at: LonLat) => DrawnAnnotation> = {
  building: (at) => ({ type: 'highlight', anchor: place(at), ring: around(at), footprintKind: 'building' }),
  area: (at) => ({ type: 'area', anchor: place(at), ring: around(at) }),
  'synthesized area': (at) => ({ type: 'area', anchor: place(at), ring: around(at), synthesized: true }),
  // The leg from corner 0 to corner 2 is the diagonal, so the line crosses the pixel that is read.
  // The arrow takes the same way.
  route: (at) => ({ type: 'route', anchor: place(at), path: [0, 2, 3].map((corner) => place(around(at)[corner]!)) }),
  arrow: (at) => ({ type: 'arrow', anchor: place(around(at)[0]!), to: place(around(at)[2]!) }),
  pin: (at) => ({ type: 'pin', anchor: place(at) }),
  label: (at) => ({ type: 'label', anchor: place(at) }),
};

test.each<[string, LonLat]>([
  ['in Europe', [16, 48]],
  ['across the antimeridian', [179.9995, 10]],
  ['on the North Pole', [0, 90]],
])(
  'draws every kind of annotation %s, and takes it away again',
  async (_, at) => {
    // Without an orientation the camera looks straight down, which puts the place in the middle of
    // the picture.
    viewer.camera.setView({ destination: Cartesian3.fromDegrees(...at, 1500) });
    const ground = await vi.waitFor(() => {
      const pixel = middlePixel();
      expect(Math.max(pixel[0]!, pixel[1]!, pixel[2]!), 'the bare globe is in view').toBeGreaterThan(30);
      return pixel;
    }, PATIENCE);
    // The largest difference of any channel from the bare ground, from 0 to 255.
    const change = () => Math.max(...middlePixel().map((value, channel) => Math.abs(value - ground[channel]!)));
    for (const [kind, describe] of Object.entries(kinds)) {
      const spec = describe(at);
      renderer.add(spec);
      // More than 3 counts as drawn and less than 2 as gone. Each attempt renders another frame,
      // as shapes on the ground take several to appear.
      await vi.waitFor(() => expect(change(), kind).toBeGreaterThan(3), PATIENCE);
      renderer.remove(spec);
      await vi.waitFor(() => expect(change(), kind).toBeLessThan(2), PATIENCE);
    }
  },
  90_000,
);

test('credits the map as long as a route is shown', () => {
  const credits = () => document.querySelector('#credits')!.textContent;
  const routes = [kinds.route!([16, 48]), kinds.route!([17, 48])];
  routes.forEach(renderer.add);
  // The second route still needs the credit, so taking away the first must not hide it.
  renderer.remove(routes[0]!);
  viewer.render();
  expect(credits()).toContain('OpenStreetMap');
  renderer.remove(routes[1]!);
  viewer.render();
  expect(credits()).not.toContain('OpenStreetMap');
});

test('gives a building a volume that stands on the ground and reaches over the roof', () => {
  const volume = (buildingHeight: number, height?: number) => {
    const anchor = { lon: 16, lat: 48, height };
    const ring = around([16, 48]);
    const [shape] = annotationShapes(
      { type: 'pin', anchor, ring, footprintKind: 'building', buildingHeight },
      flat,
      [],
    );
    return [shape!.polygon!.height, shape!.polygon!.extrudedHeight];
  };
  // With this scene estimateFootprintBaseHeight returns undefined, so no measured ground enters
  // these volumes.
  const flat = { scene: { clampToHeightSupported: false } } as GlobeViewer;
  expect(volume(20, 60)).toEqual([37, 84]);
  expect(volume(5)).toEqual([-3, 42]);

  // Two probes meet trees, one a stray piece of a tile, and one nothing.
  const heights = [100, 130, 20_000, 101, 102, 125, 103];
  const scene = {
    clampToHeightSupported: true,
    // Seven heights serve eight probes, and the last gets undefined, which becomes NaN and is
    // dropped, as is 20,000. Six remain, sorted 100, 101, 102, 103, 125, 130; index floor(6 × 0.3)
    // = 1 gives 101.
    clampToHeight: () => (heights.length > 0 ? Cartesian3.fromDegrees(16, 48, heights.shift()) : undefined),
  };
  expect(estimateFootprintBaseHeight(scene, around([16, 48]))).toBeCloseTo(101);
});

test('leaves out what has no extent or no place', () => {
  const at: LonLat = [16, 48];
  // The second polygon has two corners and encloses nothing.
  const area = { ...kinds.area!(at), polygons: [[around(at)], [around(at).slice(0, 2)]] };
  expect(annotationShapes(area, viewer, [])).toHaveLength(2);
  expect(annotationShapes({ type: 'pin', anchor: { lon: Number.NaN, lat: 48 } }, viewer, [])).toEqual([]);
  // Every plain object inherits something called toString, so a careless lookup by this name would
  // find a function instead of no colour.
  const colours = annotationShapes({ type: 'label', color: 'toString', alpha: 0, anchor: place(at) }, viewer, []);
  expect(colours[0]!.point!.color).toMatchObject({ isConstant: false });
});

test('finds the ground that arrives after it, when the camera comes straight from far away', async () => {
  const groundM = 200;
  const terrain = new CustomHeightmapTerrainProvider({
    width: 16,
    height: 16,
    // Coarse tiles lie 2,200 m below the fine ones, so a shape fitted to the coarse ground would
    // miss the ground seen from nearby.
    callback: (_x, _y, level) => new Float32Array(256).fill(level < 7 ? -2000 : groundM),
  });
  // The engine cuts finer tiles out of these.
  terrain.getTileDataAvailable = (_x, _y, level) => level < 8;
  viewer.terrainProvider = terrain;
  const arrival = () =>
    vi.waitFor(() => {
      viewer.render();
      expect(viewer.scene.globe.tilesLoaded).toBe(true);
    }, PATIENCE);
  // Nearly the opposite side of the earth, so the fine tiles under the annotations aren't loaded
  // when these are added.
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(-170, -48, 20_000_000) });
  await arrival();
  const specs = [kinds.label!([16, 48]), kinds.building!([16.02, 48])];
  specs.forEach(renderer.add);
  viewer.render();
  for (const { type, anchor } of specs) {
    // At 1,500 m the camera is within the 5 km in which the renderer settles a building on ground
    // that has arrived.
    viewer.camera.lookAt(Cartesian3.fromDegrees(anchor.lon, anchor.lat, groundM), new HeadingPitchRange(0, -0.5, 1500));
    viewer.camera.lookAtTransform(Matrix4.IDENTITY);
    await arrival();
    await vi.waitFor(() => expect(middlePixel()[1], `${type}, green on a blue globe`).toBeGreaterThan(20), PATIENCE);
  }
  specs.forEach(renderer.remove);
});
