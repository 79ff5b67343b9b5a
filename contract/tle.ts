/** Two-line element sets (TLE): the text form in which the server hands orbits to the page. */

export interface TleEntry {
  readonly name: string;
  readonly line1: string;
  readonly line2: string;
}

/** Request paths of the CelesTrak groups that the satellites layer reads. */
export const KNOWN_SATELLITE_GROUP_PATHS = [
  'stations',
  'visual',
  'gps-ops',
  'glo-ops',
  'galileo',
  'geo',
  'starlink',
] as const;

/** A line has five columns for the number. From 100,000 on, a letter stands for the first two digits ("Alpha-5"). */
const ALPHA5_LETTERS = 'ABCDEFGHJKLMNPQRSTUVWXYZ';

/** Null from 340,000 on, where the letters end. */
export function formatNoradId(noradId: number): string | null {
  if (!Number.isInteger(noradId) || noradId < 1) return null;
  if (noradId < 100_000) return String(noradId).padStart(5, '0');
  const letter = ALPHA5_LETTERS[Math.floor(noradId / 10_000) - 10];
  return letter ? letter + String(noradId).slice(2) : null;
}

export function tleNoradId(line1: string): number | null {
  const field = line1.slice(2, 7).trim();
  if (/^\d+$/.test(field)) return Number(field);
  const letter = /^[A-Z]\d{4}$/.test(field) ? ALPHA5_LETTERS.indexOf(field[0]!) : -1;
  return letter < 0 ? null : (letter + 10) * 10_000 + Number(field.slice(1));
}

/** The year of the international designator; null where its columns are blank. */
export function tleLineLaunchYear(line1: string): number | null {
  const digits = line1.slice(9, 11);
  if (!/^\d\d$/.test(digits)) return null;
  return Number(digits) + (Number(digits) >= 57 ? 1900 : 2000);
}

/** Finds every name line that is followed by two element lines, and skips all other text. */
export function parseTleText(text: string): TleEntry[] {
  const lines = text.split('\n').flatMap((line) => line.trim() || []);
  const entries: TleEntry[] = [];
  for (let i = 0; i + 2 < lines.length; i++) {
    if (!lines[i + 1]!.startsWith('1 ') || !lines[i + 2]!.startsWith('2 ')) continue;
    entries.push({ name: lines[i]!, line1: lines[i + 1]!, line2: lines[i + 2]! });
    i += 2;
  }
  return entries;
}

/** A satellite's catalog number, also as text; null for anything else. */
export function noradIdOf(value: unknown): number | null {
  const noradId = Math.trunc(Number(value));
  return Number.isFinite(noradId) && noradId > 0 ? noradId : null;
}
