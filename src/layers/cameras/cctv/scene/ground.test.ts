import { Cartesian3 } from '@cesium/engine';
import { expect, test } from 'vitest';
import type { CctvParts, CctvRecord } from '../cctvState.ts';
import { buildCatalogFromSources } from '../model/catalog.ts';
import { Ground } from './ground.ts';

test.each([
  ['loads', 1_000, false],
  ['is far from the view', 1_000_000, true],
])('the picture ends on level ground while the scene round its camera %s', (_, heightM, tilesLoaded) => {
  const [camera] = buildCatalogFromSources([{ id: 'bridge', lat: 50, lon: 8 }]);
  const record = { camera, groundSamples: {}, groundPriorM: 0, probeClampRangeM: null } as unknown as CctvRecord;
  const viewer = {
    camera: { positionWC: Cartesian3.fromDegrees(8, 50, heightM) },
    scene: { globe: { show: true, tilesLoaded }, primitives: [] },
  };
  // The ray meets coarse ground, seven kilometres away.
  const parts = { state: { enabled: true, viewer }, coverage: { whileHidden: () => Cartesian3.fromDegrees(8.1, 50) } };
  new Ground(parts as unknown as CctvParts).runActivationObstructionProbe(record);
  expect(camera!.rangeM).toBe(700);
  expect(record.probeClampRangeM).toBeCloseTo(78, 0);
});
