import { Cartesian3 } from '@cesium/engine';
import { expect, test } from 'vitest';
import { createTestServer, vesselRow } from './testing/testVessels.ts';
import type { VesselVisual } from './vesselDrawing.ts';
import { createVesselQueries } from './vesselQueries.ts';
import { VesselStore } from './vesselStore.ts';

test('a ship is told by the name of its type, not by the code that it sends', async () => {
  const { server, source } = createTestServer();
  server.body = { rows: [vesselRow(1, { type: '80' })] };
  const store = new VesselStore({ now: Date.now });
  const { records } = await source.getSnapshot({ maxRows: 10 });
  store.reconcile(records, { complete: true }, { add() {}, updated() {}, remove() {} });
  const queries = createVesselQueries({
    store,
    getVisual: () => ({ position: new Cartesian3() }) as VesselVisual,
    getSelected: () => store.all[0]!,
    isEnabled: () => true,
  });
  expect(queries.getAnalystRecords()).toMatchObject([{ shipType: 'TANKER' }]);
  expect(queries.getSelectedInfo()).toMatchObject({ type: 'TANKER' });
});
