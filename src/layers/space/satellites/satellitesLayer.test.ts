import { Cartesian3 } from '@cesium/engine';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getSelectedEntityContext } from '../../../overlay/selection/entityContext.ts';
import type { TrackedEntity } from '../../../overlay/selection/trackedEntity.ts';
import { createTestSatellites, tle } from '../testing/testSatellites.ts';

let sky: ReturnType<typeof createTestSatellites>;
const chip = () => sky.layer.getRowControls().chips[0]!;
const untilChip = (state: string) => vi.waitFor(() => expect(chip().state).toBe(state));
const followed = () => sky.layer.getParams().selectedSatTrackingId;
const failCore = () => {
  for (const group of Object.keys(sky.feed)) sky.feed[group] = 502;
};

/** What the globe is given to draw. */
function drawn() {
  const drawing = sky.viewer.scene.primitives.get(0);
  const points = Array.from({ length: drawing.get(0).length }, (_, i) => drawing.get(0).get(i));
  return {
    points: points.filter(({ show }) => show).map(({ id }) => Number(id.replace('satellite-', ''))),
    rings: drawing.get(1).length,
  };
}

beforeEach(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  sky = createTestSatellites();
  sky.layer.enable(sky.viewer);
  await sky.refresh();
});
afterEach(() => sky.layer.destroy());

test('draws each satellite once, also with six digits, and nothing for rubbish lines', async () => {
  sky.feed.geo += 'RUBBISH\n1 00099 nonsense\n2 00099 nonsense\n';
  await sky.refresh();
  expect(drawn()).toEqual({ points: [25_544, 100_123, 20, 30, 40, 50, 60], rings: 1 });
  expect(sky.entriesOf('satellites-iss')).toMatchObject([{ title: 'ISS' }]);
  expect(sky.layer.getAnalystRecords()[0]).toMatchObject({ satelliteClass: 'STATION · ISS', group: 'stations' });
  expect(sky.layer.getDetectableObjects({ maxCount: 3, seed: 1 }).map(({ sourceId }) => sourceId)).toEqual([
    100_123, 40,
  ]);

  const [iss] = sky.layer.getDetectableObjects();
  const before = iss!.position.clone();
  sky.frame(10_000);
  expect(Cartesian3.distance(before, iss!.position) / 10_000).toBeCloseTo(7.4, 0);
});

test('tells of failed groups, and keeps the catalog when all fail', async () => {
  sky.feed.geo = 'No GP data found';
  await sky.refresh();
  expect(sky.layer.getStats()).toMatchObject({ count: 6, status: 'degraded', error: '1 CelesTrak group unavailable' });
  failCore();
  await sky.refresh();
  expect(sky.layer.getStats()).toMatchObject({ count: 6, status: 'unavailable', error: 'CelesTrak unreachable' });
});

test('the DENSE chip works again after a failed load and after a cancelled one', async () => {
  const { starlink } = sky.feed;
  sky.feed.starlink = 503;
  sky.layer.setParams(chip().params!);
  expect(chip()).toMatchObject({ label: 'DENSE ···', disabled: true });
  await untilChip('error');
  expect([chip().title, sky.layer.getParams().catalog]).toEqual([
    'Starlink feed unavailable (503) — click to retry',
    'core',
  ]);

  sky.feed.starlink = starlink!;
  sky.layer.setParams(chip().params!);
  const cancel = new AbortController();
  await sky.refresh(cancel.signal);
  cancel.abort();
  await untilChip('idle');
  sky.layer.setParams(chip().params!);
  await untilChip('active');
  expect(sky.layer.getStats().count).toBe(9);
  expect(sky.layer.resolveSatelliteForPass('starlink')).toMatchObject({ status: 'ambiguous', totalMatches: 2 });

  sky.layer.trackById(70);
  sky.layer.setParams(chip().params!);
  expect([sky.layer.getStats().count, followed()]).toEqual([7, null]);
});

test('says so while it is hidden, unless something is wrong', async () => {
  sky.layer.setParams({ showPoints: false });
  expect(sky.layer.getStats()).toMatchObject({ count: 7, countLabel: 'Hidden', status: 'idle' });
  failCore();
  await sky.refresh();
  expect(sky.layer.getStats()).toMatchObject({ count: 7, status: 'unavailable' });
});

test('asks for nothing while it is off', () => {
  sky.layer.disable();
  sky.layer.setParams({ catalog: 'dense' });
  expect(sky.asked).not.toContain('starlink');
  expect([sky.entriesOf('satellites-iss'), sky.layer.getDetectableObjects()]).toEqual([[], []]);
});

test('the card names what is docked, in place of their own labels', () => {
  sky.layer.trackById(100_123);
  sky.frame(900);
  expect((sky.viewer.trackedEntity as TrackedEntity).zlmLabelModel).toMatchObject({
    title: 'FERRY',
    details: ['STATION', expect.stringMatching(/^4\d\d km · NORAD 100123$/), 'DOCKED · ISS (ZARYA)'],
  });
  expect(sky.entriesOf('satellites-iss')).toEqual([]);
  expect(getSelectedEntityContext()).toMatchObject({ id: '100123', layerId: 'satellites' });
  sky.layer.stopTracking();
  expect([sky.entriesOf('satellites-iss').length, getSelectedEntityContext()]).toEqual([1, null]);
});

test('a follow keeps its orbit through refreshes, and ends only when a whole catalog lacks the satellite', async () => {
  sky.layer.trackById(30);
  await sky.refresh();
  expect(drawn()).toEqual({ points: expect.not.arrayContaining([30]), rings: 2 });
  sky.feed['gps-ops'] = 502;
  await sky.refresh();
  expect([followed(), drawn().rings]).toEqual([30, 2]);
  sky.feed['gps-ops'] = tle('GPS 2', 31);
  await sky.refresh();
  expect([followed(), drawn().rings, sky.viewer.entities.values]).toEqual([null, 1, []]);
});

test('a shared follow is found in the dense shell, and counts as missing only without doubt', async () => {
  const probe = async (id: string) => {
    await sky.refresh();
    return sky.layer.resolveTrackingRestoreTarget(id);
  };
  expect(await probe('70')).toMatchObject({ status: 'missing' });
  sky.layer.setParams({ catalog: 'dense' });
  expect(await probe('70')).toMatchObject({ status: 'found' });
  expect(await probe('99')).toMatchObject({ status: 'missing' });
  expect(followed()).toBe(70);
  sky.feed.geo = 502;
  expect(await probe('99')).toMatchObject({ status: 'source-unavailable', failedGroups: ['geo'] });

  sky.layer.setParams({ selectedSatTrackingId: 99 }, { origin: 'share-restore' });
  sky.feed.geo = tle('LATE', 99);
  await sky.refresh();
  expect(followed()).toBe(99);
  failCore();
  expect(await probe('98')).toMatchObject({ reason: 'CelesTrak catalog unavailable' });
});

test.each([
  ['iss zarya', null, 25_544],
  ['Ferry 2 Resupply', '1998-06-01', 100_123],
  ['Ferry 2 Resupply', '2024-06-01', undefined],
  ['Falcon 9 Block 5', null, undefined],
])('looks up the orbit of "%s", launched %s', (query, launchTime, noradId) => {
  expect(sky.layer.getSatelliteOrbitTrack(query, { launchTime })?.noradId).toBe(noradId);
  expect(sky.layer.findSatelliteOrbitTrackInTle(String(sky.feed.stations), query, { launchTime })?.noradId).toBe(
    noradId,
  );
});
