import { BillboardCollection, Cartesian3 } from '@cesium/engine';
import { bench, describe } from 'vitest';
import { contact } from '../testing/testFleet.ts';
import { createTestLayer } from '../testing/testLayer.ts';

// A whole sky of moving aircraft; only what the layer does for a frame counts.
const COUNT = 10_000;
let nowMs = Date.UTC(2026, 0, 31, 12);
const { viewer, layer, tell } = createTestLayer({ now: () => nowMs });
viewer.useDefaultRenderLoop = false;
layer.init(viewer);
layer.enable(viewer);
for (let round = 0; round < 4; round++) {
  nowMs += 60_000;
  await tell(
    Array.from({ length: COUNT }, (_, index) =>
      contact({
        id: index.toString(16).padStart(6, '0'),
        latitude: -60 + (index % 120) + round * 0.05,
        longitude: -170 + (index / COUNT) * 340 + round * 0.1,
        courseDeg: 60 + (index % 3),
        positionTimeMs: nowMs - 5_000,
      }),
    ),
  );
}

const icons = viewer.scene.primitives.add(new BillboardCollection()) as BillboardCollection;
const places = Array.from({ length: COUNT }, (_, index) =>
  Cartesian3.fromDegrees(-170 + (index / COUNT) * 340, -60 + (index % 120), 10_000),
);
const plain = places.map((position) => icons.add({ position }));
const step = new Cartesian3(20, 20, 20);

function tick(): void {
  nowMs += 80;
  viewer.scene.preRender.raiseEvent(viewer.scene, viewer.clock.currentTime);
}

for (const [view, heightM] of [
  ['the whole Earth', 20_000_000],
  ['a continent', 2_000_000],
] as const) {
  describe(`10,000 aircraft, ${view}`, () => {
    bench('floor: write 10,000 positions into billboards', () => {
      for (let i = 0; i < COUNT; i++) plain[i]!.position = Cartesian3.add(places[i]!, step, places[i]!);
    });
    bench('a tick of the fleet, the camera at rest', tick, { setup: () => look(heightM) });
    bench(
      'a tick of the fleet while the camera moves',
      () => {
        viewer.camera.moveRight(1_000);
        tick();
      },
      { setup: () => look(heightM) },
    );
  });
}

function look(heightM: number): void {
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(10, 45, heightM) });
  tick();
}
