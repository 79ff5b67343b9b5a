import { Cartesian3, DataSourceCollection, Event } from '@cesium/engine';
import { expect, test } from 'vitest';
import { parseCycloneSnapshot } from '../../../../contract/cyclones.ts';
import { createTestOverlay, createTestServices } from '../../../catalog/testing/testServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { createCycloneLayer } from './cycloneLayer.ts';
import { createCyclonesSource } from './cyclonesSource.ts';

const TIME = '2026-09-01T15:00:00.000Z';
const RING = [
  [179, 15],
  [-179, 15],
  [-179, 17],
  [179, 15],
];
const POINT = { position: { longitude: 179, latitude: 16 }, tauHours: 12, windKt: 50, gustKt: null };

const storm = (id: string, more = {}) => ({
  id,
  name: id.toUpperCase(),
  classification: 'TS',
  basin: 'CP',
  position: { longitude: -179, latitude: 15 },
  positionAt: TIME,
  advisoryNumber: '12',
  issuedAt: TIME,
  windKt: 45,
  pressureHpa: null,
  movement: { directionDegrees: null, speedKt: null },
  advisoryUrl: 'https://www.nhc.noaa.gov/text/HFOTCPCP1.shtml',
  outlookUrl: null,
  geometryStatus: 'current',
  geometryAdvisoryNumber: '12',
  forecastPoints: [{ ...POINT, tauHours: 0 }, POINT],
  track: { type: 'LineString', coordinates: RING.slice(0, 2) },
  cone: { type: 'Polygon', coordinates: [RING] },
  ...more,
});

const snapshot = (...storms: object[]) => ({
  schemaVersion: 1,
  source: 'NHC',
  attribution: 'NOAA',
  coverage: 'Pacific',
  fetchedAt: 1,
  stale: false,
  unavailable: false,
  reason: null,
  storms,
});

test.each([
  { name: '<b>' },
  { advisoryNumber: '13A' },
  { geometryStatus: 'pending' },
  { forecastPoints: [POINT, POINT] },
  { cone: { type: 'Polygon', coordinates: [[...RING, [0, 0]]] } },
  { issuedAt: '2026-09-01T15:00:00Z' },
  { windKt: undefined },
  { advisoryUrl: 'https://www.nhc.noaa.gov@example.org/text/A.shtml' },
])('refuses a snapshot for a storm with %j', (change) => {
  expect(() => parseCycloneSnapshot(snapshot(storm('cp012026', change)))).toThrow('Malformed cyclone snapshot');
});

test("selects the first storm, keeps the user's choice while it lasts, and none after clearing", async () => {
  const viewer = {
    dataSources: new DataSourceCollection(),
    scene: { preRender: new Event() },
    camera: { positionWC: Cartesian3.ZERO },
  } as GlobeViewer;
  const { overlay, entriesOf } = createTestOverlay();
  const services = createTestServices({ overlay });
  let answer = new Response();
  const layer = createCycloneLayer({
    ...services,
    clicks: { ...services.clicks, listenForGlobeClicks: () => () => {} },
    source: createCyclonesSource({ fetchImpl: async () => answer }),
  });
  async function cardsAfter(next: Response) {
    answer = next;
    await layer.update(viewer, { signal: null });
    return entriesOf('weather-cyclones').map(({ title, selected }) => (selected ? `[${title}]` : title));
  }
  const both = () => Response.json(snapshot(storm('cp012026'), storm('cp022026')));

  layer.enable(viewer);
  expect(await cardsAfter(both())).toEqual(['[CP012026]', '12 h', 'CP022026']);
  const words = { classification: 'Tropical storm', basin: 'Central Pacific' };
  expect(layer.getAnalystRecords(9)[0]).toMatchObject(words);
  expect(layer.describeThing('cyclone:cp012026:center')).toMatchObject({ name: 'CP012026', facts: words });
  layer.setParams({ stormId: 'cp022026' });
  expect(await cardsAfter(both())).toEqual(['CP012026', '[CP022026]', '12 h']);
  expect(await cardsAfter(Response.json(snapshot(storm('cp012026'))))).toEqual(['[CP012026]', '12 h']);
  layer.setParams({ clear: true });
  expect(await cardsAfter(both())).toEqual(['CP012026', 'CP022026']);
  expect(await cardsAfter(new Response(null, { status: 504 }))).toEqual([]);
  expect(layer.getRowControls().summary).toMatchObject({
    status: 'Cyclone HTTP 504',
    detail: 'Advisories unavailable',
  });
});
