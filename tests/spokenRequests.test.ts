/** What people ask, how the globe stands, and the answer that is true there. */
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { VoiceToolResult } from '../src/tools/local/toolCall.ts';
import { type Journey, lookDownOn, startJourney, untilReady } from './journey.ts';

const PATIENCE = { timeout: 60_000, interval: 1_000 };
const LONDON = { lat: 51.5, lon: 0, heightM: 60_000 };
const MADRID = { lat: 40.42, lon: -3.7, heightM: 10_000 };
const HELSINKI = { lat: 60.17, lon: 24.94, heightM: 15_000 };
const CHICAGO = { lat: 41.88, lon: -87.63, heightM: 15_000 };
const NORTH_SEA = { lat: 51.9, lon: 2.2, heightM: 150_000 };
const HIGH = { heightM: 3_000_000 };

let journey: Journey;
let page: Page;

beforeAll(async () => {
  journey = await startJourney();
  ({ page } = await journey.open('/#v=2&lat=51.5&lon=0&alt=60000&pitch=-90', {
    viewport: { width: 760, height: 480 },
  }));
  await untilReady(page);
});
afterAll(() => journey?.end());

const ask = (args: object): Promise<VoiceToolResult> =>
  page.evaluate((query) => window.__zelmora!.voiceCommands.runner('analyst_query', query), args);

/** Not by voice: the agent would take a layer that it has just switched on for one that still loads. */
const show = (layerId: string, on: boolean) =>
  page.evaluate(([id, enabled]) => window.__zelmora!.dataManager.setEnabled(id, enabled, { origin: 'user' }), [
    layerId,
    on,
  ] as const);

const view = { scope: { kind: 'view' } };
const is = (field: string, value: string) => ({ filters: [{ field, op: 'eq', value }] });
const notKnown = (why: string) => ({ ok: false, complete: false, error: expect.stringContaining(why) });
const says = (line: RegExp) => ({ ok: true, say: expect.stringMatching(line) });

// biome-ignore format: a table
test.each([
  ['How many buses are there in Madrid?', MADRID, 'transit', view, notKnown('Buses and trains are known in')],
  ['How many buses are there in Helsinki?', HELSINKI, 'transit', view, says(/^[1-9]\d* transit vehicles in view\.$/)],
  ['How many trains are there in Helsinki?', HELSINKI, 'transit', { ...view, ...is('mode', 'train') }, { ok: false, allowed: expect.arrayContaining(['rail']) }],
  ['Are there bike stations?', { ...CHICAGO, ...HIGH }, 'bikeshare', view, notKnown('closer to the ground')],
  ['How many bike stations are there in Chicago?', CHICAGO, 'bikeshare', view, says(/^[1-9][\d,]* bike stations in view/)],
  ['Are there military bases?', { lat: -40, lon: -110, ...HIGH }, 'military-installations', view, notKnown('closer to the ground')],
  ['Are there military bases on this island?', { ...LONDON, heightM: 20_000 }, 'military-installations', view, says(/^\d+ military bases in view/)],
  ['How many ships are there in the Persian Gulf?', LONDON, 'ais-live-vessels', { scope: { kind: 'radius', center: { lat: 27, lon: 51 }, km: 200 } }, notKnown('may be some')],
  ['How many tankers are there?', NORTH_SEA, 'ais-live-vessels', { ...view, ...is('shipType', 'tanker') }, says(/^(At least )?[1-9]\d* ships in view/)],
  ['How many flights go to JFK?', LONDON, 'flights', { ...view, ...is('routeDestination', 'JFK') }, notKnown('route destination unknown for')],
  ['Which is the highest plane over France?', LONDON, 'flights', { scope: { kind: 'region', name: 'France' }, sortBy: 'altitudeM' }, says(/^[1-9]\d* aircraft over France\. First is \w+: [34]\d,\d00 feet\.$/)],
  ['Are there typhoons near Japan?', LONDON, 'weather-cyclones', { scope: { kind: 'radius', center: { lat: 30, lon: 140 }, km: 1_000 } }, notKnown('Atlantic')],
])('%s', async (_, place, layerId, query, answer) => {
  await lookDownOn(page, place);
  await show(layerId, true);
  await expect.poll(() => ask({ layers: [layerId], ...query }), PATIENCE).toMatchObject(answer);
  await show(layerId, false);
});
