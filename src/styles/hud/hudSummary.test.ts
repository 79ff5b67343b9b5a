import { afterEach, expect, test, vi } from 'vitest';
import { HUD_SUMMARY_NOT_CONFIGURED } from '../../../contract/core.ts';
import { type FeedStateSnapshot, summarizeFeedStates } from '../../data/feedProvenance.ts';
import { estimateSunElevationDeg, hudReadouts } from './hudReadouts.ts';
import { HudSummary } from './hudSummary.ts';
import { composeLocalSummary } from './localSummary.ts';

const austin = { latDeg: 30.2672, lonDeg: -97.7431, altM: 600, altMslM: 627, sunEl: 80.3, ona: 60 };
const feedsOf = (...states: string[]) =>
  summarizeFeedStates(states.map((feedState, at) => ({ name: `Layer ${at}`, feedState }) as FeedStateSnapshot));

afterEach(() => vi.restoreAllMocks());

test('reads the camera out', () => {
  const now = new Date('2026-06-21T18:00:00Z');
  expect(hudReadouts(austin, now)).toMatchObject({
    'hud-mgrs': expect.stringMatching(/^MGRS: 14R PU \d{4} \d{4}$/),
    'hud-latlon': `30°16'01.92"N 097°44'35.16"W`,
    'hud-gsd': expect.stringMatching(/NIIRS: 7\.1$/),
    'hud-coll': 'COLL: 18:00:00Z',
  });
  expect(estimateSunElevationDeg(austin.latDeg, austin.lonDeg, now)).toBeCloseTo(80.3, 1);
  expect(hudReadouts({ ...austin, latDeg: 85, lonDeg: 9.9999999 }, now)).toMatchObject({
    'hud-mgrs': 'MGRS: ---',
    'hud-latlon': `85°00'00.00"N 010°00'00.00"E`,
  });
});

test('the local line names the place, the window and troubled feeds', () => {
  const knownPoints = [{ city: 'Austin', name: 'Capitol', lat: 30.2747, lon: -97.7404 }];
  const input = { mode: 'NVG', metrics: austin, rectangle: undefined, knownPoints, feeds: feedsOf('nominal', 'stale') };
  expect(composeLocalSummary(input)).toBe(
    'NVG STREET NEAR CAPITOL (AUSTIN) 1KM | NORTH AMERICA | ALT 627M | WINDOW N/A | SUN 80° | ONA 60° | UTC-7 | STALE LAYER 1',
  );
  const fromAfar = { ...input, metrics: { ...austin, altM: 18_000_000 } };
  expect(composeLocalSummary(fromAfar)).toMatch(/^NVG GLOBAL SECTOR 30.27N 97.74W \|/);
  const windowOf = (west: number, east: number) => {
    const rectangle = { west, east, south: -Math.PI / 2, north: Math.PI / 2 };
    return /WINDOW (\S+)/.exec(composeLocalSummary({ ...input, metrics: { ...austin, latDeg: 0 }, rectangle }))![1];
  };
  expect([windowOf(-Math.PI, Math.PI), windowOf(3, -3)]).toEqual(['39960x19980KM', '1801x19980KM']);
});

function createSummary(data: unknown, { status = 200, feeds = feedsOf('nominal') } = {}) {
  const summarize = vi.fn(async () => ({ ok: status === 200, status, headers: new Headers(), data }));
  const write = vi.fn();
  const summary = new HudSummary({
    summaryService: { summarize },
    composeLocal: () => 'local',
    readViewLabels: async () => ({ placeLabels: ['Austin'], streetLabels: [], nearbyPlaceLabels: [] }),
    readFeeds: () => feeds,
    write,
  });
  return { summary, summarize, write };
}

test.each([
  ['a sentence', { summary: 'Austin' }, {}, 'Austin', 1],
  ['no key', HUD_SUMMARY_NOT_CONFIGURED, {}, 'local', 1],
  ['a sentence that hides a fault', { summary: 'Austin' }, { feeds: feedsOf('degraded') }, 'local', 1],
  ['one that names it', { summary: 'Feeds degraded.' }, { feeds: feedsOf('degraded') }, 'Feeds degraded.', 1],
  ['a failure', { error: 'Busy' }, { status: 503 }, 'local', 2],
])('after %s, asks about the same view again only if it failed', async (_, data, options, shown, requests) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { summary, summarize, write } = createSummary(data, options);
  await summary.update();
  summary.markDirty();
  await summary.update();
  expect(write).toHaveBeenLastCalledWith(shown);
  expect(summarize).toHaveBeenCalledTimes(requests);
});

test('an answer about an older view changes nothing', async () => {
  const { summary, summarize, write } = createSummary(null);
  summarize.mockImplementation(async () => {
    summary.markDirty();
    return { ok: true, status: 200, headers: new Headers(), data: { summary: 'Old' } };
  });
  await summary.update();
  expect(write).not.toHaveBeenCalled();
});
