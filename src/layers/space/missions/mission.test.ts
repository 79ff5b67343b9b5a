import { Cartesian3 } from '@cesium/engine';
import { expect, test } from 'vitest';
import { haversineKm } from '../../../../contract/geo.ts';
import { orbitTrackFromRecord } from '../orbits/orbitTracks.ts';
import { satelliteRecordOf } from '../orbits/propagation.ts';
import { ISS_2014 } from '../testing/testSatellites.ts';
import { heightOf, surfaceSafeSegment } from './geometry/paths.ts';
import {
  type LaunchRecord,
  normalizeRocketLaunches,
  orbitInsertionOffsetSeconds,
  parseMissionDurationSeconds,
} from './launchRecord.ts';
import {
  launchSiteLine,
  missionPathPresentation,
  missionProviderLine,
  missionRosterEntries,
  missionTitle,
} from './launchTexts.ts';
import { buildMission } from './mission.ts';
import { ReplayClock } from './replay/replayClock.ts';
import { missionAnchorHorizonVisible } from './scene/horizon.ts';

const nowMs = Date.UTC(2014, 0, 22);
const daysAgo = (days: number) => new Date(nowMs - days * 86_400_000).toISOString();
const BARE = { net: daysAgo(1), pad: { latitude: 28.5, longitude: -80.6 } };
const launchOf = (more: object = {}) => normalizeRocketLaunches([{ ...BARE, ...more }], nowMs)[0]!;
const inOrbit = (name: string) => ({ mission: { name: 'Demo', orbit: { name } } });
const events = (times: Record<string, string>) => ({
  timeline: Object.entries(times).map(([abbrev, time]) => ({ type: { abbrev }, relative_time: time })),
});

test('keeps each placed launch of the last 30 days once', () => {
  const results = [
    { ...BARE, id: 'a' },
    { ...BARE, id: 'a', name: 'again' },
    { ...BARE, id: 'edge', net: daysAgo(30) },
    { ...BARE, id: 'old', net: daysAgo(31) },
    { ...BARE, id: 'future', net: daysAgo(-0.1) },
    { ...BARE, id: 'nowhere', pad: { latitude: null, longitude: '' } },
    { ...BARE, id: 'site', pad: { latitude: null, location: { coordinates: '-120.5,34.7' } } },
    null,
  ];
  expect(normalizeRocketLaunches({ results }, nowMs)).toMatchObject([
    { id: 'a', name: 'Unnamed launch' },
    { id: 'edge' },
    { id: 'site', lat: 34.7, lon: -120.5 },
  ]);
  expect(normalizeRocketLaunches({}, nowMs)).toEqual([]);
});

test('reads payloads, stages and the timeline, and lists the fullest launch first', () => {
  const launch = launchOf({
    ...events({ 'SECO-1': 'PT8M30S', 'Payload Deploy': 'PT55M', Passivation: 'PT2H' }),
    pad: { ...BARE.pad, name: 'Space Launch Complex 40' },
    rocket: {
      launcher_stage: [
        { type: 'Core', launcher_flight_number: null, launcher: { serial_number: 'B1', status: { name: 'active' } } },
        { landing: { attempt: true, success: false } },
      ],
      payloads: [{ payload: { name: 'Capsule', mass: '1200' }, landing: { attempt: true } }, { mass: -5 }],
    },
  });
  expect(launch.payloads.map(({ massKg }) => massKg)).toEqual([1200, null]);
  expect(launch.recoveryStages).toMatchObject([
    { name: 'Core · B1', status: 'ACTIVE', flightNumber: null },
    { name: 'LAUNCHER', status: 'LOST' },
    { name: 'Payload · Capsule', status: 'RECOVERY ATTEMPT' },
  ]);
  expect([orbitInsertionOffsetSeconds(launch), launchSiteLine(launch)]).toEqual([3_300, 'LAUNCH SITE · 40']);
  expect(missionRosterEntries([launch, launchOf(), launchOf({ net: daysAgo(2) })]).map(({ index }) => index)).toEqual([
    0, 1, 2,
  ]);
  expect(['-PT1M', 'P1DT1H', 'PT1.5M', '1H', 'P1Y'].map(parseMissionDurationSeconds)).toEqual([
    -60,
    90_000,
    90,
    null,
    null,
  ]);
});

test.each([
  ['Low Earth Orbit', 28.5, -80.6, 5_739],
  ['Geostationary Transfer Orbit', 5.2, -52.8, 86_164],
  ['Sun-Synchronous Orbit', -39.3, 177.9, 5_739],
  ['Polar Orbit', 89.9, 0, 5_739],
])('the ascent to a %s from %d° rises from the pad and joins the orbit', (orbit, latitude, longitude, periodSec) => {
  const { site, flight } = buildMission(launchOf({ ...inOrbit(orbit), pad: { latitude, longitude } }), {
    nowMs,
    groundM: 900,
  });
  const { ascentPath, animatedOrbitPath } = flight!;
  expect(flight!.periodSec).toBeCloseTo(periodSec, -1);
  expect([ascentPath[0], ascentPath.at(-1), animatedOrbitPath.at(-1)]).toEqual([
    site,
    animatedOrbitPath[0],
    animatedOrbitPath[0],
  ]);
  expect(Math.min(...ascentPath.map(heightOf))).toBeCloseTo(900, 1);
});

