import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { bench, describe } from 'vitest';
import { readAisMessage, type VesselReport } from './aisMessages.ts';
import { HeardVessels } from './heardVessels.ts';

// 50,000 ships and 300 messages a second. Every second, one ship leaves for good and a new one comes.
const SHIPS = 50_000;
const PER_SECOND = 300;
const START_MS = Date.UTC(2026, 0, 31);
let nowMs = START_MS;
let heard = 0;

function nextReport(): VesselReport {
  const slot = heard++ % SHIPS;
  const generation = Math.floor(((nowMs - START_MS) / 1000 + slot) / SHIPS);
  const position = { lat: (slot % 140) - 69.5, lon: (slot % 359) - 179.5, speed: 11.4, course: 271.3, heading: 270 };
  const details = { name: `SHIP ${slot}`, type: '70', destination: `PORT ${slot}` };
  return { kind: 'report', mmsi: 211e6 + generation * SHIPS + slot, atMs: nowMs, position, details };
}

setFlagsFromString('--expose-gc');
const collectGarbage = runInNewContext('gc') as () => void;
function usedMb(): number {
  collectGarbage();
  const { heapUsed, arrayBuffers } = process.memoryUsage();
  return (heapUsed + arrayBuffers) / 1024 ** 2;
}

const emptyMb = usedMb();
const store = new HeardVessels(() => nowMs);
for (let second = 1; second <= 86_400; second++) {
  nowMs += 1000;
  for (let index = 0; index < PER_SECOND; index++) store.add(nextReport());
  if (second % 60 === 0) store.sweep();
  if (second % 21_600 === 0)
    process.stdout.write(`${second / 3600} h: ${store.size} ships, ${Math.round(usedMb() - emptyMb)} MB\n`);
}

const messages = Array.from({ length: PER_SECOND }, () => {
  const { mmsi, position } = nextReport();
  const body = { UserID: mmsi, Valid: true, Latitude: position!.lat, Longitude: position!.lon, Sog: 11.4, Cog: 271.3 };
  const MetaData = { MMSI: mmsi, ShipName: 'ZELM TRADER         ', time_utc: '2026-02-01 12:00:00.94034384 +0000 UTC' };
  return JSON.stringify({ MessageType: 'PositionReport', MetaData, Message: { PositionReport: body } });
});

describe('one second of messages: 10 ms are 1 % of a core', () => {
  bench('floor: parse them', () => {
    for (const text of messages) JSON.parse(text);
  });
  bench('read and store them', () => {
    for (const text of messages) store.add(readAisMessage(text) as VesselReport);
  });
});

describe('12,000 rows', () => {
  const rows = store.select({ maxRows: 12_000 });
  bench('floor: serialise them', () => void JSON.stringify(rows));
  bench('select and serialise them', () => void JSON.stringify(store.select({ maxRows: 12_000 })));
});
