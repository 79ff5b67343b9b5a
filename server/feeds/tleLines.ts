import { formatNoradId } from '../../contract/tle.ts';
import { DAY_MS } from '../upstream/upstream.ts';

/** One row of CelesTrak's CSV, by column name. */
export type ElementRow = Readonly<Record<string, string | undefined>>;

const NAME_WIDTH = 24;
/** Without the checksum. */
const LINE_WIDTH = 68;

/** The name line and both element lines, as CelesTrak writes them. Null for a row that doesn't fit the form. */
export function writeTleLines(row: ElementRow): [name: string, line1: string, line2: string] | null {
  const number = (column: string) => (row[column]?.trim() ? Number(row[column]) : Number.NaN);
  const fixed = (column: string, width: number, decimals = 0) => number(column).toFixed(decimals).padStart(width);
  const id = formatNoradId(number('NORAD_CAT_ID'));
  const designator = /^\d\d(\d\d)-(\w{3,6})$/.exec(row.OBJECT_ID ?? '')?.slice(1) ?? [];
  const eccentricity = number('ECCENTRICITY');
  if (!id || !(eccentricity >= 0 && eccentricity < 1) || !(number('MEAN_MOTION') > 0)) return null;

  const line1 = [
    '1',
    id + (row.CLASSIFICATION_TYPE || 'U'),
    designator.join('').padEnd(8),
    epochField(row.EPOCH ?? ''),
    fixed('MEAN_MOTION_DOT', 0, 8).replace('0.', '.').padStart(10),
    exponentField(number('MEAN_MOTION_DDOT')),
    exponentField(number('BSTAR')),
    fixed('EPHEMERIS_TYPE', 1),
    fixed('ELEMENT_SET_NO', 4),
  ].join(' ');
  const line2 = [
    '2',
    id,
    fixed('INCLINATION', 8, 4),
    fixed('RA_OF_ASC_NODE', 8, 4),
    // CelesTrak cuts it off and doesn't round.
    eccentricity.toFixed(12).slice(2, 9),
    fixed('ARG_OF_PERICENTER', 8, 4),
    fixed('MEAN_ANOMALY', 8, 4),
    fixed('MEAN_MOTION', 11, 8) + String(number('REV_AT_EPOCH') % 100_000).padStart(5),
  ].join(' ');
  if ([line1, line2].some((line) => line.length !== LINE_WIDTH || line.includes('NaN'))) return null;
  return [nameField(row.OBJECT_NAME?.trim() || `SAT-${id}`), withChecksum(line1), withChecksum(line2)];
}

function nameField(name: string): string {
  if (name.length <= NAME_WIDTH) return name.padEnd(NAME_WIDTH);
  const end = name.endsWith(')') ? '*)' : '*';
  return name.slice(0, NAME_WIDTH - end.length) + end;
}

/** The epoch is UTC without a zone, and its microseconds matter for the last digit. */
function epochField(epoch: string): string {
  const [seconds = '', fraction = '0'] = epoch.replace(/Z$/, '').split('.');
  const timeMs = Date.parse(`${seconds}Z`);
  const year = new Date(timeMs).getUTCFullYear();
  const day = 1 + (timeMs - Date.UTC(year, 0, 1) + 1000 * Number(`0.${fraction}`)) / DAY_MS;
  return String(year).slice(-2) + day.toFixed(8).padStart(12, '0');
}

/** 0.00021346 is " 21346-3". */
function exponentField(value: number): string {
  if (Number.isNaN(value)) return 'NaN';
  const [mantissa = '', power] = Math.abs(value).toExponential(4).split('e');
  const exponent = Number(power) + 1;
  if (value === 0 || exponent < -9) return ' 00000+0';
  return `${value < 0 ? '-' : ' '}${mantissa.replace('.', '')}${exponent < 0 ? '' : '+'}${exponent}`;
}

function withChecksum(line: string): string {
  let sum = 0;
  for (const character of line) sum += character === '-' ? 1 : Number(character) || 0;
  return line + (sum % 10);
}
