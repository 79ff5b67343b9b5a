/*
 * Settles the canonical form of the radio filter and volume, and the filter's form in links. A
 * listed filter travels as one letter, a genre as its name behind "g-", so the two can't be
 * confused when decoding.
 */
import { clamp } from '../../lib/clamp.ts';

/** Named filters and how links write them. */
const RADIO_FILTER_CODES: Readonly<Record<string, string>> = Object.freeze({
  all: 'a',
  news: 'n',
  talk: 't',
  weather: 'w',
  'public-safety': 'p',
  'aviation-marine': 'v',
  'traffic-transit': 'x',
  music: 'm',
  other: 'o',
});

/**
 * One to 32 characters, beginning with a letter or digit. Filter and link code share it, so they
 * accept the same names.
 */
const GENRE_NAME = '[a-z0-9][a-z0-9 &-]{0,31}';
const GENRE_FILTER = new RegExp(`^genre:${GENRE_NAME}$`);
const GENRE_CODE = new RegExp(`^g-${GENRE_NAME}$`);

/** A named filter or "genre:<name>"; null for anything else. */
export function normalizeRadioFilter(value: unknown): string | null {
  const filter = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return Object.hasOwn(RADIO_FILTER_CODES, filter) || GENRE_FILTER.test(filter) ? filter : null;
}

/**
 * Expects a canonical filter: "genre:jazz" becomes "g-jazz".
 */
export function encodeRadioFilter(filter: string): string {
  return RADIO_FILTER_CODES[filter] ?? `g-${filter.slice('genre:'.length)}`;
}

export function decodeRadioFilter(code: string): string | null {
  const named = Object.keys(RADIO_FILTER_CODES).find((filter) => RADIO_FILTER_CODES[filter] === code);
  return named ?? (GENRE_CODE.test(code) ? `genre:${code.slice('g-'.length)}` : null);
}

/** 0 to 1 in hundredths. */
export function normalizeRadioVolume(value: unknown): number | null {
  // Number() would also convert arrays and dates, so other types are ruled out first. Null passes
  // and counts as 0.
  const isNumeric = value === null || ['number', 'string', 'boolean'].includes(typeof value);
  const volume = isNumeric ? Number(value) : Number.NaN;
  return Number.isFinite(volume) ? Math.round(clamp(volume, 0, 1) * 100) / 100 : null;
}
