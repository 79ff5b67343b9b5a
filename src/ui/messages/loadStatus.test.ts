import { beforeEach, describe, expect, test } from 'vitest';
import type { DataChangeEvent, LayerRow } from '../../data/manager/managerEvents.ts';
import {
  composeStatusLine,
  describeLayerLoad,
  IDLE_BATCH,
  type LoadBatch,
  loadingStatusView,
  makeStatusNotice,
  type StatusNotice,
  stepLoadBatch,
} from './loadStatus.ts';

type Layer = Partial<Omit<LayerRow, 'stats'>> & { id: string; stats?: Partial<LayerRow['stats']> };

let batch: LoadBatch;
let notice: StatusNotice | null;

beforeEach(() => {
  batch = IDLE_BATCH;
  notice = null;
});

/** What the status line says at a moment, as "state: label · detail". */
function lineAt(now: number, layers: Layer[], event: Partial<DataChangeEvent> | null = null): string | null {
  const loads = layers.map(({ stats, ...layer }) =>
    describeLayerLoad({ name: layer.id, enabled: true, lifecycleState: 'enabled', ...layer, stats } as never),
  );
  batch = stepLoadBatch(batch, loads, now, event as DataChangeEvent | null);
  const view = composeStatusLine(notice, loadingStatusView(batch, loads, now, 50_000 + now), now);
  return view && `${view.state}: ${[view.label, view.detail].filter(Boolean).join(' · ')}`;
}

const idle = (id: string, stats = {}): Layer => ({ id, stats: { count: 0, ...stats } });
const loading = (id: string, stats = {}): Layer => idle(id, { loading: true, ...stats });
const disabling = (id: string): Layer => ({ ...loading(id), lifecycleState: 'disabling' });

test('the first good refresh after an outage is no failure', () => {
  lineAt(0, [loading('Flights', { error: 'refused' })]);
  expect(lineAt(500, [idle('Flights')])).toBe('complete: LOAD COMPLETE');
});

test('a batch that only lacks keys names them, once; a real failure beside it is still told', () => {
  const fires = { ...idle('Fires', { keyRequired: true, error: 'KEY REQUIRED' }), requiresKeyId: 'firms' };
  lineAt(0, [{ ...loading('Fires'), lifecycleState: 'enabling' }, loading('Quakes')]);
  expect(lineAt(500, [fires, idle('Quakes')])).toMatch(/^retry: KEY REQUIRED · Needs \w*FIRMS/);
  lineAt(6_000, [loading('Fires')]);
  expect(lineAt(6_050, [fires])).toBeNull();
  lineAt(9_000, [loading('Fires'), loading('Quakes')]);
  expect(lineAt(9_500, [fires, idle('Quakes', { error: 'refused' })])).toBe('error: LOAD FAILED');
});

test('a short load is told only when it fails', () => {
  expect(lineAt(0, [loading('Flights')])).toBeNull();
  expect(lineAt(100, [idle('Flights')])).toBeNull();
  expect(lineAt(1000, [loading('Flights')])).toBeNull();
  expect(lineAt(1100, [idle('Flights', { error: 'refused' })])).toBe('error: LOAD FAILED');
  expect(lineAt(6099, [idle('Flights')])).toBe('error: LOAD FAILED');
  expect(lineAt(6100, [idle('Flights')])).toBeNull();
});

test('layers that load together are told of together, for as long as it takes', () => {
  const layers = ['Ships', 'Flights', 'Roads'].map((id) => loading(id));
  lineAt(0, layers);
  expect(lineAt(160, layers)).toBe('loading: LOADING LIVE DATA · Ships · Flights +1');
  expect(lineAt(30_000, layers)).toBe('long: LOADING LIVE DATA · Ships · Flights +1');
  expect(lineAt(30_100, [idle('Ships')])).toBe('complete: LOAD COMPLETE');
  expect(lineAt(32_300, [idle('Ships')])).toBeNull();
});

