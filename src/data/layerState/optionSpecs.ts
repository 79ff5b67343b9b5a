/*
 * Describes, for the layers that own options, how each option is checked, written into a link and
 * read back. The builders below return specs that share one convention: null means the value was
 * refused. normalizeOwnerOptions relies on it to turn any stored record into a full set of values,
 * with defaults where something was missing or refused. The table is built and frozen once, while
 * the module loads, which works because the builders are hoisted function declarations.
 */
import type { LayerParams } from '../dataLayer.ts';
import { decodeRadioFilter, encodeRadioFilter, normalizeRadioFilter, normalizeRadioVolume } from './radioOptions.ts';
import { canonicalSwitchIds, patchProviderSwitches } from './switchIds.ts';

/**
 * Null serves both as "nothing chosen" for options that default to it and as the answer for a
 * refused value. The two need no distinction, because a refused value falls back to the default
 * anyway.
 */
export type OptionValue = string | number | boolean | null;

/** One layer option that outlives the page: how it is kept, and how links write it. */
export interface OptionSpec {
  /** Its name among the layer's params. */
  readonly key: string;
  /** Its letter in links, unique within the owner. */
  readonly token: string;
  /** Of a fresh state, and in place of a missing or refused value. */
  readonly defaultValue: OptionValue;
  /** What a link means that does not mention the option; the default unless given. */
  readonly absentValue?: OptionValue;
  /** The canonical value, or null when refused. */
  normalize(value: unknown): OptionValue;
  /** Writes a canonical value. */
  encode(value: OptionValue): string;
  /**
   * Reads what encode wrote; null when the text is refused.
   */
  decode(text: string): OptionValue;
  /** Travels in links, but is not kept by the browser. */
  readonly shareOnly?: true;
  /** How a change that does not name the option still alters it; undefined when it doesn't. */
  patchRequested?(storedValue: unknown, layerValue: unknown, requestedParams: LayerParams): OptionValue | undefined;
}

/** In the order of links and stored records. */
const LAYER_OPTION_SPECS: Readonly<Record<string, readonly OptionSpec[]>> = freezeSpecs({
  cctv: [
    enumOption('coverageMode', 'c', 'on', { off: '0', on: '1', viewshed: 'v' }),
    booleanOption('showProjection', 'p', true),
    booleanOption('autoHop', 'a', false),
  ],
  flights: [
    booleanOption('models3d', 'e', true, { absentValue: false }),
    enumOption('models3dMode', 'm', 'proximity', { proximity: 'p', all: 'a' }),
    trackingIdOption('selectedFlightsTrackingId', 't'),
    trackingIdOption('selectedMilitaryTrackingId', 'u'),
  ],
  radio: [
    {
      key: 'filter',
      token: 'f',
      defaultValue: 'all',
      normalize: normalizeRadioFilter,
      // OptionValue is wider than the string that encodeRadioFilter takes, hence the conversion.
      encode: (filter) => encodeRadioFilter(String(filter)),
      decode: decodeRadioFilter,
    },
    {
      key: 'volume',
      token: 'v',
      defaultValue: 0.8,
      normalize: normalizeRadioVolume,
      // A whole percentage keeps the decimal point out of the link. Rounding is needed because
      // 0.29 * 100 gives 28.999999999999996, which would otherwise be written as it stands.
      encode: (volume) => String(Math.round(Number(volume) * 100)),
      // "80" becomes 0.8 and "150" is clamped to 1, while "0.8" fails the pattern and is refused.
      decode: (text) => (/^\d{1,3}$/.test(text) ? normalizeRadioVolume(Number(text) / 100) : null),
    },
  ],
  // The edges of the box are whole hundred-thousandths of a degree.
  'recent-imagery': [
    boundedIntegerOption('west', 'w', null, { min: -18_000_000, max: 18_000_000 }),
    boundedIntegerOption('south', 's', null, { min: -8_505_110, max: 8_505_110 }),
    boundedIntegerOption('east', 'e', null, { min: -18_000_000, max: 18_000_000 }),
    boundedIntegerOption('north', 'n', null, { min: -8_505_110, max: 8_505_110 }),
    imageryDateOption('a', 'a'),
    imageryDateOption('b', 'b'),
    boundedIntegerOption('mode', 'm', 0, { min: 0, max: 2 }),
    { ...boundedIntegerOption('split', 'p', 50, { min: 0, max: 100 }), shareOnly: true },
    booleanOption('viirs', 'v', false),
  ],
  satellites: [
    enumOption('catalog', 'c', 'core', { core: 'c', dense: 'd' }),
    positiveIntegerOption('selectedSatTrackingId', 't', null),
  ],
  'street-level': [
    booleanOption('mapillary', 'm', true),
    {
      key: 'providerSwitches',
      token: 'r',
      defaultValue: '',
      // Mapillary has a boolean option of its own, so its id is refused here: "mapillary-1" gives
      // null. Otherwise two options could disagree about one switch.
      normalize: (value) => canonicalSwitchIds(value, ['mapillary']),
      // canonicalSwitchIds may answer null, but a link needs a string.
      encode: (value) => canonicalSwitchIds(value) ?? '',
      decode: (text) => canonicalSwitchIds(text, ['mapillary']),
      patchRequested: patchProviderSwitches,
    },
    enumOption('pano', 'p', 'all', { all: 'a', pano: 'p', flat: 'f' }),
    boundedIntegerOption('sinceDays', 's', 0, { min: 0, max: 36_500 }),
  ],
  traffic: [enumOption('roadMode', 'r', null, { tomtom: 't', osm: 'o', hybrid: 'h' })],
  'weather-lightning': [enumOption('opacity', 'o', 'strong', { light: 'l', strong: 's' })],
  'weather-radar': [enumOption('opacity', 'o', 'strong', { light: 'l', strong: 's' })],
  'weather-satellite': [
    enumOption('infrared', 'i', 'filtered', { filtered: 'f', full: 'a' }),
    enumOption('opacity', 'o', 'strong', { light: 'l', strong: 's' }),
    enumOption('product', 'p', 'clouds-regional', { clouds: 'g', 'clouds-regional': 'r' }),
  ],
  wind: [
    enumOption('model', 'm', 'gfs', { gfs: 'g', ifs: 'i' }),
    enumOption(
      'overlay',
      'o',
      'none',
      { none: 'n', speed: 's', temperature: 't', pressure: 'p' },
      { absentValue: 'speed' },
    ),
    enumOption('units', 'u', 'km/h', { 'km/h': 'k', 'm/s': 'm', mph: 'i' }),
    booleanOption('paused', 'p', false),
  ],
});

