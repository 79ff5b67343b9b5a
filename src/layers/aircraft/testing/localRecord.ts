import type { SdrAircraftRecord } from '../../../../contract/localReceivers.ts';

/** An airliner over the equator that flies east, heard at the given time. */
export function localRecord(at: number, values: Partial<SdrAircraftRecord> = {}): SdrAircraftRecord {
  return {
    icao: 'a1b2c3',
    callsign: null,
    category: null,
    onGround: false,
    lat: 0,
    lon: 0,
    altitudeFt: 35_000,
    groundSpeedKt: 400,
    trackDeg: 90,
    verticalRateFpm: null,
    lastPositionAt: at,
    lastMessageAt: at,
    messageCount: 1,
    rssiDbfs: null,
    band: '1090',
    source: 'webusb',
    ...values,
  };
}
