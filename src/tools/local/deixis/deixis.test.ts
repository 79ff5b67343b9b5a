import { describe, expect, test } from 'vitest';
import { ReferentStore } from '../referentStore.ts';
import { type PointerPick, pointerContextMessage, pointerReferentChip } from './pointerSnapshot.ts';
import { createPointerTracker, POINTER_RECENT_MS } from './pointerTracker.ts';
import { resolveDeixis } from './resolveDeixis.ts';

const GROUND = { lat: 30.123456, lon: -97.5, heightM: 150 };
const SHIP = { layerId: 'ais-live-vessels', id: '211', label: 'NORD\u202e\nSTERN', kind: 'vessel', lat: 54, lon: 8 };
const DAM = { ...SHIP, layerId: 'local-dams', label: 'Hoover' };

/** From the left: a ship, a dam, bare ground, the sky. */
function trackerOnCanvas() {
  const clock = { ms: 0 };
  const element = Object.assign(new EventTarget(), { clientWidth: 400, clientHeight: 200 }) as HTMLCanvasElement;
  const pick = (x: number): PointerPick => ({
    entity: [SHIP, DAM][Math.floor(x / 100)] ?? null,
    ground: x < 300 ? GROUND : null,
    radiusKm: 30,
    cameraKey: 'a',
  });
  return { clock, tracker: createPointerTracker({ element, pick, now: () => clock.ms }) };
}

function pointingAt(x: number) {
  const { tracker } = trackerOnCanvas();
  tracker.moveTo(x, 100);
  tracker.beginTurn('text');
  const pointer = tracker.activeSnapshot();
  tracker.destroy();
  return pointer;
}

function listOf(...items: object[]) {
  const referents = new ReferentStore();
  referents.recordResult('frame_overhead', { ok: true, display: { title: 'List' }, referents: items });
  return referents;
}

describe('the pointer', () => {
  test('counts only while it is recent, inside the canvas and over something', () => {
    expect(pointingAt(5)).toBeNull();
    expect(pointingAt(350)).toBeNull();
    const { tracker, clock } = trackerOnCanvas();
    tracker.moveTo(50, 100);
    clock.ms = 6_000;
    expect(tracker.capture('speech_start', { recentMs: POINTER_RECENT_MS }).fresh).toBe(false);
    expect(tracker.capture('keydown').fresh).toBe(true);
    tracker.element.dispatchEvent(new Event('pointerleave'));
    expect(tracker.capture('keydown')).toEqual({ fresh: false, at: 'keydown' });
  });

  test('a held snapshot serves spoken turns for 20 seconds, and typed turns never', () => {
    const { tracker, clock } = trackerOnCanvas();
    tracker.moveTo(50, 100);
    tracker.hold();
    tracker.moveTo(250, 100);
    expect(tracker.beginTurn('text').target).toBe('ground');
    expect(tracker.beginTurn('speech_start').entity?.id).toBe('211');
    clock.ms = 20_001;
    expect(tracker.beginTurn('speech_start').target).toBe('ground');
    tracker.destroy();
  });

  test('is told to the model and the card without control characters', () => {
    expect(pointerContextMessage(pointingAt(50))).toMatchObject({
      target: { label: 'NORD STERN' },
      ground: { lat: 54 },
    });
    expect(pointerReferentChip(pointingAt(250))).toEqual({ kind: 'here', label: '30.12, -97.50' });
  });
});

describe('resolveDeixis', () => {
  const referents = listOf(
    { icao24: 'abc', callsign: 'UAL1', layerId: 'flights', lat: 1, lon: 2 },
    {},
    { label: 'Oslo' },
  );
  const here = { latitude: 30.12346, longitude: -97.5 };

  // biome-ignore format: a table
  test.each([
    ['track_entity', 50, { query: ' Pointer ' }, { query: '211', layerId: 'ais-live-vessels' }],
    ['track_entity', 50, { query: 'pointer', referent: 1 }, { query: 'abc', layerId: 'flights' }],
    ['fly_to_location', 250, { query: 'pointer', locationId: 'sf' }, here],
    ['fly_to_location', 350, { referent: -1 }, { query: 'Oslo' }],
    ['fly_to_location', 350, { referent: 1 }, { entity: { layerId: 'flights', id: 'abc', label: 'UAL1', lat: 1, lon: 2 } }],
    ['get_entity_context', 350, { scope: 'pointer' }, { scope: 'auto' }],
    ['analyst_query', 50, { scope: { kind: 'POINTER', name: 'x' } }, { scope: { kind: 'radius', center: { lat: 54, lon: 8 }, km: 30 } }],
    ['annotate_map', 150, { annotations: [{ target: 'pointer' }] }, { annotations: [{ latitude: 54, longitude: 8, label: 'Hoover' }] }],
    ['annotate_map', 250, { annotations: [{ points: [{ target: 'pointer' }, 7] }] }, { annotations: [{ points: [here, 7] }] }],
  ])('%s at x %i resolves %j', (tool, x, given, args) => {
    expect(resolveDeixis(tool, given, { pointer: pointingAt(x), referents }).args).toEqual(args);
  });

  test.each([
    [350, { query: 'pointer' }, 'Nothing is under the pointer'],
    [250, { query: 'pointer' }, 'The pointer is on the ground'],
    [150, { query: 'pointer' }, 'Hoover cannot be followed'],
    [50, { referent: 1.5 }, 'referent must be a whole number.'],
    [50, { referent: 0 }, 'There is no item 0 in the last list.'],
    [50, { referent: 3 }, 'There is no item 3 in the last list.'],
  ])('track_entity at x %i refuses %j', (x, given, error) => {
    expect(resolveDeixis('track_entity', given, { pointer: pointingAt(x), referents }).error).toContain(error);
  });

  test('maps a point of a cropped image to the view, until the camera moves', () => {
    const imageFrame = { kind: 'crop', rect: { x: 0.25, y: 0, w: 0.5, h: 0.2 }, cameraKey: 'a' } as const;
    const given = { annotations: [{ screenX: 2, screenY: '0.5' }] };
    expect(resolveDeixis('annotate_map', given, { imageFrame, cameraKey: 'a' }).args).toEqual({
      annotations: [{ screenX: 0.75, screenY: 0.1 }],
    });
    expect(resolveDeixis('annotate_map', given, { imageFrame, cameraKey: 'b' }).error).toContain('The view has moved');
  });
});

test('the numbered list outlasts failures and results without items, but not an empty answer or the session', () => {
  const referents = listOf({ id: 'a' }, { id: 'b' });
  referents.recordResult('frame_overhead', { ok: false, display: { title: 'x' }, referents: [{ id: 'c' }] });
  referents.recordResult('set_hud', { ok: true });
  expect(referents.get(2)?.id).toBe('b');
  referents.recordResult('analyst_query', { ok: true, count: 0, items: [] });
  expect(referents.list()).toEqual([]);

  const since = referents.generation();
  referents.clear();
  const late = { ok: true, display: { title: 'x' }, referents: [{ id: 'c' }] };
  expect(referents.recordResult('frame_overhead', late, { since })).toBe(false);
});
