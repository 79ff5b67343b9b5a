import { describe, expect, test } from 'vitest';
import { normalizeLayerState } from '../layerState/layerStateCodec.ts';
import { parseShareHash, reachablePose, type SharedView, type ShareState, writeShareHash } from './shareHash.ts';

const NOW_MS = 1_800_000_000_000;
const read = (hash: string) => parseShareHash(hash, { nowMs: NOW_MS });

const VIEW: SharedView = {
  lat: -33.8568,
  lon: 151.2153,
  alt: 742,
  heading: 300,
  pitch: -12,
  roll: 0,
  style: 'retro',
  styleParams: { pixelation: 3, distortion: 0.25, instability: 0.42 },
  bloom: true,
  sharpen: true,
  bloomIntensity: 120,
  bloomVersion: 2,
  sharpenIntensity: 60,
  hudVariant: 'operator',
  hudVisible: true,
  detectionMode: 'DENSE',
  detectionDensity: 100,
  detectionAllocation: 'WEIGHTED',
  detectionFadePct: 12,
  detectionOutsideOpacityPct: 3,
  celestialRing: true,
  scopeEnabled: false,
  scopeFeatherPct: 20,
  scopeTerminusPct: 97,
  mapStack: 'osm',
  layerState: normalizeLayerState({
    enabledLayerIds: ['flights', 'radio'],
    options: { radio: { filter: 'genre:r & b' } },
  }),
  panelState: {
    specs: [
      { id: 'control-panel', collapsed: false, pinned: true },
      { id: 'location-bar', collapsed: true, pinned: false },
      { id: 'data-panel', collapsed: false, pinned: null },
    ],
  },
};

test('a view survives the way through an address', () => {
  const address = new URL(`https://globe.example/?x=1#${writeShareHash(VIEW)}`);
  expect(read(address.hash)).toEqual({ ...VIEW, layerStateInvalid: false, sharedAtMs: null });
  expect(new URLSearchParams(address.hash.slice(1)).get('ui')).toBe('c.c.0_c.p.1_l.c.1_l.p.0_d.c.0');
  expect(new URLSearchParams(address.hash.slice(1)).get('sp')).toBe('p.300_d.25_i.42');
});

test('an early link keeps the look it had', () => {
  expect(read('#lat=48.85&lon=2.35')).toEqual({
    ...VIEW,
    lat: 48.85,
    lon: 2.35,
    alt: 800,
    heading: 0,
    pitch: -35,
    style: 'normal',
    styleParams: null,
    bloom: false,
    sharpen: false,
    bloomIntensity: 50,
    bloomVersion: 1,
    sharpenIntensity: 49,
    hudVariant: 'tactical',
    hudVisible: false,
    detectionMode: 'OFF',
    detectionDensity: 50,
    detectionAllocation: 'ELASTIC',
    detectionFadePct: 16,
    detectionOutsideOpacityPct: 5,
    celestialRing: false,
    scopeEnabled: true,
    scopeFeatherPct: 35,
    scopeTerminusPct: null,
    mapStack: 'photoreal',
    layerState: null,
    panelState: null,
    layerStateInvalid: false,
    sharedAtMs: null,
  });
});

test.each<[hash: string, expected: Partial<ShareState> | null]>([
  ['', null],
  ['#', null],
  ['#lat=abc&lon=2', null],
  ['#lat=1e999&lon=2', null],
  ['#lat=12.5deg&lon=2', { lat: 12.5 }],
  ['#lat=1&lon=2&style=retro', { style: 'normal' }],
  ['#lat=1&lon=2&style=constructor&hud=&map=', { style: 'normal', hudVariant: 'tactical', mapStack: 'photoreal' }],
  ['#lat=1&lon=2&kf=90&ko=-3&sce=80', { detectionFadePct: 40, detectionOutsideOpacityPct: 0, scopeTerminusPct: 94 }],
  ['#lat=1&lon=2&sce=abc', { scopeTerminusPct: null }],
  [
    '#lat=1&lon=2&l=f&ui=d.c.1&sp=p.2&style=crt',
    { layerState: null, layerStateInvalid: false, panelState: null, styleParams: null },
  ],
  ['#v=2&lat=1&lon=2&l=f.f', { layerState: null, layerStateInvalid: true }],
  [
    '#v=2&lat=1&lon=2&ui=d.c.1_x.c.0_c.p.1',
    { panelState: { specs: [{ id: 'data-panel', collapsed: true, pinned: null }] } },
  ],
  [
    '#v=2&lat=1&lon=2&ui=c.c.1_c.c.0',
    { panelState: { specs: [{ id: 'control-panel', collapsed: false, pinned: null }] } },
  ],
  [
    '#v=2&lat=1&lon=2&style=crt&sp=p.1200_d.-20_i.42_q.50',
    { styleParams: { pixelation: 10, distortion: 0, instability: 0.42 } },
  ],
  ['#lat=1&lon=2&at=1700000000', { sharedAtMs: 1_700_000_000_000 }],
  ['#lat=1&lon=2&at=0170', { sharedAtMs: null }],
  ['#lat=1&lon=2&at=1900000000', { sharedAtMs: null }],
])('%s', (hash, expected) => {
  const state = read(hash);
  if (expected) expect(state).toMatchObject(expected);
  else expect(state).toBeNull();
});

describe('the camera', () => {
  test.each([
    [{ alt: 1e300 }, { alt: 100_000_000, pitch: -90 }],
    [{ alt: -6_378_137 }, { alt: 800 }],
    [{ alt: -412 }, { alt: -412 }],
    [
      { lat: 1e300, lon: 190, pitch: -200 },
      { lat: 90, lon: -170, pitch: -90 },
    ],
    [
      { heading: 300, roll: 720 },
      { heading: -60, roll: 0 },
    ],
  ])('goes only where the globe can be seen: %j', (given, expected) => {
    expect(reachablePose({ lat: 1, lon: 2, alt: 3, heading: 4, pitch: 5, roll: 6, ...given })).toMatchObject(expected);
  });
});
