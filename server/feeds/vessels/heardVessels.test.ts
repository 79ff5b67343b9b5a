import { expect, test } from 'vitest';
import { readAisMessage } from './aisMessages.ts';
import { HeardVessels } from './heardVessels.ts';

const MMSI = 211_000_001;

function setUp() {
  const clock = { nowMs: Date.UTC(2026, 6, 12, 12) };
  const store = new HeardVessels(() => clock.nowMs);
  function hear(type: string, body: object, ageMs = 0): void {
    const time_utc = new Date(clock.nowMs - ageMs).toISOString().replace('T', ' ').replace('Z', '34384 +0000 UTC');
    const MetaData = { ShipName: 'ZELM TRADER         ', latitude: 1, longitude: 1, time_utc };
    const Message = { [type]: { UserID: MMSI, Valid: true, ...body } };
    const message = readAisMessage(JSON.stringify({ MessageType: type, MetaData, Message }));
    if (message.kind === 'report') store.add(message);
  }
  return { clock, store, hear, rows: () => store.select({ maxRows: 100 }) };
}

test('merges static and position messages, also across a restart; a late position changes nothing', () => {
  const first = setUp();
  first.hear('ShipStaticData', { Type: 70, ImoNumber: 0, Destination: 'HAMBURG@@@ ' });
  const { store, hear, rows, clock } = setUp();
  store.restoreDetails(JSON.parse(JSON.stringify(first.store.saveDetails())));
  hear('StaticDataReport', { ReportA: { Valid: false, Name: 'X' }, ReportB: { Valid: false, ShipType: 30 } });
  expect(rows()).toEqual([]);

  hear('PositionReport', { Latitude: 53.54, Longitude: 9.91, Sog: 102.3, Cog: 360, TrueHeading: 511 }, 2000);
  hear('PositionReport', { Latitude: 50, Longitude: 9 }, 9000);
  const [speed, course, heading, last_position_epoch] = [null, null, null, clock.nowMs / 1000 - 2];
  const details = { name: 'ZELM TRADER', type: '70', destination: 'HAMBURG' };
  expect(rows()).toEqual([
    { mmsi: `${MMSI}`, lat: 53.54, lon: 9.91, ...details, speed, course, heading, last_position_epoch },
  ]);
});

test.each([
  ['a buoy', 'AidsToNavigationReport', {}],
  ['a net beacon', 'ExtendedClassBPositionReport', { UserID: 994_160_209 }],
  ['a short MMSI', 'PositionReport', { UserID: 12_388 }],
  ['no position', 'PositionReport', { Latitude: 91, Longitude: 181 }],
  ['position 0, 0', 'PositionReport', { Latitude: 0, Longitude: 0 }],
])('%s is no ship', (_, type, body) => {
  const { hear, rows } = setUp();
  hear(type, { Latitude: 10, Longitude: 10, ...body });
  expect(rows()).toEqual([]);
});

test('only a complaint about the key refuses the key', () => {
  expect(readAisMessage('{"error": "Api Key Is Not Valid"}')).toMatchObject({ isAboutKey: true });
  expect(readAisMessage('{"error": "concurrent connections per user exceeded"}')).toMatchObject({ isAboutKey: false });
});

test('selects the nearest first, across the antimeridian', () => {
  const { store, hear } = setUp();
  for (const [index, Longitude] of [179, -179.9, 170, 179.5].entries()) {
    hear('PositionReport', { UserID: MMSI + index, Latitude: 0, Longitude });
  }
  const rows = store.select({ maxRows: 10, area: { lat: 0, lon: 179.9, radiusKm: 200 } });
  expect(rows.map(({ lon }) => lon)).toEqual([-179.9, 179.5, 179]);
});

test('keeps a fix a minute for two hours, and drops a ship after half an hour of silence', () => {
  const { clock, store, hear } = setUp();
  for (let step = 0; step <= 900; step++) {
    clock.nowMs += 10_000;
    hear('PositionReport', { Latitude: -step / 1000, Longitude: -70.5 });
  }
  const track = store.trackOf(MMSI);
  expect([track.length, track.at(-1)]).toEqual([120, { lat: -0.9, lon: -70.5, t: clock.nowMs / 1000 }]);
  clock.nowMs += 31 * 60_000;
  store.sweep();
  expect([store.size, store.trackOf(MMSI)]).toEqual([0, []]);
});
