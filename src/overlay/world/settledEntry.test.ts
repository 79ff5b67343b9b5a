import { Cartesian3 } from '@cesium/engine';
import { expect, test } from 'vitest';
import type { WorldOverlayEntry } from '../worldOverlayEntry.ts';
import { Horizon } from './horizon.ts';
import { altitudeFade, altitudeScaleAt, distanceFade } from './overlayLabel.ts';
import { OverlaySource } from './overlaySource.ts';
import { normalizeOverlayEntry } from './settledEntry.ts';
import { ambientCardCapacityForViewport, vesselOverlayCard } from './vesselCards.ts';

const position = { x: 1, y: 2, z: 3 };
const settle = (given: Partial<WorldOverlayEntry>) => normalizeOverlayEntry('source', { id: 'a', position, ...given });

test.each([
  [' ', { id: 'a', position }, 'WorldOverlay sourceId must be a non-empty string'],
  ['s', null, 'WorldOverlay entry must be an object'],
  ['s', { id: ' ', position }, 'WorldOverlay entry.id must be a non-empty string'],
  ['s', { id: 'a', position: { x: 1, y: 2 } }, 'WorldOverlay entry s:a requires a Cartesian position or getter'],
  ['s', { id: 'a', position, variant: 'toast' }, 'Unsupported WorldOverlay variant: toast'],
])('source %j refuses %j', (source, entry, message) => {
  expect(() => normalizeOverlayEntry(source, entry as unknown as WorldOverlayEntry)).toThrow(new TypeError(message));
});

test('what a layer leaves out or gets wrong has a sound value', () => {
  expect(settle({})).toMatchObject({
    variant: 'label',
    lane: 1,
    zIndex: 10,
    maxDistance: Infinity,
    isProtected: false,
  });
  expect(settle({ variant: 'tracked' })).toMatchObject({ lane: 6, collisionGroup: 'ambient-track', isProtected: true });
  expect(settle({ presentationScale: 0, temporalAlpha: null as unknown as number })).toMatchObject({
    presentationScale: 1,
    temporalAlpha: 0,
  });
  expect(settle({ presentationScale: -1, alpha: 7, gapPx: -5 })).toMatchObject({
    presentationScale: 0,
    sourceAlpha: 1,
    gapPx: 0,
  });
  expect(settle({ variant: 'thumbnail', title: 'Main st', thumbnailTitleChars: 4 }).thumbnailTitle).toBe('MAIN');
  expect(settle({ distanceScale: { near: 5, nearValue: -1, far: 1, farValue: 2 } }).distanceScale).toEqual({
    near: 5,
    nearValue: 0,
    far: 5,
    farValue: 2,
  });
});

test('options of a source stay until others are given', () => {
  const source = new OverlaySource('source', () => {});
  source.configure({ cohortLimit: 5000, collisionCapacity: 'x' as unknown as number, alpha: 0.5 });
  source.configure({ moving: true });
  expect(source.options).toMatchObject({ cohortLimit: 900, collisionCapacity: 96, alpha: 0.5, moving: true });
  source.configure({ cohortLimit: 0, solveIntervalMs: 'x' as unknown as number });
  expect(source.options).toMatchObject({ cohortLimit: 256, solveIntervalMs: 0 });
});

test('labels fade with distance and height', () => {
  const near = settle({ maxDistance: 1000 });
  expect([700, 850, 1000].map((distance) => distanceFade(near, distance))).toEqual([1, 0.5, 0]);
  expect([499, 500].map((distance) => distanceFade(settle({ minDistance: 500 }), distance))).toEqual([0, 1]);
  const low = settle({ altitudeFadeStart: 2000, altitudeFadeEnd: 4000, minAltitude: 100 });
  expect([99, 2000, 3000, 4000].map((height) => altitudeFade(low, height))).toEqual([0, 1, 0.5, 0]);
  const scale = { fullEnd: 100, midEnd: 300, end: 500, midValue: 0.5, endValue: 0.1 };
  expect([100, 200, 300, 400, 900].map((height) => altitudeScaleAt(scale, height))).toEqual([1, 0.75, 0.5, 0.3, 0.1]);
});

test('the Earth hides what lies behind it, but not what stands on low land or in orbit', () => {
  const horizon = new Horizon();
  horizon.setCamera(Cartesian3.fromDegrees(0, 0, 1_000_000));
  const sees = (lon: number, heightM: number) => horizon.isPointVisible(Cartesian3.fromDegrees(lon, 0, heightM));
  expect([sees(0, 0), sees(25, 0), sees(35, 0), sees(35, 900_000), sees(180, 0)]).toEqual([
    true,
    true,
    false,
    true,
    false,
  ]);

  horizon.setCamera(Cartesian3.fromDegrees(35.5, 31.5, -400));
  expect(horizon.isPointVisible(Cartesian3.fromDegrees(35.501, 31.5, -420))).toBe(true);
});

test('ships share one kind of card', () => {
  const ship = { id: 'ship', position };
  expect(vesselOverlayCard(ship)).toMatchObject({
    variant: 'card',
    gapPx: 18,
    leaderOffsetPx: 12,
    verticalOnly: true,
    maxDistance: 5_000_000,
  });
  expect(vesselOverlayCard({ ...ship, selected: true, gapPx: 30, actionable: true })).toMatchObject({
    variant: 'selected',
    gapPx: 38,
    leaderOffsetPx: 32,
    maxDistance: Infinity,
    interactive: true,
  });
  expect([
    ambientCardCapacityForViewport(1180, 590),
    ambientCardCapacityForViewport(1180, 590, 20),
    ambientCardCapacityForViewport(0, 590),
  ]).toEqual([50, 20, 0]);
});
