import { describe, expect, test } from 'vitest';
import {
  createDefaultLayerState,
  decodeLayerStateParams,
  encodeLayerStateParams,
  type LayerState,
  layerOptionsForRestore,
  normalizeLayerState,
  parseStoredLayerState,
  serializeStoredLayerState,
} from './layerStateCodec.ts';
import { type OptionValue, optionSpecs } from './optionSpecs.ts';
import { LAYER_OPTION_OWNERS, REGISTERED_LAYER_IDS } from './registry.ts';

const read = (query: string) => decodeLayerStateParams(new URLSearchParams(`v=2&${query}`));
const write = (state: LayerState) => encodeLayerStateParams(new URLSearchParams('v=2'), state);

/** Other values than the defaults, as a user could set them. */
const CHANGED: Record<string, Record<string, OptionValue>> = {
  cctv: { coverageMode: 'viewshed', showProjection: false, autoHop: true },
  flights: { models3d: true, models3dMode: 'all', selectedFlightsTrackingId: 'abc123' },
  radio: { filter: 'genre:jazz & blues', volume: 0.84 },
  'recent-imagery': {
    west: -12_240_000,
    south: 3_770_000,
    east: -12_230_000,
    north: 3_780_000,
    a: 'S30:2026-01-05',
    b: 'VIIRS:2025-12-31',
    mode: 2,
    split: 80,
    viirs: true,
  },
  satellites: { catalog: 'dense' },
  'street-level': { mapillary: false, providerSwitches: 'a-0*b-1', pano: 'flat', sinceDays: 365 },
  traffic: { roadMode: 'hybrid' },
  'weather-lightning': { opacity: 'light' },
  'weather-radar': { opacity: 'light' },
  'weather-satellite': { infrared: 'full', opacity: 'light', product: 'clouds' },
  wind: { model: 'ifs', overlay: 'pressure', units: 'mph', paused: true },
};

describe('links', () => {
  test('say only what differs from silence', () => {
    const params = write(createDefaultLayerState());
    expect([params.get('l'), params.get('lo')]).toEqual(['', 'f.e.1_k.o.n']);
    expect(decodeLayerStateParams(params)).toEqual(createDefaultLayerState());
  });

  test('bring back every layer and option', () => {
    const state = normalizeLayerState({ enabledLayerIds: [...REGISTERED_LAYER_IDS].reverse(), options: CHANGED });
    expect(state.enabledLayerIds).toEqual(REGISTERED_LAYER_IDS);
    expect(state.options).toMatchObject(CHANGED);
    // Through the address and back, with its escaping.
    expect(decodeLayerStateParams(new URLSearchParams(write(state).toString()))).toEqual(state);
  });

  test('follow only what is on, and one thing at most', () => {
    expect(read('l=f.m&lo=f.t.ABC123_s.t.25544')).toMatchObject({
      enabledLayerIds: ['flights', 'military'],
      options: {
        flights: { models3d: false, selectedFlightsTrackingId: 'abc123' },
        satellites: { selectedSatTrackingId: null },
        wind: { overlay: 'speed' },
      },
    });
    expect(read('l=f.m&lo=f.t.abc_f.u.def')?.options.flights).toMatchObject({
      selectedFlightsTrackingId: null,
      selectedMilitaryTrackingId: null,
    });
  });

  test.each(['l=f.f', 'l=f..m', 'l=q9', 'l=f&l=m', 'lo=f.e.1', `l=f&lo=${'x'.repeat(513)}`, `l=${'f'.repeat(5000)}`])(
    'are refused as a whole: %.30s',
    (query) => expect(read(query)).toBeNull(),
  );

  test('lose a bad option alone', () => {
    const state = read('l=f&lo=m.e.1_f.e.0.x_a.c.1_zz.e.1_f.m.a_f.m.q__r.v.1000_r.f.g-');
    expect(state?.options.flights).toMatchObject({ models3d: true, models3dMode: 'all' });
    expect(state?.options.radio).toEqual({ filter: 'all', volume: 0.8 });
  });

  test('stay readable when the options are too many, or an id would be cut', () => {
    const providerSwitches = Array.from({ length: 36 }, (_, i) => `p${i + 10}x-1`).join('*');
    const full = normalizeLayerState({
      enabledLayerIds: ['flights', 'wind'],
      options: {
        ...CHANGED,
        radio: { filter: `genre:${'j'.repeat(32)}`, volume: 0 },
        'street-level': { ...CHANGED['street-level'], providerSwitches },
      },
    });
    const back = decodeLayerStateParams(write(full));
    expect(back?.enabledLayerIds).toEqual(['flights', 'wind']);
    expect(back?.options).toEqual({
      ...full.options,
      'street-level': { ...CHANGED['street-level'], providerSwitches: '' },
    });

    const cut = normalizeLayerState({
      enabledLayerIds: ['flights'],
      options: { flights: { selectedFlightsTrackingId: 'ab_12' } },
    });
    expect(cut.options.flights?.selectedFlightsTrackingId).toBe('ab_12');
    expect(decodeLayerStateParams(write(cut))?.options.flights?.selectedFlightsTrackingId).toBeNull();
  });
});

describe('the stored record', () => {
  test('keeps everything but what only links carry', () => {
    const state = normalizeLayerState({ enabledLayerIds: ['wind', 'cctv', 'wind', 'nope'], options: CHANGED });
    expect(state.enabledLayerIds).toEqual(['cctv', 'wind']);
    const text = serializeStoredLayerState(state);
    expect(text).toMatch(/^\{"v":2,"l":\["cctv","wind"\],"o":\{"cctv":\{"coverageMode":"viewshed",/);
    const back = parseStoredLayerState(text);
    expect(back).toEqual({
      ...state,
      options: { ...state.options, 'recent-imagery': { ...state.options['recent-imagery'], split: 50 } },
    });
    expect(parseStoredLayerState(text.replace('"split":50', '"split":80'))).toEqual(back);
  });

  test('of another version or kind is no state', () => {
    for (const text of [null, '', 'null', '[]', '7', '{', '{"v":"2","l":[]}', '{"v":2}', '{"v":1,"l":[]}']) {
      expect(parseStoredLayerState(text)).toBeNull();
    }
    expect(parseStoredLayerState('{"v":2,"l":[]}')).toEqual(createDefaultLayerState());
  });
});

test('a layer restores the options of its owner', () => {
  const state = createDefaultLayerState();
  expect(layerOptionsForRestore(state, 'bikeshare')).toBeNull();
  expect(layerOptionsForRestore(state, 'military')).toEqual(state.options.flights);
});

test('a stored value of any kind breaks nothing', () => {
  const stored = JSON.parse(serializeStoredLayerState(createDefaultLayerState()));
  // The first two have no text form, and asking for one throws.
  const hostile = ['{"toString":1}', '{"toString":null,"valueOf":null}', '[["news"]]', '1e999', '-0', '"constructor"'];
  for (const value of hostile) {
    expect(parseStoredLayerState(`{"v":2,"l":[${value}],"o":${value}}`)).toEqual(createDefaultLayerState());
    for (const owner of LAYER_OPTION_OWNERS) {
      for (const { key } of optionSpecs(owner)) {
        const text = JSON.stringify({ ...stored, o: { [owner]: { [key]: '?' } } }).replace('"?"', value);
        const state = parseStoredLayerState(text);
        expect(state).toEqual(normalizeLayerState(state));
      }
    }
  }
});
