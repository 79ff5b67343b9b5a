import { Cartesian3 } from '@cesium/engine';
import { expect, test } from 'vitest';
import { testPack } from '../testing/testFlood.ts';
import { WITNESS_PATH_SITE_IDS } from '../witnessSites.ts';
import { buildStoryCameraKeys, lerpHeadingDeg, sampleStoryCamera } from './cameraTrack.ts';
import { buildWitnessPathSegments } from './riverPaths.ts';
import { evidenceCardEnvelope, scheduleObservations } from './schedule.ts';

const pack = testPack();
const schedule = scheduleObservations(pack.evidenceSpine, pack.reconstruction.corridor);

test('the shipped pack links and credits nobody, and its corridor lies under its pictures', () => {
  const { west, south, east, north } = pack.imagery.rectangle;
  expect(JSON.stringify(pack)).not.toMatch(/https?:|credit/);
  expect(pack.imagery.placeholder).toBe(true);
  expect(
    pack.reconstruction.corridor.filter(({ lon, lat }) => lon > west && lon < east && lat > south && lat < north),
  ).toHaveLength(145);
});

test('the river is cut into a chain of stretches, and a site off the river costs two of them', () => {
  const segments = buildWitnessPathSegments(pack);
  const downstream = [...segments.values()].slice(2);
  expect([...segments.keys()]).toEqual(WITNESS_PATH_SITE_IDS);
  expect(downstream.slice(1).map((stretch) => stretch[0])).toEqual(
    downstream.slice(0, -1).map((stretch) => stretch.at(-1)),
  );
  expect(segments.get('dhunche')![0]).toEqual({ lon: 85.30337, lat: 28.13521, fallbackElevationM: 1323 });

  const moved = testPack();
  moved.evidenceSpine.find(({ id }) => id === 'dandagaun')!.lon += 1;
  const lost = [...segments.keys()].filter((id) => !buildWitnessPathSegments(moved).has(id));
  expect(lost).toEqual(['dandagaun', 'dandagaun-viewpoint']);
});

test('an observation that the corridor triggers takes its place by chainage', () => {
  const [first, ...rest] = pack.evidenceSpine;
  const beyond = { ...first!, trigger: { mode: 'corridor', chainageM: 99_000 } };
  expect(scheduleObservations([beyond, ...rest], pack.reconstruction.corridor)[13]).toMatchObject({
    observation: beyond,
    activationProgress: expect.closeTo(0.84),
    deactivationProgress: 0.845,
  });
});

test('a card is gone at both ends of its turn, and the camera rests until the card leaves', () => {
  const at = (share: number) => 0.065 + 0.065 * share;
  expect([0, 0.34, 0.61, 1].map((share) => evidenceCardEnvelope(at(share), schedule[1]!).contentAlpha)).toEqual([
    0, 1, 1, 0,
  ]);
  const keys = buildStoryCameraKeys(
    schedule,
    schedule.map((_, i) => new Cartesian3(i, 0, 0)),
  );
  expect([0, at(0.6), at(0.81), 0.95, 1].map((progress) => sampleStoryCamera(progress, keys).target.x)).toEqual([
    0,
    1,
    expect.closeTo(1.5),
    15,
    15,
  ]);
  expect(lerpHeadingDeg(350, 10, 0.5)).toBe(0);
});