test('a payload that is found among the satellites gives the orbit; a failed or bare launch has none', () => {
  const findTrack = () => orbitTrackFromRecord('DEMO', satelliteRecordOf(ISS_2014)!, new Date(nowMs));
  const { flight } = buildMission(launchOf(inOrbit('Low Earth Orbit')), { nowMs, findTrack });
  expect(flight!.payload.speedMps).toBeCloseTo(7_660, -2);

  const failed = launchOf({ ...inOrbit('Low Earth Orbit'), status: { name: 'Partial Failure' } });
  expect(buildMission(failed, { nowMs, findTrack }).flight).toBeNull();
  expect(missionPathPresentation(failed, false)).toEqual({ orbit: 'PLANNED · Low Earth Orbit', ascent: 'UNAVAILABLE' });
  expect(buildMission(launchOf(), { nowMs, findTrack })).toMatchObject({ flight: null, recoveries: [] });
});

test('a stage lands where the feed says, else at the pad, else downrange', () => {
  const rtls = { type: { name: 'RTLS' } };
  const landings = [
    { ...rtls, landing_location: { latitude: 1, longitude: 2 } },
    rtls,
    { downrange_distance: 600 },
    {},
  ];
  const rocket = { launcher_stage: landings.map((landing) => ({ landing })) };
  const { recoveries } = buildMission(launchOf({ ...inOrbit('Low Earth Orbit'), rocket }), { nowMs });
  expect(recoveries.map(({ endpoint }) => endpoint?.accuracy)).toEqual([
    'CONFIRMED',
    'PAD / RTLS',
    'EST. DOWNRANGE',
    undefined,
  ]);
  const { lat, lon } = recoveries[2]!.endpoint!;
  expect([Math.round(haversineKm(28.5, -80.6, lat, lon)), lon > -80.6]).toEqual([599, true]);
  expect(heightOf(recoveries[2]!.reentryPath[0]!)).toBeLessThan(100_000);
});

test('a line to the opposite side of the Earth stays above the ground', () => {
  const path = surfaceSafeSegment(Cartesian3.fromDegrees(0, 0, 10), Cartesian3.fromDegrees(180, 0, 10));
  expect(Math.min(...path.map(heightOf))).toBeCloseTo(10);
});

test.each([
  [12_000, 0.1, true],
  [12_000, 20, false],
  [18_000_000, 60, true],
  [18_000_000, 74.5, false],
])('from %d m, a pad %d° away shows: %s', (heightM, lon, shows) => {
  expect(missionAnchorHorizonVisible(Cartesian3.fromDegrees(0, 0, heightM), Cartesian3.fromDegrees(lon, 0, 1))).toBe(
    shows,
  );
});

test('the replay goes through its phases, and neither a pause nor another speed moves the vehicle', () => {
  const { flight } = buildMission(launchOf({ ...inOrbit('Low Earth Orbit'), ...events({ SECO: 'PT10M' }) }), { nowMs });
  let timeMs = 0;
  const clock = new ReplayClock(flight!, 0, 1, () => timeMs);
  const after = (seconds: number) => {
    timeMs += 1000 * seconds;
    return clock.read();
  };
  expect(after(9.5).phase).toBe('preparation');
  expect(after(1)).toMatchObject({ phase: 'countdown', countdownSeconds: 5 });
  expect(after(5).isLiftoff).toBe(true);
  const halfway = after(5.5);
  expect(halfway).toMatchObject({ phase: 'ascent', progress: 0.5, eventTimeMs: 300_000 });
  clock.togglePause();
  expect(after(30)).toEqual(halfway);
  clock.setSpeed(2);
  clock.togglePause();
  expect(after(0)).toEqual(halfway);
  expect(after(10)).toMatchObject({ phase: 'orbit', progress: 0.5, isOver: false });
  expect(after(7).isOver).toBe(true);
});

test('a mission goes by its own name, with its rocket beside the provider, and by its rocket when it has none', () => {
  const raw = { name: 'Falcon 9 | Demo', launch_service_provider: { name: 'SpaceX' } };
  const textsOf = (launch: LaunchRecord) => [missionTitle(launch), missionProviderLine(launch)];
  expect(textsOf(launchOf({ ...raw, mission: { name: 'Demo' } }))).toEqual(['Demo', 'SpaceX · Falcon 9']);
  expect(textsOf(launchOf(raw))).toEqual([raw.name, 'SpaceX']);
});
