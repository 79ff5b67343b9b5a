/*
 * Pins down what links depend on: the tokens of layers, the canonical option values and the form
 * of switch texts. Most token tests build on the ledger cut down to the published tokens, so their
 * expected results hold when further layers join. The faulty cases add or change a single row and
 * check the message, which shows which rule refused it.
 */
import { describe, expect, test } from 'vitest';
import { optionSpecs } from './optionSpecs.ts';
import { normalizeRadioFilter, normalizeRadioVolume } from './radioOptions.ts';
import {
  LAYER_STATE_REGISTRY,
  LAYER_STATE_TOKEN_LEDGER,
  nextLayerStateToken,
  parseLayerStateTokenReservations,
  validateLayerStateAllocations,
  validateLayerStateRegistry,
} from './registry.ts';
import { canonicalSwitchIds, decodeSwitchIds, encodeSwitchIds, patchProviderSwitches } from './switchIds.ts';

/** In the order of links. Layers added since may stand anywhere between them. */
const PUBLISHED_TOKENS = [...'aphzbcne2fqdwmgir1xs0utjylvok'];
/**
 * Takes 0, 1 and 2 among the digits, which makes 3 the next free token in the tests below.
 */
const reservations = Object.fromEntries(
  LAYER_STATE_TOKEN_LEDGER.filter(([, token]) => PUBLISHED_TOKENS.includes(token)),
);

test('published links keep their meaning, and later layers take the free tokens in turn', () => {
  const tokens = LAYER_STATE_REGISTRY.map(({ token }) => token);
  // toEqual compares the order too, so moving a published row fails just like changing its token.
  expect(tokens.filter((token) => PUBLISHED_TOKENS.includes(token))).toEqual(PUBLISHED_TOKENS);
  // Compares with the full current ledger, so layers added later must have taken 3, 4 and so on
  // without a gap.
  expect(validateLayerStateAllocations(reservations)).toBe(true);
});

describe('a new layer', () => {
  test('takes the next free token', () => {
    expect(nextLayerStateToken(reservations)).toBe('3');
    expect(validateLayerStateAllocations(reservations, { ...reservations, 'new-layer': '3', storms: '4' })).toBe(true);
    // With the ten digits gone, the pairs begin at "00"; single letters are never offered.
    const digits = Object.fromEntries([...'0123456789'].map((digit) => [`layer-${digit}`, digit]));
    expect(nextLayerStateToken(digits)).toBe('00');
    expect(() => validateLayerStateAllocations(reservations, { ...reservations, 'new-layer': '4' })).toThrow(
      'Layer-state token for new-layer must be the next free token 3',
    );
    // Here the base differs: it claims that street-level was published as 3, while the ledger says
    // 0.
    expect(() => validateLayerStateAllocations({ ...reservations, 'street-level': '3' })).toThrow(
      'Published layer-state token changed or removed: street-level',
    );
  });

  test.each([
    [[['new-layer', '3', 'x']], 'Invalid layer-state token ledger row'],
    [[['New-layer', '3']], 'Invalid layer-state token reservation: New-layer'],
    [[['wind', '3']], 'Duplicate layer-state token reservation id: wind'],
    [[['new-layer', 'k']], 'Duplicate layer-state token reservation: k'],
  ])('cannot spoil the ledger: %j', (rows, message) => {
    // The bad row comes after the sound ones, so a clash is reported for the added row. "k" counts
    // as a duplicate because that check runs before the one for legacy letters.
    expect(() => parseLayerStateTokenReservations([...LAYER_STATE_TOKEN_LEDGER, ...rows])).toThrow(message);
  });

  test('leaves the old tokens alone', () => {
    const changed = (id: string, token: string) =>
      LAYER_STATE_TOKEN_LEDGER.map((row) => (row[0] === id ? [id, token] : row));
    // Reversed, street-level comes before local-dams, the holder of "q". In the usual order the
    // duplicate check would throw first and the legacy rule would not be reached.
    expect(() => parseLayerStateTokenReservations(changed('street-level', 'q').toReversed())).toThrow(
      'Legacy layer-state token is immutable: street-level',
    );
    // No remaining row is wrong by itself; only the final pass over the legacy tokens notices the
    // gap.
    expect(() => parseLayerStateTokenReservations(LAYER_STATE_TOKEN_LEDGER.slice(1))).toThrow(
      'Missing or changed legacy layer-state token: ais-live-vessels',
    );
  });

  test.each([
    [{ id: 'new-layer', token: '3', disposition: 'enabled-only' }, 'Unreserved layer-state token: new-layer'],
    [{ id: 'wind', token: 'k', disposition: 'enabled-only' }, 'Duplicate layer-state id: wind'],
  ] as const)('needs a sound row: %j', (row, message) => {
    // The default reservations apply, and they don't know new-layer. The wind row matches its
    // reservation and fails only because the id appears twice.
    expect(() => validateLayerStateRegistry([...LAYER_STATE_REGISTRY, row])).toThrow(message);
  });

  test.each([
    [{ disposition: 'enabled+options', optionOwner: 'new-layer' }, 'Layer-state option owner missing: new-layer'],
    [{ disposition: 'enabled-only', optionOwner: 'wind' }, 'Enabled-only layer cannot own options: new-layer'],
  ] as const)('owns options or none: %j', (row, message) => {
    const registry = [{ id: 'new-layer', token: '3', ...row }];
    // The token is reserved here so that the check gets as far as the options.
    expect(() => validateLayerStateRegistry(registry, { ...reservations, 'new-layer': '3' })).toThrow(message);
  });
});

