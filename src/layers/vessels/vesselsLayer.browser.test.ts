import { Cartesian3 } from '@cesium/engine';
import { expect, onTestFinished, test } from 'vitest';
import { createTestOverlay, createTestServices } from '../../catalog/testing/testServices.ts';
import { createTestGlobe, drawnFrames } from '../../engine/testing/testGlobe.ts';
import { createTestServer, HEARD_AT_MS, vesselRow } from './testing/testVessels.ts';
import { createAisVesselsLayer } from './vesselsLayer.ts';

test('shows cards that keep their distance, and moves along with a clicked vessel until it leaves the feed', async () => {
  const viewer = createTestGlobe({ width: 500 });
  onTestFinished(() => viewer.destroy());
  const hud = document.body.appendChild(Object.assign(document.createElement('div'), { id: 'hud-ais-vessel' }));
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(7.1, 54, 30_000) });
  await drawnFrames(viewer);
  const { overlay, entriesOf } = createTestOverlay();
  const { server, source } = createTestServer();
  let trail: readonly unknown[] = [];
  const line = { setPositions: (points: readonly unknown[]) => (trail = points), destroy: () => (trail = []) };
  const services = createTestServices({ overlay });
  const trails = { createTrail: () => ({ ...services.trails.createTrail(viewer, { color: 'red' }), ...line }) };
  const layer = createAisVesselsLayer({ ...services, trails, source });
  const cards = () => entriesOf(layer.id).map(({ title, details }) => [title, ...details!].join(' | '));
  const primitivesBefore = viewer.scene.primitives.length;

  const others = [
    vesselRow(1, { name: '' }),
    vesselRow(4, { name: '', type: '', speed: null }),
    vesselRow(5, { lat: -54 }),
  ];
  server.body = { rows: [vesselRow(0), ...others] };
  layer.init(viewer);
  layer.enable(viewer);
  await layer.update();
  expect(server.asked[0]).toMatch(/lat=54.0+&lon=7.10+&radius_km=30.0/);
  expect(cards()).toEqual(['TRADER 0 | TANKER · 18.0KT · 91°', 'MMSI 211000004 | 91°']);
  expect(layer.getDetectableObjects()).toHaveLength(3);

  server.samples = [-120, -60, 60].map((seconds) => ({
    lat: 54,
    lon: 7 + seconds / 1e4,
    t: HEARD_AT_MS / 1000 + seconds,
  }));
  entriesOf(layer.id)[0]!.activate!();
  await expect.poll(() => trail.length).toBe(3);
  expect(services.context.getSelectedEntityContext()?.id).toBe('ais-211000000');

  const rangeM = async () => {
    await drawnFrames(viewer);
    return Cartesian3.distance(viewer.camera.positionWC, layer.getAllPositions()[0]!.position);
  };
  await expect.poll(rangeM).toBeCloseTo(1200, -1);
  server.body = { rows: [vesselRow(0, { lon: 7.01 }), ...others] };
  await layer.update();
  expect(await rangeM()).toBeGreaterThan(1250);
  await expect.poll(rangeM).toBeCloseTo(1200, -1); // the view has moved along

  server.body = { rows: others };
  await layer.update();
  expect(cards()[0]).toBe('TRADER 0 | TANKER · 18.0KT · 91° | → HAMBURG | MMSI 211000000 · POS: 12:30:05Z · STALE');
  expect(hud.textContent).toBe(
    'AIS: TRADER 0\nTANKER  SPD: 18.0KT  HDG: 91DEG\nMMSI: 211000000  POS: 12:30:05Z  · STALE',
  );
  for (let round = 0; round < 3; round++) await layer.update();
  expect([layer.getSelectedInfo(), hud.textContent, trail]).toEqual([null, 'AIS: --', []]);

  layer.selectById('211000004');
  layer.destroy();
  expect([cards(), viewer.scene.primitives.length]).toEqual([[], primitivesBefore]);
  expect(services.context.getSelectedEntityContext()).toBeNull();
});
