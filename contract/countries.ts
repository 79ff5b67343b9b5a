/**
 * Turns a country as somebody typed it into its two-letter code and English display name. The text
 * is tidied and tried as a code first; otherwise its folded key is looked up in a map made of the
 * display names and the aliases. That map and the `Intl` object behind the names are built on
 * first use and kept for later calls.
 */
const COUNTRY_TEXT_MAX_LENGTH = 80;

/** The 249 that are officially assigned. */
const ISO_COUNTRY_CODE_SET: ReadonlySet<string> = new Set(
  `AD AE AF AG AI AL AM AO AQ AR AS AT AU AW AX AZ BA BB BD BE BF BG BH BI BJ BL BM BN BO BQ BR BS BT BV BW BY BZ CA CC CD
  CF CG CH CI CK CL CM CN CO CR CU CV CW CX CY CZ DE DJ DK DM DO DZ EC EE EG EH ER ES ET FI FJ FK FM FO FR GA GB GD GE GF
  GG GH GI GL GM GN GP GQ GR GS GT GU GW GY HK HM HN HR HT HU ID IE IL IM IN IO IQ IR IS IT JE JM JO JP KE KG KH KI KM KN
  KP KR KW KY KZ LA LB LC LI LK LR LS LT LU LV LY MA MC MD ME MF MG MH MK ML MM MN MO MP MQ MR MS MT MU MV MW MX MY MZ NA
  NC NE NF NG NI NL NO NP NR NU NZ OM PA PE PF PG PH PK PL PM PN PR PS PT PW PY QA RE RO RS RU RW SA SB SC SD SE SG SH SI
  SJ SK SL SM SN SO SR SS ST SV SX SY SZ TC TD TF TG TH TJ TK TL TM TN TO TR TT TV TW TZ UA UG UM US UY UZ VA VC VE VG VI
  VN VU WF WS YE YT ZA ZM ZW`.split(/\s+/),
);

// biome-ignore format: a table
const ALIASES = {
  US: ['america', 'united states of america', 'usa', 'u s', 'u s a'], GB: ['britain', 'great britain', 'uk', 'u k'],
  KR: ['south korea'], KP: ['north korea'], RU: ['russia'], VN: ['vietnam'], CZ: ['czech republic'], CI: ['ivory coast'],
  LA: ['laos'], BO: ['bolivia'], TZ: ['tanzania'], MD: ['moldova'], BN: ['brunei'], CV: ['cape verde', 'cabo verde'],
  NL: ['the netherlands', 'holland'], TR: ['turkey', 'turkiye'], MM: ['myanmar', 'burma'], AE: ['uae'], SZ: ['swaziland'],
  TL: ['east timor'], VA: ['vatican'],
};

export interface NormalizedCountry {
  readonly valid: boolean;
  /** Valid and empty: no country was asked for. */
  readonly empty: boolean;
  readonly code: string;
  readonly name: string;
}

let regionNames: Intl.DisplayNames | undefined;
let codeByName: Map<string, string> | undefined;

export function isCountryCode(code: string): boolean {
  return ISO_COUNTRY_CODE_SET.has(code.toUpperCase());
}

/** A code or an English name, as people say it. */
export function normalizeCountry(input: string | null | undefined): NormalizedCountry {
  if (!input) return { valid: true, empty: true, code: '', name: '' };
  const text = input.normalize('NFKC').trim().replace(/\s+/g, ' ');
  // The length is that of the raw input, before trimming. Text of blanks alone is cut to nothing
  // and fails the pattern, so it is invalid and not empty.
  const isName = input.length <= COUNTRY_TEXT_MAX_LENGTH && /^[\p{L}\p{M}.&'’() -]+$/u.test(text);
  // Aliases come last and win over an equal display name. They are not folded here, so they must
  // be written in folded form: lower case, no dots or hyphens.
  codeByName ??= new Map([
    ...[...ISO_COUNTRY_CODE_SET].map((code) => [normalizeCountryKey(countryDisplayName(code)), code] as const),
    ...Object.entries(ALIASES).flatMap(([code, names]) => names.map((name) => [name, code] as const)),
  ]);
  // "uk" is no assigned code, so it falls through to the aliases and gives GB.
  const code = isName && (isCountryCode(text) ? text.toUpperCase() : codeByName.get(normalizeCountryKey(text)));
  return { valid: Boolean(code), empty: false, code: code || '', name: code ? countryDisplayName(code) : '' };
}

function countryDisplayName(code: string): string {
  regionNames ??= new Intl.DisplayNames('en', { type: 'region' });
  return regionNames.of(code) ?? code;
}

/**
 * "Guinea-Bissau" becomes "guinea bissau", and "&" becomes "and". Accents stay.
 */
function normalizeCountryKey(text: string): string {
  const folded = text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[‐‑‒–—-]+/g, ' ')
    .replace(/[.'’]/g, '');
  return folded.replaceAll('&', ' and ').replace(/\s+/g, ' ').trim();
}
