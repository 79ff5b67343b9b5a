import { expect, test } from 'vitest';
import { type CctvParts, type CctvRecord, CctvState } from './cctvState.ts';
import { buildCatalogFromSources } from './model/catalog.ts';
import { Selection } from './selection.ts';

test('the camera that was nearest the last time shows its whole view again', () => {
  const catalog = buildCatalogFromSources([
    { id: 'bridge', lat: 50, lon: 8 },
    { id: 'harbour', lat: 0, lon: 0 },
  ]);
  const records = catalog.map((camera) => ({ camera, probeClampRangeM: null }) as CctvRecord);
  const [bridge, harbour] = records as [CctvRecord, CctvRecord];
  const recordById = new Map(records.map((record) => [record.camera.id, record]));
  // Without a globe the view is at 0° / 0°.
  const state = Object.assign(new CctvState(), { records, recordById, active: bridge });
  bridge.probeClampRangeM = 78;
  const redrawn: CctvRecord[] = [];
  const coverage = { applyFrustumGeometry: (record: CctvRecord) => redrawn.push(record) };
  new Selection({ state, coverage } as unknown as CctvParts).beginAtNearest();
  expect(state.active).toBe(harbour);
  expect([bridge.probeClampRangeM, redrawn]).toEqual([null, [bridge]]);
});
