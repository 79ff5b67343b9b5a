import { Cartesian3, PointPrimitiveCollection } from '@cesium/engine';
import { eciToEcf, gstime, propagate } from 'satellite.js';
import { bench } from 'vitest';
import { parseTleText } from '../../../../contract/tle.ts';
import { satelliteRecordOf } from '../orbits/propagation.ts';
import { createTestSatellites, tle } from '../testing/testSatellites.ts';
import { DENSE_PROPAGATION_DIVISOR } from './satelliteCatalog.ts';

const FRAMES = 60;
const many = (first: number, count: number) => Array.from({ length: count }, (_, i) => tle('SAT', first + i)).join('');
const [visual, starlink] = [many(1_000, 800), many(40_000, 11_200)];

const { layer, viewer, refresh, frame } = createTestSatellites({ visual, starlink });
layer.setParams({ catalog: 'dense' });
layer.enable(viewer);
await refresh();
await new Promise<void>((resolve) => layer.setRowControlsListener(resolve));

const points = new PointPrimitiveCollection();
const plain = (text: string) =>
  parseTleText(text).map((entry) => ({ satrec: satelliteRecordOf(entry)!, point: points.add() }));
const [core, dense] = [plain(visual), plain(starlink)];
const share = [...core, ...dense.slice(0, FRAMES * Math.ceil(dense.length / DENSE_PROPAGATION_DIVISOR))];
const date = new Date(Date.UTC(2014, 0, 21));
const position = new Cartesian3();

bench('floor: propagate the share of one second and write its points', () => {
  date.setTime(date.getTime() + 1000);
  const gmst = gstime(date);
  for (const { satrec, point } of share) {
    const { x, y, z } = eciToEcf(propagate(satrec, date)!.position, gmst);
    point.position = Cartesian3.fromElements(1000 * x, 1000 * y, 1000 * z, position);
  }
});

bench('the ticks of one second, with 12,000 satellites', () => {
  for (let i = 0; i < FRAMES; i++) frame(17);
});
