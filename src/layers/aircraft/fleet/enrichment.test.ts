import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AircraftType, FlightRoute } from '../../../../contract/flights.ts';
import type { EnrichmentQuery } from '../contacts.ts';
import { contact, createTestFleet, snapshot } from '../testing/testFleet.ts';
import { createEnrichment } from './enrichment.ts';

beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => void vi.useRealTimers());

function lookups(answer: (query: EnrichmentQuery) => Promise<AircraftType | FlightRoute | null>) {
  const getEnrichment = vi.fn(answer);
  const fleet = createTestFleet({ now: Date.now, source: { getSnapshot: vi.fn(), getEnrichment } });
  const enrichment = createEnrichment(fleet);
  const asked = () => getEnrichment.mock.calls.map(([{ id }]) => id);
  return { ...fleet, enrichment, asked };
}

const address = (index: number) => `00000${index.toString(16)}`;

test('asks five times a second at most, with four questions open, and for the followed aircraft first', async () => {
  const open: (() => void)[] = [];
  const { enrichment, asked } = lookups(() => new Promise((resolve) => open.push(() => resolve(null))));
  for (let index = 0; index < 12; index++) enrichment.requestTypeEnrichment(address(index));
  await vi.advanceTimersByTimeAsync(250);
  expect(asked()).toEqual([address(0), address(1)]);
  enrichment.requestTypeEnrichment(address(9), true);
  enrichment.requestTypeEnrichment('not an address', true);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(asked()).toEqual([0, 1, 9, 2].map(address));
  open[0]!();
  await vi.advanceTimersByTimeAsync(0);
  expect(asked()).toHaveLength(5);
});

test('a type changes the class, a route waits for a callsign of an airline; after the end nothing is written', async () => {
  const airport = (code: string) => ({ code, name: code, lat: 0, lon: 0 });
  const { enrichment, apply, state, rendering, asked } = lookups(async ({ kind }) =>
    kind === 'type'
      ? { found: true, typeCode: 'R44', typeName: 'Robinson', registration: 'N1' }
      : { found: true, airline: 'Alaska', origin: airport('SEA'), destination: airport('JFK') },
  );
  apply(
    snapshot(Date.now(), [contact({ id: 'abc123', callsign: 'asa7' }), contact({ id: 'abc124', callsign: 'N7AB' })]),
  );
  const [airliner, owner] = [...state.fleet.values()];
  rendering.applyFleetBillboardPresentation.mockClear();
  enrichment.requestTypeEnrichment('abc123', true);
  enrichment.requestRouteEnrichment(airliner!);
  enrichment.requestRouteEnrichment(owner!);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(asked()).toEqual(['abc123', 'ASA7']);
  expect(airliner!.record).toMatchObject({ klass: 'helicopter', registration: 'N1', operator: 'Alaska' });
  expect(airliner!.record.route?.origin.code).toBe('SEA');
  expect(rendering.applyFleetBillboardPresentation).toHaveBeenCalledOnce();

  enrichment.requestTypeEnrichment('abc124');
  state.lifetime.abort();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(owner!.record.typeCode).toBeNull();
  enrichment.reset();
  state.lifetime = new AbortController();
  enrichment.requestTypeEnrichment('abc123');
  await vi.advanceTimersByTimeAsync(1_000);
  expect(asked().at(-1)).toBe('abc123');
});

test('an aircraft that left the feed and returns keeps its type and route', async () => {
  const { enrichment, apply, state } = lookups(async ({ kind }) =>
    kind === 'type'
      ? { found: true, typeCode: 'R44', typeName: 'Robinson', registration: 'N1' }
      : { found: true, airline: 'Alaska', origin: null, destination: null },
  );
  const come = () => {
    apply(snapshot(Date.now(), [contact({ id: 'abc123', callsign: 'ASA7' })]));
    enrichment.sweepAmbientEnrichment();
    const aircraft = state.fleet.get('abc123')!;
    enrichment.requestRouteEnrichment(aircraft);
    return aircraft;
  };
  come();
  enrichment.requestTypeEnrichment('abc123');
  await vi.advanceTimersByTimeAsync(1_000);
  state.fleet.clear();
  expect(come().record).toMatchObject({ klass: 'helicopter', registration: 'N1', operator: 'Alaska' });
});

test('a followed aircraft that flies back under a new callsign gets the route of that flight', async () => {
  const airport = (code: string) => ({ code, name: code, lat: 0, lon: 0 });
  const { enrichment, apply, state } = lookups(async ({ id }) => {
    const [origin, destination] = (id === 'RYR281' ? ['DUB', 'STN'] : ['STN', 'DUB']).map(airport);
    return { found: true, airline: 'Ryanair', origin: origin!, destination: destination! };
  });
  state.trackedId = '4ca123';
  const origins = [];
  for (const callsign of ['RYR281', '', 'RYR282']) {
    apply(snapshot(Date.now(), [contact({ id: '4ca123', callsign })]));
    origins.push(state.fleet.get('4ca123')!.record.route?.origin.code);
    enrichment.sweepAmbientEnrichment();
    await vi.advanceTimersByTimeAsync(1_000);
  }
  expect([...origins, state.fleet.get('4ca123')!.record.route?.origin.code]).toEqual([
    undefined,
    'DUB',
    undefined,
    'STN',
  ]);
});
