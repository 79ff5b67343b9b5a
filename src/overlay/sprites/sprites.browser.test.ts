/*
 * Draws a real globe in the browser and checks trails by the redness of its pixels, and sprite
 * dimming by the factors that a real projection leads to. All tests share one viewer and run in
 * order. The first two rely on the view straight down from 2,000 km that is set up once; the last
 * moves the camera, so a test added after it has to set its own view.
 */
import { Cartesian3, Color } from '@cesium/engine';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { hasDrawnTiles } from '../../engine/drawnTiles.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { createTestGlobe } from '../../engine/testing/testGlobe.ts';
import {
  clearFocusTarget,
  getFocusTarget,
  onFocusTargetAppear,
  publishFocusTargetFromCachedPosition,
} from './focusTarget.ts';
import { advanceProjectedSpriteFocus } from './spriteFocus.ts';
import { createTrail } from './trails.ts';

// Frames drawn without a graphics card can take long.
vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

let viewer: GlobeViewer;

beforeAll(async () => {
  viewer = createTestGlobe({ width: 160, height: 120 });
  viewer.scene.globe.show = true;
  // Black ground without haze adds no red of its own, so what is measured comes from the trail.
  viewer.scene.globe.baseColor = Color.BLACK;
  viewer.scene.globe.showGroundAtmosphere = false;
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(10, 50, 2_000_000) });
  // Until the globe is drawn, stars shine where the Earth should hide a trail.
  await vi.waitFor(() => expect(hasDrawnTiles(viewer.scene.globe)).toBe(true));
});

afterAll(() => viewer.destroy());

/** How red the picture is around a place. */
async function rednessAt(place: Cartesian3): Promise<number> {
  const { scene } = viewer;
  // Resolving from within postRender lets the copy below run right after the frame, while the
  // canvas still holds it. A WebGL canvas may be emptied once its picture has been shown.
  await new Promise<void>((resolve) => {
    const remove = scene.postRender.addEventListener(() => {
      remove();
      resolve();
    });
  });
  const { x, y } = scene.cartesianToCanvasCoordinates(place)!;
  const picture = new OffscreenCanvas(5, 5).getContext('2d')!;
  picture.drawImage(scene.canvas, x - 2, y - 2, 5, 5, 0, 0, 5, 5);
  const { data } = picture.getImageData(0, 0, 5, 5);
  // Every fourth byte is a red one. The highest of the 25 counts, so a thin line may pass a pixel
  // or two beside the place.
  return Math.max(...Array.from({ length: 25 }, (_, i) => data[4 * i]!));
}

test('shows a trail faintly through what hides it, but not through the Earth', async () => {
  const at = (lon: number, lat = 50) => Cartesian3.fromDegrees(lon, lat, 10_000);
  const trail = createTrail(viewer, { color: '#ff0000', width: 4 });
  viewer.entities.add({
    position: Cartesian3.fromDegrees(14, 50, 100_000),
    box: { dimensions: new Cartesian3(200_000, 200_000, 10_000), material: Color.BLUE },
  });
  // The missing position must not break the line: 8° lies between its neighbours at 5° and 10°.
  trail.setPositions([at(5), undefined, at(10), at(15)]);
  expect(await rednessAt(at(8))).toBeGreaterThan(200);
  // The box hovers between the camera and the trail at 14°, but leaves 8° free. It may take some
  // frames to appear, hence the waiting. Over its blue, a hidden trail of alpha 0.4 gives a red of
  // about 0.4 * 255 = 102, within the limits of 80 and 120.
  await vi.waitFor(async () => expect(await rednessAt(at(14))).toBeLessThan(120));
  expect(await rednessAt(at(14))).toBeGreaterThan(80);

  trail.setPositions([at(8), at(100, 20), at(165, -30), at(-170, -38)]);
  // This place is on the far side of the Earth, where even the faint colour must vanish, while the
  // near end of the same line stays bright.
  expect(await rednessAt(at(165, -30))).toBe(0);
  expect(await rednessAt(at(9))).toBeGreaterThan(200);

  trail.setVisible(false);
  // Positions set while the trail is hidden must not show it, but must be there once it is visible
  // again.
  trail.setPositions([at(5), at(10)]);
  expect(await rednessAt(at(8))).toBe(0);
  trail.setVisible(true);
  expect(await rednessAt(at(8))).toBeGreaterThan(200);
  trail.destroy();
  trail.setPositions([at(5), at(10)]);
  expect(await rednessAt(at(8))).toBe(0);
});

test('sprites give way to a subject for as long as it is on the screen', () => {
  const { scene, camera } = viewer;
  const appeared = vi.fn();
  const stop = onFocusTargetAppear(appeared);
  const subject = { ownerLayer: 'flights', id: 'abc123', scene, camera };
  const above = Cartesian3.fromDegrees(10, 50, 1_000_000);
  const below = Cartesian3.fromDegrees(10, 50, 0);
  // Seen from 2,000 km up, the subject at 1,000 km and the sprite on the ground share the middle
  // of the screen. The sprite is twice as far away, so it dims.
  publishFocusTargetFromCachedPosition({ ...subject, displayPosition: above });
  const sprite = {};
  const factorAt = (nowMs: number) => advanceProjectedSpriteFocus(sprite, below, scene, camera, nowMs).factor;
  factorAt(0);
  expect(factorAt(1_000)).toBe(0.25);

  clearFocusTarget('military');
  expect(getFocusTarget()).not.toBeNull();
  // At 3,000 km the subject is behind the camera, has no place on the screen, and so loses its
  // target.
  publishFocusTargetFromCachedPosition({ ...subject, displayPosition: Cartesian3.fromDegrees(10, 50, 3_000_000) });
  expect(getFocusTarget()).toBeNull();
  // Starts the easing back, which the next call finds finished.
  factorAt(2_000);
  expect(factorAt(3_000)).toBe(1);
  expect(appeared).toHaveBeenCalledOnce();
  stop();
});

test('a trail that leads past the camera is there in every frame', async () => {
  const { camera } = viewer;
  const trail = createTrail(viewer, { color: '#ff0000', width: 4 });
  for (let step = 0; step < 12; step++) {
    // A contact flies by 250 m north of the camera and comes from far behind it.
    const at = (east: number, north: number) => Cartesian3.fromDegrees(10 + 0.0013 * step + east, 50 + north, 10_000);
    // The stretch starts about 1 km behind the camera and ends 250 m before it, so it crosses the
    // plane of the lens.
    const [from, to] = [at(0.067, -0.012), at(0, 0)];
    const orientation = { heading: 0, pitch: -0.35, roll: 0 };
    camera.setView({ destination: Cartesian3.fromDegrees(10 + 0.0013 * step, 49.99775, 10_100), orientation });
    // Even steps draw the stretch as positions, odd ones as the head; the other way is emptied
    // each time.
    trail.setPositions(step % 2 === 0 ? [from, to] : []);
    trail.setHead(step % 2 === 0 ? null : from, to);
    // A point on the stretch close to its end: 0.0005 / 0.067 * 0.012 is about 0.00009.
    expect(await rednessAt(at(0.0005, -0.00009))).toBeGreaterThan(200);
  }
  trail.destroy();
});
