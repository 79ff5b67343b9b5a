import { Cartesian3 } from '@cesium/engine';
import { bench, describe } from 'vitest';
import { TRANSIT_FEEDS } from '../../../../../contract/transitFeeds.ts';
import { createTestServices } from '../../../../catalog/testing/testServices.ts';
import { createTestGlobe } from '../../../../engine/testing/testGlobe.ts';
import { Lifetime } from '../../../../lib/lifetime.ts';
import { LagHistogram } from '../playback/admission.ts';
import { createHistoryBudget } from '../playback/track.ts';
import { TransitVehicle } from '../transitVehicle.ts';
import { TransitHeights } from './transitHeights.ts';
import { VehicleMarkers } from './vehicleMarkers.ts';

describe('a frame of 3,000 transit vehicles', () => {
  const viewer = createTestGlobe({ width: 400, height: 400 });
  viewer.useDefaultRenderLoop = false;
  viewer.scene.globe.show = true;
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(-71.03, 42.36, 40_000) });
  const services = createTestServices();
  let now = 60_000;
  const clocks = { wall: () => now, mono: () => now, leadMs: 0 };
  const heights = new TransitHeights(viewer, services.surface);
  const markers = new VehicleMarkers({ ...services, viewer, heights, clocks, on: new Lifetime() });

  // Each drives north at 8 m/s for an hour, which is longer than the benchmark's frames last.
  const [budget, lag] = [createHistoryBudget(), new LagHistogram()];
  for (let i = 0; i < 3_000; i++) {
    const report = { id: `${i}`, lat: 42.3 + Math.floor(i / 60) * 0.001, lon: -71.06 + (i % 60) * 0.001 };
    const vehicle = new TransitVehicle(report.id, TRANSIT_FEEDS[0]!, report, budget, lag);
    for (let step = 0; step < 120; step++)
      vehicle.track.append({ ...report, t: step * 30_000 + ((i * 7_919) % 30_000), lat: report.lat + step * 0.0022 });
    markers.update(vehicle);
  }
  markers.refreshVisibility();
  const { animated } = markers;
  if (animated.length !== 3_000) throw new Error(`Only ${animated.length} vehicles move`);

  const frame = () => {
    now += 16;
    markers.onFrame();
  };
  bench('playing them back', frame, { warmupTime: 1_000, time: 1_500 });

  const position = new Cartesian3(6e6, 0, 0);
  bench('floor: writing their billboards', () => {
    for (let i = 0; i < animated.length; i++) {
      position.y++;
      animated.get(i).position = position;
    }
  });
});