/** Empty for an unknown owner or none. */
export function optionSpecs(owner: string | null | undefined): readonly OptionSpec[] {
  // The own-property test keeps inherited names such as "constructor" from passing as owners. The
  // registry takes an empty list as the sign that a layer has no options.
  return owner && Object.hasOwn(LAYER_OPTION_SPECS, owner) ? LAYER_OPTION_SPECS[owner]! : [];
}

/**
 * For models3d the two differ: a fresh state has it true, but a link that leaves it out means
 * false. Only undefined falls back to the default, since null is a possible value in its own
 * right.
 */
export function absentValueOf(spec: OptionSpec): OptionValue {
  return spec.absentValue === undefined ? spec.defaultValue : spec.absentValue;
}

/** Every option of the owner with a canonical value, and nothing else. */
export function normalizeOwnerOptions(owner: string, record: unknown): Record<string, OptionValue> {
  // Object() turns null and undefined into an empty object, so a missing record yields the
  // defaults instead of throwing.
  const given = Object(record) as Record<string, unknown>;
  // Walks the specs, not the record, so unknown keys drop out and the order is that of the specs.
  // For cctv, { coverageMode: 'viewshed', autoHop: 'yes' } gives viewshed, showProjection true and
  // autoHop false.
  return Object.fromEntries(
    optionSpecs(owner).map((spec) => {
      const value = Object.hasOwn(given, spec.key) ? spec.normalize(given[spec.key]) : null;
      // Must stay ?? and not ||: a volume of 0 or a switch set to false is a valid choice and may
      // not be replaced by the default.
      return [spec.key, value ?? spec.defaultValue];
    }),
  );
}

/**
 * optionSpecs hands out these very lists, so callers share them. Freezing the specs, the lists and
 * the table keeps one caller from altering the options for the others.
 */
function freezeSpecs(specs: Record<string, readonly OptionSpec[]>): Readonly<Record<string, readonly OptionSpec[]>> {
  for (const ownerSpecs of Object.values(specs)) {
    ownerSpecs.forEach(Object.freeze);
    Object.freeze(ownerSpecs);
  }
  return Object.freeze(specs);
}

/**
 * Last argument of the enum and boolean builders. Their destructuring falls back to defaultValue,
 * so a link without the option means the default unless told otherwise.
 */
interface AbsentValue {
  absentValue?: OptionValue;
}

/**
 * The keys of codes are the permitted values, and what they map to is the text in links. Codes
 * must differ within one option, because decode takes the first match.
 */
function enumOption(
  key: string,
  token: string,
  defaultValue: string | null,
  codes: Readonly<Record<string, string>>,
  { absentValue = defaultValue }: AbsentValue = {},
): OptionSpec {
  return {
    key,
    token,
    defaultValue,
    absentValue,
    // Matches exactly, without trimming or changing case: "On" is refused where "on" is permitted.
    normalize: (value) => (typeof value === 'string' && Object.hasOwn(codes, value) ? value : null),
    // A null value, the default of roadMode, has no code; the fallback keeps undefined out of the
    // result.
    encode: (value) => codes[String(value)] ?? '',
    decode: (text) => Object.keys(codes).find((value) => codes[value] === text) ?? null,
  };
}

