import { setImmediate as nextTask } from 'node:timers/promises';
import { KNOWN_SATELLITE_GROUP_PATHS } from '../../contract/tle.ts';
import { HttpError } from '../http/httpError.ts';
import { HOUR_MS, MINUTE_MS, SECOND_MS, STALE_MS } from '../upstream/upstream.ts';
import { UpstreamError } from '../upstream/upstreamError.ts';
import { isBrokenOff } from './brokenTable.ts';
import type { Feed } from './feed.ts';
import { writeTleLines } from './tleLines.ts';

const GROUPS: readonly string[] = [...KNOWN_SATELLITE_GROUP_PATHS, 'active'];
const BULKY_GROUPS = ['starlink', 'active'];
/** CelesTrak renews its data this often. It blocks addresses that ask more often, or that go on after an error. */
const RENEWAL_MS = 2 * HOUR_MS;
const ROWS_PER_SLICE = 500;

/** The orbits of one CelesTrak group. Read as CSV, because CelesTrak's own TLE files lack six-digit numbers. */
export const celestrak: Feed = ({ settings, upstream, now }) => {
  /** Downloads that broke off, by group: better than none, where there was no whole one before. */
  const parts = new Map<string, string>();
  /** When CelesTrak last said that somebody at this address has a group's present list already. */
  const handedOutAt = new Map<string, number>();

  function getGroup(group: string) {
    return upstream.get({
      url: `${settings.addresses.celestrak}/NORAD/elements/gp.php?GROUP=${group}&FORMAT=csv`,
      freshMs: RENEWAL_MS,
      staleMs: STALE_MS.steady,
      failureMs: now() - (handedOutAt.get(group) ?? Number.NEGATIVE_INFINITY) < RENEWAL_MS ? RENEWAL_MS : 4 * MINUTE_MS,
      disk: true,
      // A download that was broken off counts too, so it goes on after its callers have given up.
      timeLimitMs: 55 * SECOND_MS,
      patienceMs: BULKY_GROUPS.includes(group) ? undefined : 9 * SECOND_MS,
      // Only its text tells whether a 403 is about this group or about us.
      accept: [403],
      pauseAfter: ({ status, retryAfterMs = 0 }) => (status === 403 ? 0 : Math.max(RENEWAL_MS, retryAfterMs)),
      async read(answer) {
        if (answer.status === 403) {
          const isHandedOut = /not updated since your last/i.test(answer.text());
          if (isHandedOut) handedOutAt.set(group, now());
          throw new UpstreamError(
            'refused',
            isHandedOut
              ? 'CelesTrak gives this list once in two hours, and somebody at this address had it.'
              : 'CelesTrak refuses to answer just now.',
            { status: 403, retryAfterMs: isHandedOut ? undefined : RENEWAL_MS },
          );
        }
        const text = await csvToTleText(answer.text());
        if (!isBrokenOff(answer.bytes)) return text;
        parts.set(group, text);
        throw new Error('The download broke off.');
      },
    });
  }

  return [
    {
      method: 'GET',
      path: '/api/celestrak/:group',
      timeLimitMs: MINUTE_MS,
      async handle(_, { segments: { group = '' } }) {
        if (!GROUPS.includes(group)) throw new HttpError(404, 'Unknown satellite group.');
        const { value, stale } = await getGroup(group).catch((error) => {
          if (!parts.has(group)) throw error;
          return { value: parts.get(group)!, stale: true };
        });
        const headers = { 'content-type': 'text/plain; charset=utf-8', ...(stale && { 'x-tle-cache': 'STALE-ERROR' }) };
        return new Response(value, { headers });
      },
    },
  ];
};

/** A bad row is left out. Errors come as plain text with status 200, and are known by the missing header. */
export async function csvToTleText(csv: string): Promise<string> {
  const [header = '', ...rows] = csv.trim().split(/\r?\n/);
  const columns = splitCsvRow(header);
  if (!columns.includes('NORAD_CAT_ID')) throw new Error('The CSV header is missing.');
  const lines: string[] = [];
  for (const [index, row] of rows.entries()) {
    if (index % ROWS_PER_SLICE === ROWS_PER_SLICE - 1) await nextTask();
    const cells = splitCsvRow(row);
    lines.push(...(writeTleLines(Object.fromEntries(columns.map((column, i) => [column, cells[i]]))) ?? []));
  }
  if (lines.length === 0) throw new Error('No row is usable.');
  return `${lines.join('\n')}\n`;
}

function splitCsvRow(row: string): string[] {
  if (!row.includes('"')) return row.split(',');
  const cells = [...`${row},`.matchAll(/(?:"((?:[^"]|"")*)"|([^,]*)),/g)];
  return cells.map(([, quoted, plain]) => quoted?.replaceAll('""', '"') ?? plain!);
}
