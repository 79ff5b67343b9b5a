import { expect, test } from 'vitest';
import { resolveTransitMode, transitFeedById } from '../../../../contract/transitFeeds.ts';
import { TransitFleet } from './transitFleet.ts';
import { createTransitSource } from './transitSource.ts';
import { transitStats } from './transitStats.ts';
import { transitCardText } from './transitTexts.ts';

function setUp(deviceLeadS = 0) {
  let now = 1_800_000_000_000;
  const clocks = { wall: () => now + deviceLeadS * 1000 - clocks.leadMs, mono: () => now, leadMs: 0 };
  let answer = () => Response.json({ fetchedAt: now, vehicles: [] });
  const ignore = () => {};
  const fleet = new TransitFleet(
    createTransitSource({ fetchImpl: async () => answer() }),
    { onFix: ignore, onRemove: ignore, onSnapshot: ignore, onStatus: ignore, isWatched: () => true },
    clocks,
  );
  /** A poll, so many seconds after the last; a number stands for a failure with that status. */
  async function poll(seconds: number, vehicles: object[] | number, ageS = 0) {
    now += seconds * 1000;
    const fetchedAt = now - ageS * 1000;
    const headers = { 'x-transit-contact': `${fetchedAt}`, 'x-feed-age-ms': `${ageS * 1000}` };
    const reports = (rows: object[]) =>
      rows.map((row) => ({ lat: 60.17, lon: 24.94, timestamp: fetchedAt / 1000, ...row }));
    answer = () =>
      typeof vehicles === 'number'
        ? Response.json({ retryInSec: 20 }, { status: vehicles })
        : Response.json({ fetchedAt, vehicles: reports(vehicles) }, { headers });
    fleet.setActiveFeeds([transitFeedById('hsl-helsinki')!]);
    await fleet.pollAll();
    return transitStats(fleet, true, clocks.wall());
  }
  return { fleet, poll };
}

test('keeps a vehicle through one missed snapshot, and skips bad and old reports', async () => {
  const { fleet, poll } = setUp();
  await poll(0, [{ id: '18/1' }, { id: '18/2' }, { id: 'old', timestamp: 1 }, { id: 'lost', lat: null }]);
  expect((await poll(15, [{ id: '18/1' }])).count).toBe(2);
  await poll(15, [{ id: '18/1' }]);
  expect([...fleet.vehicles.keys()]).toEqual(['hsl-helsinki:18/1']);
});

test.each([0, 600, -600])('vehicles outlast an outage of five minutes, and no longer (clock %i s ahead)', async (s) => {
  const { poll } = setUp(s);
  await poll(0, [{ id: '18/1' }]);
  expect(await poll(120, 502)).toMatchObject({ count: 1, error: null, degraded: true, coverage: 'HSL 1 (120s old)' });
  expect(await poll(181, 502)).toMatchObject({ count: 0, error: 'HSL feed unavailable', retryInSec: 20 });
  expect(await poll(15, [{ id: '18/1' }], 301)).toMatchObject({ count: 0, stale: true });
  expect(await poll(15, [{ id: '18/1' }])).toMatchObject({ count: 1, error: null, stale: false, degraded: false });
});

test('words a card', async () => {
  const { fleet, poll } = setUp();
  const stop = { status: 'INCOMING_AT', stopId: '7', occupancy: 'FEW_SEATS_AVAILABLE' };
  await poll(0, [{ id: '50/3', routeId: '31M1', speedMps: 10, bearing: 0, timestampSource: 'header', ...stop }], 95);
  expect(transitCardText([...fleet.vehicles.values()][0]!, false)).toEqual([
    '🚇 Route 31M1',
    'Subway · HSL · Helsinki, Finland',
    'No recent fix',
    'Reported 2 min ago (feed time) · shown 115 s behind',
    'reported 36 km/h · reported hdg 0°',
    'Last report: arriving at stop 7 · few seats available',
    'Shown at street level · depth not in the feed',
    'Vehicle 50/3',
    'Available trail: 0 min',
  ]);
});

test.each([
  ['mbta', { Red: 'subway', 'Blue-Line': 'subway', Redline: 'bus', Mattapan: 'tram', 'CR-Lowell': 'rail' }],
  ['hsl-helsinki', { 1019: 'ferry', 1010: 'tram', '3001Z': 'rail', 300: 'bus' }],
  ['entur-norway', { 'NSB:Line:1': 'rail', 'RUT:Line:1': 'bus' }],
])('tells the modes of %s by their routes', (id, modes) => {
  for (const [route, mode] of Object.entries(modes)) expect(resolveTransitMode(transitFeedById(id)!, route)).toBe(mode);
});

test.each([
  { vehicleId: 'y2' },
  {
    fixes: [
      [5, 0, 0, 1, 1],
      [5, 0, 0, 1, 1],
    ],
  },
  { fixes: [[5, 0, 0, 1, 2]] },
  { padding: 'x'.repeat(32_768) },
])('refuses a history with one fault (%#)', async (fault) => {
  const good = {
    version: 1,
    feedId: 'mbta',
    vehicleId: 'y1',
    epochs: [{ id: 1, trip: '', route: '', mode: 'bus' }],
    fixes: [],
  };
  const read = (body: object) =>
    createTransitSource({ fetchImpl: async () => Response.json(body) }).getHistory('mbta', 'y1');
  await expect(read(good)).resolves.toEqual(good);
  await expect(read({ ...good, ...fault })).rejects.toThrow();
});
