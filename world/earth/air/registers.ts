/** A state's aircraft register: its share of the 24-bit addresses, and how its registrations begin. */
export interface Register {
  /** Two letters. */
  readonly country: string;
  /**
   * Also names the air force that operates a country's military aircraft, as in United States Air
   * Force.
   */
  readonly name: string;
  /**
   * The fleet adds a running number of at least 1 to it, so the address given here is not itself
   * handed out.
   */
  readonly firstAddress: number;
  /** Of its armed forces. */
  readonly firstMilitaryAddress: number;
  readonly prefix: string;
}

type Row = [country: string, name: string, firstAddress: number, firstMilitaryAddress: number, prefix: string];

const ROWS: readonly Row[] = [
  ['US', 'United States', 0xa00001, 0xadf7c8, 'N'],
  ['CA', 'Canada', 0xc00001, 0xc20000, 'C-'],
  ['GB', 'United Kingdom', 0x400000, 0x43c000, 'G-'],
  ['DE', 'Germany', 0x3c0000, 0x3f4000, 'D-'],
  ['FR', 'France', 0x380000, 0x3b7000, 'F-'],
  ['ES', 'Spain', 0x340000, 0x350000, 'EC-'],
  ['IT', 'Italy', 0x300000, 0x33ff00, 'I-'],
  ['NL', 'Kingdom of the Netherlands', 0x484000, 0x480000, 'PH-'],
  ['BE', 'Belgium', 0x448000, 0x44f000, 'OO-'],
  ['CH', 'Switzerland', 0x4b0000, 0x4b7000, 'HB-'],
  ['IE', 'Ireland', 0x4ca000, 0x4ca800, 'EI-'],
  ['SE', 'Sweden', 0x4a8000, 0x4af000, 'SE-'],
  ['NO', 'Norway', 0x478000, 0x478100, 'LN-'],
  ['PL', 'Poland', 0x488000, 0x48d800, 'SP-'],
  ['PT', 'Portugal', 0x490000, 0x497c00, 'CS-'],
  ['GR', 'Greece', 0x468000, 0x468800, 'SX-'],
  ['TR', 'Turkey', 0x4b8000, 0x4b8200, 'TC-'],
  ['AE', 'United Arab Emirates', 0x896000, 0x896c00, 'A6-'],
  ['QA', 'Qatar', 0x06a000, 0x06a200, 'A7-'],
  ['SA', 'Saudi Arabia', 0x710000, 0x710258, 'HZ-'],
  ['IN', 'India', 0x800000, 0x800200, 'VT-'],
  ['CN', 'China', 0x780000, 0x7a0000, 'B-'],
  ['JP', 'Japan', 0x840000, 0x870000, 'JA'],
  ['KR', 'Republic of Korea', 0x718000, 0x71f000, 'HL'],
  ['SG', 'Singapore', 0x768000, 0x76f000, '9V-'],
  ['TH', 'Thailand', 0x880000, 0x887000, 'HS-'],
  ['ID', 'Indonesia', 0x8a0000, 0x8a7000, 'PK-'],
  ['AU', 'Australia', 0x7c0000, 0x7cf800, 'VH-'],
  ['NZ', 'New Zealand', 0xc80000, 0xc87f00, 'ZK-'],
  ['ZA', 'South Africa', 0x008000, 0x00f000, 'ZS-'],
  ['ET', 'Ethiopia', 0x040000, 0x040f00, 'ET-'],
  ['MA', 'Morocco', 0x020000, 0x027000, 'CN-'],
  ['BR', 'Brazil', 0xe40000, 0xe40800, 'PR-'],
  ['MX', 'Mexico', 0x0d0000, 0x0d7000, 'XA-'],
  ['CL', 'Chile', 0xe80000, 0xe80600, 'CC-'],
  ['CO', 'Colombia', 0x0ac000, 0x0acf00, 'HK-'],
];

/**
 * Keyed by country, so a second row for the same one would replace the first.
 */
const REGISTERS = new Map(
  ROWS.map(([country, name, firstAddress, firstMilitaryAddress, prefix]): [string, Register] => [
    country,
    { country, name, firstAddress, firstMilitaryAddress, prefix },
  ]),
);

/**
 * Throws for a country without a row. Code that takes countries from the airport list asks
 * hasRegister first, and airports elsewhere get no small or military aircraft.
 */
export function registerOf(country: string): Register {
  const register = REGISTERS.get(country);
  if (!register) throw new Error(`The simulated Earth keeps no aircraft register for ${country}.`);
  return register;
}

export const hasRegister = (country: string) => REGISTERS.has(country);

/** Three letters, or for the United States a number with a letter. */
export function registration({ country, prefix }: Register, number: number): string {
  // Digits and letters come from the same number: 1000 gives 100 + 100 and the letters MM, so
  // N200MM. As 900 and 676 share the factor 4, a mark comes back only after 152,100 numbers.
  if (country === 'US') return `N${100 + (number % 900)}${letters(number, 2)}`;
  // Japan and Korea use four digits, so 5 becomes JA1005 and the marks repeat after 9000 numbers.
  // The others use three letters and repeat after 17,576.
  return country === 'JP' || country === 'KR' ? `${prefix}${1000 + (number % 9000)}` : `${prefix}${letters(number, 3)}`;
}

/**
 * Writes the number in base 26 with A as zero, filled up with A on the left: 29 in three letters
 * is ABD. What does not fit in count letters is dropped from the front.
 */
function letters(number: number, count: number): string {
  let rest = number;
  let text = '';
  for (let i = 0; i < count; i++) {
    // The lowest digit comes first out of the division, so each new letter goes before the text.
    text = String.fromCharCode(65 + (rest % 26)) + text;
    rest = Math.floor(rest / 26);
  }
  return text;
}
