import { expect, test, vi } from 'vitest';
import { parseTleText, tleNoradId } from '../../contract/tle.ts';
import { serveFeed } from '../testing/serveFeed.ts';
import { HOUR_MS, MINUTE_MS } from '../upstream/upstream.ts';
import { celestrak, csvToTleText } from './celestrak.ts';

const HEADER =
  'OBJECT_NAME,OBJECT_ID,EPOCH,MEAN_MOTION,ECCENTRICITY,INCLINATION,RA_OF_ASC_NODE,ARG_OF_PERICENTER,MEAN_ANOMALY,EPHEMERIS_TYPE,CLASSIFICATION_TYPE,NORAD_CAT_ID,ELEMENT_SET_NO,REV_AT_EPOCH,BSTAR,MEAN_MOTION_DOT,MEAN_MOTION_DDOT';
const ROW =
  'ZLM-1,2026-067A,2026-11-19T03:12:45.123456,15.10234567,.00012345,53.0541,120.5013,88.1207,271.9931,0,U,100123,999,5957,.21345678E-3,.2412E-4,0';
const csv = (...rows: string[]) => [HEADER, ...rows, ''].join('\r\n');

test('writes a six-digit number in the form that the page reads back', async () => {
  const [entry] = parseTleText(await csvToTleText(csv(ROW.replace('ZLM-1', '"ZLM-1, ""A"""'))));
  expect(entry).toEqual({
    name: 'ZLM-1, "A"',
    line1: '1 A0123U 26067A   26323.13385560  .00002412  00000+0  21346-3 0  9991',
    line2: '2 A0123  53.0541 120.5013 0001234  88.1207 271.9931 15.10234567 59576',
  });
  expect(tleNoradId(entry!.line1)).toBe(100_123);
});

test('leaves out rows that no line can hold, and keeps the others', async () => {
  const rows = [
    ...['340000', 'x', '339999', '180000'].map((id) => ROW.replace('100123', id)),
    ROW.replace('53.0541', ''),
    ROW.replace('2026-11-19', 'soon'),
    'rubbish',
  ];
  const entries = parseTleText(await csvToTleText(csv(...rows)));
  expect(entries.map(({ line1 }) => [line1.slice(2, 7), tleNoradId(line1)])).toEqual([
    ['Z9999', 339_999],
    ['J0000', 180_000],
  ]);
  await expect(csvToTleText('No GP data found')).rejects.toThrow();
});

test('asks once in two hours, and leaves CelesTrak alone for two hours after any error', async () => {
  let nowMs = Date.UTC(2026, 10, 19);
  const fetchImpl = vi.fn<typeof fetch>(async () => new Response(csv(ROW)));
  const call = serveFeed(celestrak, { fetchImpl, now: () => nowMs });
  expect((await call('/api/celestrak/other')).status).toBe(404);
  await call('/api/celestrak/geo');
  nowMs += 119 * MINUTE_MS;
  expect((await call('/api/celestrak/geo')).headers.get('x-tle-cache')).toBeNull();
  expect(fetchImpl).toHaveBeenCalledTimes(1);

  nowMs += 2 * MINUTE_MS;
  fetchImpl.mockResolvedValueOnce(new Response(null, { status: 500 }));
  const old = await call('/api/celestrak/geo');
  expect([old.headers.get('x-tle-cache'), await old.text()]).toEqual(['STALE-ERROR', expect.stringContaining('A0123')]);
  nowMs += HOUR_MS;
  expect((await call('/api/celestrak/visual')).ok).toBe(false);
  expect(fetchImpl).toHaveBeenCalledTimes(2);

  nowMs += HOUR_MS;
  expect((await call('/api/celestrak/visual')).ok).toBe(true);
});

test('a list that this address has had already rests alone; any other 403 closes CelesTrak for two hours', async () => {
  let nowMs = Date.UTC(2026, 10, 19);
  const fetchImpl = vi.fn<typeof fetch>(async () => new Response(csv(ROW)));
  const refuse = (text: string) => fetchImpl.mockResolvedValueOnce(new Response(text, { status: 403 }));
  const call = serveFeed(celestrak, { fetchImpl, now: () => nowMs });
  const ask = async (group: string) => (await call(`/api/celestrak/${group}`)).ok;
  refuse('GP data has not updated since your last successful\ndownload of GROUP=active at 2026-11-18 23:16:25 UTC.');
  expect([await ask('active'), await ask('geo')]).toEqual([false, true]);
  nowMs += 119 * MINUTE_MS;
  expect([await ask('active'), fetchImpl.mock.calls.length]).toEqual([false, 2]);
  nowMs += MINUTE_MS;
  expect(await ask('active')).toBe(true);
  refuse('Forbidden');
  expect([await ask('visual'), await ask('stations'), fetchImpl.mock.calls.length]).toEqual([false, false, 4]);
});

test('keeps the last whole list when a download breaks off, and shows a part when there is none', async () => {
  let nowMs = Date.UTC(2026, 10, 19);
  const whole = csv(ROW, ROW.replace('100123', '100124'), ROW);
  const broken = whole.slice(0, -90);
  const fetchImpl = vi.fn<typeof fetch>(async () => new Response(broken)).mockResolvedValueOnce(new Response(whole));
  const call = serveFeed(celestrak, { fetchImpl, now: () => nowMs });
  const count = async (group: string) => parseTleText(await (await call(`/api/celestrak/${group}`)).text()).length;
  expect(await count('geo')).toBe(3);
  nowMs += 2 * HOUR_MS;
  expect([await count('geo'), await count('visual')]).toEqual([3, 2]);
});
