import { expect, onTestFinished, test } from 'vitest';
import { createTestServices } from '../../../catalog/testing/testServices.ts';
import { normalizeFeedState } from '../../../data/feedState.ts';
import { findPickOwner } from '../../../overlay/picking/pickOwners.ts';
import type { AircraftLayer } from '../aircraftLayer.ts';
import { contact, snapshot } from '../testing/testFleet.ts';
import { createTestLayer } from '../testing/testLayer.ts';
import { createMilitaryFlightsLayer } from './militaryLayer.ts';

const AIRLINER = contact({ id: '3c0001' });
const JET = contact({ id: 'ae0001', callsign: 'VIPER1', typeCode: 'F16', baroAltitudeM: 6096, operator: 'USAF' });
const UNKNOWN = contact({ id: 'ae0002', baroAltitudeM: null, speedMps: null });

async function setUp() {
  const { viewer, layer: flights, militaryRegistry, tell, end } = createTestLayer();
  const services = createTestServices();
  const source = { getSnapshot: async () => ({ ...snapshot(Date.now(), [JET, UNKNOWN]), source: 'adsb.lol' }) };
  const military = createMilitaryFlightsLayer({ ...services, militaryRegistry, source });
  onTestFinished(() => {
    military.destroy(viewer);
    end();
  });
  for (const layer of [flights, military]) layer.init(viewer);
  flights.enable(viewer);
  await tell([AIRLINER, JET]);
  military.enable(viewer);
  await military.update(viewer);
  return { viewer, flights, military };
}

const held = (layer: AircraftLayer) =>
  layer
    .getAllPositions()
    .map(({ id }) => id)
    .sort();

test('each aircraft belongs to one layer, which also gets its clicks', async () => {
  const { viewer, flights, military } = await setUp();
  const owner = () => findPickOwner(JET.id);
  expect([held(flights), held(military), owner()]).toEqual([[AIRLINER.id], [JET.id, UNKNOWN.id], 'military']);
  expect(normalizeFeedState(military.getStats())).toBe('nominal');

  military.disable();
  await expect.poll(() => held(flights)).toContain(JET.id);

  // The aircraft that live flights follow stays with them until it is let go.
  flights.trackById(JET.id);
  military.enable(viewer);
  await military.update(viewer);
  expect([held(military), owner()]).toEqual([[UNKNOWN.id], 'flights']);
  flights.stopTracking();
  await expect
    .poll(() => [held(flights), held(military), owner()])
    .toEqual([[AIRLINER.id], [JET.id, UNKNOWN.id], 'military']);
});

test('tells what the feed knows, and never an assumed altitude', async () => {
  const { viewer, military } = await setUp();
  const cardOf = (id: string) => {
    military.trackById(id);
    const { title, details } = (viewer.trackedEntity as { zlmLabelModel?: { title: string; details: string[] } })
      .zlmLabelModel!;
    return [title, ...details];
  };
  expect(cardOf(JET.id)).toEqual(['VIPER1', 'F16 · Reg unknown', 'USAF · 20000 ft · 486 kt']);
  expect(cardOf(UNKNOWN.id)).toEqual([UNKNOWN.id, 'Type unknown · Reg unknown', 'Operator unknown · Alt unknown']);
  expect(military.getAnalystRecords()).toMatchObject([
    { altitudeM: 6096, aircraftClass: 'fastjet' },
    { altitudeM: null },
  ]);
  expect(military.getDetectableObjects().at(-1)).toMatchObject({ tier: 'military', klass: 'MIL', metric: '' });
});