function booleanOption(
  key: string,
  token: string,
  defaultValue: boolean,
  { absentValue = defaultValue }: AbsentValue = {},
): OptionSpec {
  return {
    key,
    token,
    defaultValue,
    absentValue,
    // No coercion: 1 and "true" are refused and end up as the default, not as true.
    normalize: (value) => (typeof value === 'boolean' ? value : null),
    encode: (value) => (value ? '1' : '0'),
    decode: (text) => (text === '1' ? true : text === '0' ? false : null),
  };
}

/** The followed object: an aircraft's ICAO address, for one. */
function trackingIdOption(key: string, token: string): OptionSpec {
  // Numbers are accepted as well as text, so 44 and "44" name the same object. Trimming and lower
  // case make " ABC123 " and "abc123" equal, which lets ids be compared as plain strings.
  function normalize(value: unknown): string | null {
    const text = typeof value === 'number' && Number.isFinite(value) ? String(value) : value;
    if (typeof text !== 'string') return null;
    const id = text.trim().toLowerCase();
    return /^[0-9a-z~_-]{1,16}$/.test(id) ? id : null;
  }
  // encode expects a chosen id: String(null) is "null", which decode would read as an id.
  return { key, token, defaultValue: null, normalize, encode: String, decode: normalize };
}

function positiveIntegerOption(key: string, token: string, defaultValue: number | null): OptionSpec {
  function normalize(value: unknown): number | null {
    // The pattern admits digits only, because Number alone would also read "1e3" as 1000 and
    // "0x10" as 16.
    const number = typeof value === 'string' && /^\s*\d+\s*$/.test(value) ? Number(value) : value;
    // Above the safe range neighbouring integers collapse into one number, so 1e300 is refused
    // although it is whole. Zero is refused too.
    return typeof number === 'number' && Number.isSafeInteger(number) && number > 0 ? number : null;
  }
  return { key, token, defaultValue, normalize, encode: String, decode: normalize };
}

/**
 * Both bounds are permitted values. Input outside them is refused, not clamped: with a maximum of
 * 18,000,000, the value 18,000,001 gives null.
 */
function boundedIntegerOption(
  key: string,
  token: string,
  defaultValue: number | null,
  { min, max }: { min: number; max: number },
): OptionSpec {
  function normalize(value: unknown): number | null {
    // Text that doesn't fit the pattern stays a string and is refused by the next line, as
    // "1234567890" is for its ten digits. " -17 " becomes -17.
    const number = typeof value === 'string' && /^-?\d{1,9}$/.test(value.trim()) ? Number(value) : value;
    if (typeof number !== 'number' || !Number.isInteger(number) || number < min || number > max) return null;
    return number + 0; // no negative zero
  }
  return { key, token, defaultValue, normalize, encode: String, decode: normalize };
}

/**
 * The patterns in imageryDateOption repeat these names and letters, so a new product has to be
 * added there too. Codes must be distinct for decode to find the product.
 */
const IMAGERY_PRODUCT_CODES: Readonly<Record<string, string>> = { S30: 'S', L30: 'L', VIIRS: 'V' };

/** One day's image: "<product>:<YYYY-MM-DD>". */
function imageryDateOption(key: string, token: string): OptionSpec {
  // A link drops the punctuation: "S30:2024-02-29" is written "S20240229" and read back to the
  // same value.
  return {
    key,
    token,
    defaultValue: null,
    normalize(value) {
      // Without a match the parts stay undefined, and canonicalImageryDate answers null for a
      // missing product.
      const [, product, year, month, day] =
        /^(S30|L30|VIIRS):(\d{4})-(\d{2})-(\d{2})$/.exec(typeof value === 'string' ? value.trim() : '') ?? [];
      return canonicalImageryDate(product, year, month, day);
    },
    encode(value) {
      // Counts on a canonical value, with a known product before the colon.
      const [product = '', date = ''] = String(value).split(':');
      return `${IMAGERY_PRODUCT_CODES[product]}${date.replaceAll('-', '')}`;
    },
    decode(text) {
      const [, code, year, month, day] = /^([SLV])(\d{4})(\d{2})(\d{2})$/.exec(text) ?? [];
      const product = Object.keys(IMAGERY_PRODUCT_CODES).find((name) => IMAGERY_PRODUCT_CODES[name] === code);
      return canonicalImageryDate(product, year, month, day);
    },
  };
}

/**
 * The common gate of normalize and decode, so stored values and links obey the same calendar
 * rules.
 */
function canonicalImageryDate(product?: string, year?: string, month?: string, day?: string): string | null {
  if (!product || Number(year) < 100) return null;
  const date = `${year}-${month}-${day}`;
  // An impossible day either doesn't parse or becomes another one.
  const parsed = new Date(`${date}T00:00:00Z`);
  // The getTime test has to come first, since toISOString throws on an invalid date. If 30
  // February rolls over to 1 March, the text no longer starts with the given date and is refused.
  return parsed.getTime() && parsed.toISOString().startsWith(date) ? `${product}:${date}` : null;
}
