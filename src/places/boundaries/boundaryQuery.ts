import { foldName } from '../names.ts';

/** A parsed name such as "Orange County, California". Its texts are in the form of `adminKey`. */
export interface BoundaryQuery {
  readonly kind: 'country' | 'county' | 'state' | 'any';
  readonly name: string;
  readonly qualifiers: readonly string[];
  /** The name with its word for the kind. */
  readonly full?: string;
  readonly countyWord?: string;
  /** "State of X" or "X State". */
  readonly form?: 'prefix' | 'suffix';
  /** The whole text was two letters. */
  readonly postal?: string | null;
  /** The whole text was two or three capitals. */
  readonly abbreviation?: boolean;
}

const PLAIN_LETTERS: Readonly<Record<string, string>> = {
  ß: 'ss',
  ø: 'o',
  æ: 'ae',
  ł: 'l',
  đ: 'd',
  ı: 'i',
  œ: 'oe',
  þ: 'th',
};
const COUNTRY = /^(?:country|nation) of (.+)$|^(.+) (?:country|nation)$/;
const COUNTY_PREFIX = /^county (?:of )?(.+)$/;
const COUNTY_WORD =
  /^(.+?) (city and borough|planning region|census area|municipality|municipio|borough|parish|county)(?: (.+))?$/;
const STATE_PREFIX =
  /^(?:free state|state|commonwealth|province|territory|prefecture|region|land|canton|department) of (.+)$/;
const STATE_SUFFIX = /^(.+) (?:state|province|prefecture|territory)$/;

export function adminKey(text: string): string {
  return foldName(text.toLowerCase().replace(/[ßøæłđıœþ]/g, (letter) => PLAIN_LETTERS[letter]!))
    .replace(/^the /, '')
    .replace(/\bsaint(e?)\b/g, 'st$1');
}

export function parseBoundaryQuery(text: string): BoundaryQuery | null {
  const [full, ...qualifiers] = text.split(',').map(adminKey).filter(Boolean);
  if (!full) return null;

  const country = COUNTRY.exec(full);
  if (country) return { kind: 'country', name: country[1] ?? country[2]!, qualifiers, full };
  const county = COUNTY_PREFIX.exec(full)?.[1];
  if (county) return { kind: 'county', name: county, countyWord: 'county', qualifiers, full };
  const [, name, countyWord, rest] = COUNTY_WORD.exec(full) ?? [];
  if (name) {
    return {
      kind: 'county',
      name,
      countyWord,
      qualifiers: rest ? [rest, ...qualifiers] : qualifiers,
      full: `${name} ${countyWord}`,
    };
  }
  const prefixed = STATE_PREFIX.exec(full)?.[1];
  const state = prefixed ?? STATE_SUFFIX.exec(full)?.[1];
  if (state) return { kind: 'state', name: state, qualifiers, full, form: prefixed ? 'prefix' : 'suffix' };

  const postal = /^[a-z]{2}$/i.test(text.trim()) ? text.trim().toLowerCase() : null;
  return { kind: 'any', name: full, qualifiers, postal, abbreviation: /^[A-Z]{2,3}$/.test(text.replace(/[.\s]/g, '')) };
}
