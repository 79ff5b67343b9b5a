import { Cartesian3, Cartographic } from '@cesium/engine';
import { expect, test } from 'vitest';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { EQUATOR_RADIUS_M } from './geometry/paths.ts';
import { flyNorthUp } from './missionCamera.ts';
import { ascentCameraView } from './replay/replayCamera.ts';

test('a flight that turns north up ends where the whole Earth is upright', () => {
  const flownTo = (latitude: number) => {
    const positionCartographic = Cartographic.fromDegrees(127, latitude, 17e6);
    let end = new Cartesian3();
    const flyTo = ({ destination }: { destination: Cartesian3 }) => {
      end = destination;
    };
    flyNorthUp({ camera: { positionCartographic, flyTo } } as unknown as GlobeViewer);
    return Cartographic.fromCartesian(end).latitude / (Math.PI / 180);
  };
  expect(flownTo(30)).toBeCloseTo(30);
  expect(flownTo(79)).toBeCloseTo(45);
});

test.for([100, 400, 2_000, 5_000, 20_000, 35_786])('the Earth is in the picture of a rocket %i km up', (heightKm) => {
  const vehicle = new Cartesian3(EQUATOR_RADIUS_M + 1000 * heightKm, 0, 0);
  const { pitch, rangeM } = ascentCameraView(vehicle);
  const direction = new Cartesian3(Math.sin(pitch), Math.cos(pitch), 0);
  const camera = Cartesian3.subtract(
    vehicle,
    Cartesian3.multiplyByScalar(direction, rangeM, new Cartesian3()),
    new Cartesian3(),
  );
  const toCenter = Cartesian3.angleBetween(direction, Cartesian3.negate(camera, new Cartesian3()));
  const toLimb = toCenter - Math.asin(EQUATOR_RADIUS_M / Cartesian3.magnitude(camera));
  // Half of a wide window's vertical field of view, less the dock.
  expect(toLimb * (180 / Math.PI)).toBeLessThan(15);
});