test.each([
  ['refresh', [loading('Ships', { count: 3 })], 'REFRESHING LIVE DATA · Ships', 'LOAD COMPLETE'],
  ['disabling', [disabling('Ships')], 'TURNING OFF LIVE DATA · Ships', 'LIVE DATA OFF'],
  [
    'loading',
    [loading('military-installations')],
    'FETCHING MAPPED SITES · OpenStreetMap · Overpass',
    'MAPPED SITES LOADED',
  ],
])('a %s has words of its own', (state, layers, during, after) => {
  lineAt(0, layers);
  expect(lineAt(200, layers)).toBe(`${state}: ${during}`);
  expect(lineAt(300, [])).toBe(`complete: ${after}`);
});

test('a layer whose last refresh failed still goes off as asked', () => {
  const ships = { ...idle('Ships', { managerRefreshError: 'refused' }), enabled: false };
  lineAt(0, [disabling('Ships')]);
  expect(lineAt(300, [ships])).toBe('complete: LIVE DATA OFF');
  lineAt(5_000, [{ ...loading('Ships'), enabled: false, lifecycleState: 'enabling' }]);
  expect(lineAt(5_300, [ships])).toBe('error: LOAD FAILED');
});

test('the worst that happened to the batch is how it ends', () => {
  lineAt(0, [loading('Ships'), loading('Flights')]);
  lineAt(200, [loading('Ships')], { type: 'visibility-cancelled', layerId: 'Flights' });
  lineAt(210, [loading('Ships')], { type: 'visibility-failed', layerId: 'Roads' });
  expect(lineAt(300, [idle('Ships')], { type: 'refresh', layerId: 'Ships' })).toBe('cancelled: LOAD CANCELLED');
});

test('a retry that succeeds makes up for the failure before it', () => {
  lineAt(0, [loading('Wind'), loading('Roads')]);
  lineAt(200, [idle('Wind', { error: 'refused' }), loading('Roads')], { type: 'refresh-failed', layerId: 'Wind' });
  lineAt(5_000, [loading('Wind'), loading('Roads')]);
  lineAt(5_200, [idle('Wind'), loading('Roads')], { type: 'refresh', layerId: 'Wind' });
  expect(lineAt(6_000, [idle('Wind'), idle('Roads')])).toBe('complete: LOAD COMPLETE');
});

describe('a search of the map that waits', () => {
  const cameras = idle('alpr-cameras', { retryAt: 61_000, error: 'Overpass timed out' });

  test('counts down to its next try', () => {
    expect(lineAt(1000, [cameras])).toBe('retry: OVERPASS TIMED OUT · ALPR cameras · retrying in 10s');
    expect(lineAt(12_000, [cameras])).toBe('retry: OVERPASS TIMED OUT · ALPR cameras · retry pending');
    const sites = idle('military-installations', {
      retryAt: 61_000,
      statusMessage: 'Overpass rate-limited — retrying in 9s',
    });
    expect(lineAt(1000, [sites])).toBe('retry: OVERPASS RATE-LIMITED · retrying in 9s');
  });

  test("doesn't hide that another layer failed", () => {
    lineAt(0, [cameras, loading('Ships')]);
    expect(lineAt(200, [cameras, idle('Ships', { error: 'refused' })])).toBe('error: LOAD FAILED');
  });
});

test('a notice yields to a failure and keeps its full time for later', () => {
  lineAt(0, [loading('Ships')]);
  lineAt(100, [idle('Ships', { lastError: 'refused' })]);
  notice = makeStatusNotice(' Layer not found ', { state: 'cancelled' });
  expect(lineAt(200, [])).toBe('error: LOAD FAILED');
  expect(lineAt(5100, [])).toBe('cancelled: Layer not found');
  expect(lineAt(10_099, [])).toBe('cancelled: Layer not found');
  expect(lineAt(10_100, [])).toBeNull();
  expect(makeStatusNotice('  ')).toBeNull();
});
