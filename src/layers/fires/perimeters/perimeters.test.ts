import { DataSourceCollection } from '@cesium/engine';
import { expect, test, vi } from 'vitest';
import { createTestOverlay, createTestServices } from '../../../catalog/testing/testServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { GlobeClick, GlobeClickListener } from '../../../overlay/picking/globeClicks.ts';
import { createFirePerimetersLayer } from './firePerimetersLayer.ts';
import { incidentIdFromLink, isPublicationCurrent, matchIncidentPageWithComplex } from './incidentMatching.ts';
import { formatCost } from './perimeterLook.ts';
import { createFirePerimeterSource } from './perimeterSources.ts';

const DAY_MS = 86_400_000;
const INDEX = [
  { incident_id: 500, incident_title: '2024 Park Fire', tau: 'CABTU' },
  { incident_id: '812', incident_title: 'PARK  FIRE', tau: 'caLNF' },
  { incident_id: 'A12', incident_title: 'Smith', tau: 'CABTU' },
  { incident_id: 7, incident_title: 'Big Complex', tau: 'ORUPF' },
  { incident_id: 8, incident_title: '2026 - Talbot Fire', tau: 'NESFF' },
  { incident_id: 9, incident_title: 'Long Ridge Fire 2026', tau: 'UTMLF' },
  { incident_id: 10, incident_title: 'MP 18 (CA-HVT-000753)', tau: 'CAHVT' },
  { incident_id: 11, incident_title: 'Elk AZTNF', tau: 'AZTNF' },
];

test.each([
  [{ name: 'Park' }, null],
  [{ name: 'Park', state: 'US-CA' }, '812'],
  [{ name: 'Park Fire', state: 'US-OR' }, null],
  [{ name: 'Talbot' }, '8'],
  [{ name: 'Long Ridge' }, '9'],
  [{ name: 'MP 18' }, '10'],
  [{ name: 'ELK' }, '11'],
  [{ name: 'Smith', complexName: 'BIG COMPLEX' }, '7'],
])('%j has the page %s', (incident, id) => {
  expect(incidentIdFromLink(matchIncidentPageWithComplex(INDEX, incident) ?? '')).toBe(id);
});

test('the page of an earlier fire of the same name is not current', () => {
  const isCurrent = (createdDay: number | null, changedDay: number) =>
    isPublicationCurrent(
      { createdMs: createdDay && createdDay * DAY_MS, changedMs: changedDay * DAY_MS },
      { discoveredTime: 0, nowMs: 0 },
    );
  expect([isCurrent(-45, -200), isCurrent(-270, 0), isCurrent(null, -200), isCurrent(null, -10)]).toEqual([
    true,
    false,
    false,
    true,
  ]);
});

test('costs are rounded into the next unit', () => {
  expect([999, 1234, 9999, 999_600, 2.5e6].map(formatCost)).toEqual([null, '$1.2K', '$10K', '$1M', '$2.5M']);
});

test('a clicked fire gets a card, then its link, and loses both when it is gone', async () => {
  const viewer = { dataSources: new DataSourceCollection() } as GlobeViewer;
  const { overlay, entriesOf } = createTestOverlay();
  const services = createTestServices({ overlay });
  const ring = [
    [-121, 39],
    [-121, 40],
    [-120, 40],
    [-121, 39],
  ] as const;
  const rows = [
    { stableId: 'p', name: 'Park', state: 'US-CA', acres: 12_345.6, containedPct: 48.4, polygons: [[ring]] },
  ];
  const listenForGlobeClicks = vi.fn((_: GlobeViewer, __: GlobeClickListener) => () => {});
  const openExternal = vi.fn();
  const getIndex = vi.fn(async () => INDEX).mockRejectedValueOnce(new Error('InciWeb HTTP 403'));
  const layer = createFirePerimetersLayer({
    ...services,
    clicks: { ...services.clicks, listenForGlobeClicks },
    source: { getSnapshot: async () => rows },
    inciwebSource: { getIndex },
    inciwebPublications: { getPublication: async () => ({ createdMs: null, changedMs: Date.now() }) },
    openExternal,
  });
  layer.enable(viewer);
  await layer.update(viewer, { signal: null });
  listenForGlobeClicks.mock.lastCall![1].onClick({ id: 'fire-perimeter:p:0', card: null } as GlobeClick);
  expect(entriesOf('fire-perimeters')).toMatchObject([
    { title: 'FIRE · Park', details: ['12,346 ac · 48% contained · US-CA', 'InciWeb unavailable'], interactive: false },
  ]);

  await layer.update(viewer, { signal: null });
  await vi.waitUntil(() => entriesOf('fire-perimeters')[0]!.interactive);
  entriesOf('fire-perimeters')[0]!.activate!();
  expect(openExternal).toHaveBeenCalledWith('https://inciweb.wildfire.gov/node/812');
  rows.pop();
  await layer.update(viewer, { signal: null });
  expect(entriesOf('fire-perimeters')).toEqual([]);
});

test("the server's old copy is shown as stale, with its own age, until a fresh one comes", async () => {
  const viewer = { dataSources: new DataSourceCollection() } as GlobeViewer;
  const services = createTestServices();
  const answer = { rows: [], stale: true, fetchedAt: 1_000 };
  const layer = createFirePerimetersLayer({
    ...services,
    clicks: { ...services.clicks, listenForGlobeClicks: () => () => {} },
    source: createFirePerimeterSource({ fetchImpl: async () => Response.json(answer) }),
    inciwebSource: { getIndex: async () => [] },
    now: () => DAY_MS,
  });
  layer.enable(viewer);
  await layer.update(viewer, { signal: null });
  expect(layer.getStats()).toMatchObject({ stale: true, lastUpdate: 1_000 });
  answer.stale = false;
  await layer.update(viewer, { signal: null });
  expect(layer.getStats()).toEqual({ count: 0, error: null, lastUpdate: DAY_MS });
});