test('options refuse what is no value of theirs', () => {
  const cases: [owner: string, key: string, value: unknown, expected: unknown][] = [
    ['recent-imagery', 'a', 'S30:2024-02-30', null],
    ['recent-imagery', 'a', 'L30:0050-01-01', null],
    ['recent-imagery', 'a', ' VIIRS:2024-02-29 ', 'VIIRS:2024-02-29'],
    ['recent-imagery', 'west', 18_000_001, null],
    ['recent-imagery', 'west', '1234567890', null],
    ['recent-imagery', 'west', ' -17 ', -17],
    ['flights', 'selectedFlightsTrackingId', ' ABC123 ', 'abc123'],
    ['flights', 'selectedFlightsTrackingId', 44, '44'],
    ['flights', 'selectedFlightsTrackingId', 'a.b', null],
    ['flights', 'selectedFlightsTrackingId', 'a'.repeat(17), null],
    ['satellites', 'selectedSatTrackingId', '25544', 25544],
    ['satellites', 'selectedSatTrackingId', 0, null],
    ['satellites', 'selectedSatTrackingId', 1e300, null],
    ['street-level', 'providerSwitches', 'mapillary-1', null],
  ];
  for (const [owner, key, value, expected] of cases) {
    const spec = optionSpecs(owner).find((candidate) => candidate.key === key);
    // A renamed or missing key yields undefined, which toBe tells apart from null, so a refused
    // value can't hide a lost option.
    expect(spec?.normalize(value), `${key} ${value}`).toBe(expected);
  }
  expect([' NEWS ', 'genre:jazz & blues', 'genre:', 'genre:-rock', null].map(normalizeRadioFilter)).toEqual([
    'news',
    'genre:jazz & blues',
    null,
    null,
    null,
  ]);
  // 7 is clamped to 1 and null counts as 0, while an object or a word is refused.
  expect([0.837, 7, null, '', {}, 'loud'].map(normalizeRadioVolume)).toEqual([0.84, 1, 0, 0, null, null]);
});

test('switch texts have one form, whatever the order', () => {
  expect(canonicalSwitchIds('b-1*a-0')).toBe('a-0*b-1');
  // The arrow function matters: map would otherwise pass the index as the second argument, where
  // canonicalSwitchIds takes a list of ids.
  expect(['a-1*a-0', 'A-1', 'a', `${'a'.repeat(255)}-1`].map((text) => canonicalSwitchIds(text))).toEqual([
    null,
    null,
    null,
    null,
  ]);
  // An id may contain a hyphen itself; the last one separates the state.
  expect(encodeSwitchIds(decodeSwitchIds('x-1*k-2-0'))).toBe('k-2-0*x-1');
  // Encoding throws on bad switches, where canonicalSwitchIds answers null for bad text.
  expect(() => encodeSwitchIds([['a'.repeat(300), true]])).toThrow(RangeError);
  expect(() => encodeSwitchIds([['A', true]])).toThrow('Invalid boolean switch IDs');
});

test('a change of one provider keeps the others, and forgets those that are gone', () => {
  // The request turns a off. "gone" is dropped because the layer's own value no longer has it, and
  // b is not added because neither the stored value nor the request names it.
  expect(patchProviderSwitches('a-1*gone-1', 'a-0*b-1', { a: false })).toBe('a-0');
  // The request names no provider switch, so the stored text is to stay as it is.
  expect(patchProviderSwitches('a-1', 'a-0*b-1', { pano: 'flat' })).toBeUndefined();
});
