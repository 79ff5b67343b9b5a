import type { WindManifest } from '../../../../../contract/wind.ts';
import type { WindSnapshot } from '../windField.ts';

export const TEST_WIND_MANIFEST: WindManifest = {
  model: 'gfs',
  level: '10 m above ground',
  units: 'm/s',
  stale: false,
  gridUrl: '/api/wind/grid/gfs-1.bin?model=gfs',
  cycle: {
    runIso: '2026-09-01T12:00:00.000Z',
    validIso: '2026-09-01T18:00:00.000Z',
    forecastHour: 6,
    date: '20260901',
    hour: 12,
  },
  grid: { nx: 360, ny: 181, lo1: 0, la1: 90, dx: 1, dy: 1 },
};

/** A global forecast with this wind, eastwards and northwards, at each whole degree. Longitudes run from 0 to 359. */
export function testWind(windAt: (lon: number, lat: number) => [u: number, v: number]): WindSnapshot {
  const component = (axis: 0 | 1) =>
    Float32Array.from({ length: 360 * 181 }, (_, i) => windAt(i % 360, 90 - Math.floor(i / 360))[axis]);
  return { ...TEST_WIND_MANIFEST, scalar: undefined, u: component(0), v: component(1) };
}
