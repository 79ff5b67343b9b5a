import { Cartesian3 } from '@cesium/engine';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getSelectedEntityContext } from '../../overlay/selection/entityContext.ts';
import type { TrackedEntity } from '../../overlay/selection/trackedEntity.ts';
import type { AircraftContact } from './contacts.ts';
import { contact } from './testing/testFleet.ts';
import { createTestLayer, type TestLayerOptions } from './testing/testLayer.ts';

let flights: ReturnType<typeof createTestLayer>;
const heard: string[] = [];
const hear = ({ type, detail }: CustomEvent) =>
  heard.push([type.split('-').at(-1), detail.id, detail.origin, detail.reason].filter(Boolean).join(' '));

beforeEach(() => {
  heard.length = 0;
  for (const event of ['selected', 'cleared']) {
    window.addEventListener(`zlm:awareness-subject-${event}`, hear as never);
  }
});
afterEach(() => {
  for (const event of ['selected', 'cleared']) {
    window.removeEventListener(`zlm:awareness-subject-${event}`, hear as never);
  }
  flights.end();
});

/** Two airliners over the Alps, one north of the other, and a glider behind the Earth. */
const sky = (change: Partial<AircraftContact> = {}) => [
  contact({
    id: 'aaa111',
    callsign: 'OS87',
    longitude: 10,
    latitude: 47,
    positionTimeMs: Date.now() - 6_000,
    ...change,
  }),
  contact({ id: 'aaa222', callsign: 'OS88', longitude: 10, latitude: 48, positionTimeMs: Date.now() - 6_000 }),
  contact({ id: 'bbb333', longitude: -170, latitude: -47 }),
];

async function start(options?: TestLayerOptions, heightM = 900_000) {
  flights = createTestLayer(options);
  const { layer, viewer, tell, frames } = flights;
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(10, 47.5, heightM) });
  layer.init(viewer);
  layer.enable(viewer);
  await tell(sky());
  await frames(3);
  return flights;
}

const shown = () => flights.layer.getDetectableObjects().map(({ id }) => id);

function clickAt(place: Cartesian3 | null): void {
  const { canvas } = flights.viewer.scene;
  const point = place ? flights.viewer.scene.cartesianToCanvasCoordinates(place)! : { x: 20, y: 20 };
  const { left, top } = canvas.getBoundingClientRect();
  const where = { clientX: left + point.x, clientY: top + point.y, pointerId: 1, button: 0, bubbles: true };
  vi.spyOn(canvas, 'setPointerCapture').mockReturnValue();
  for (const type of ['pointerdown', 'pointerup']) canvas.dispatchEvent(new PointerEvent(type, where));
}

test('a click follows an aircraft, tells the page who it is, and Escape lets it go', async () => {
  let nowMs = Date.now();
  const { layer, viewer, frames, tell } = await start({ now: () => nowMs });
  expect(shown()).toEqual(['OS87', 'OS88']);
  await vi.waitFor(async () => {
    await frames();
    clickAt(layer.getNearby(Cartesian3.fromDegrees(10, 48, 10_000))[0]!.position);
    expect(layer.getParams()).toMatchObject({ selectedFlightsTrackingId: 'aaa222' });
  }, 20_000);
  const card = () => (viewer.trackedEntity as unknown as TrackedEntity).zlmLabelModel;
  expect(card()).toMatchObject({ title: 'OS88', details: ['FL328 · 486 kts'] });
  expect(getSelectedEntityContext()).toMatchObject({
    id: 'aaa222',
    properties: { altitude: '32,808 ft', speed: '486 kt' },
  });

  layer.trackById(' AAA111 ', { origin: 'voice' });
  await tell(sky({ callsign: 'OS87', baroAltitudeM: 3_000, positionTimeMs: Date.now() }));
  expect(card()).toMatchObject({ title: 'OS87', details: ['FL328 · 486 kts'] });
  // Later it is shown where it was so low. One long step would be taken for a device that slept.
  for (let step = 0; step < 20; step++) {
    nowMs += 9_000;
    await frames();
  }
  expect(card()?.details).toEqual(['9843 ft · 486 kts']);
  const range = Cartesian3.distance(viewer.camera.positionWC, layer.getTrackedSubject()!.position);
  expect(range).toBeLessThan(15_000);

  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  expect([viewer.trackedEntity, layer.getTrackedInfo()]).toEqual([undefined, null]);
  expect(heard).toEqual([
    'selected aaa222 user',
    'cleared aaa222 voice deliberate',
    'selected aaa111 voice',
    'cleared aaa111 user deliberate',
  ]);
  expect(shown()).toEqual(['OS87', 'OS88']);
});

test('an aircraft that a link names is followed as soon as it comes, unless the user chooses otherwise', async () => {
  const { layer, tell } = await start();
  const late = contact({ id: 'ccc444' });
  const wish = () => layer.setParams({ selectedFlightsTrackingId: ' CCC444 ' }, { origin: 'share-restore' });
  wish();
  expect(await layer.resolveTrackingRestoreTarget('ccc444')).toMatchObject({ status: 'missing' });
  layer.setParams({ irBoost: true }, { origin: 'user' });
  await tell([...sky(), late]);
  expect(layer.getTrackedInfo()).toBeNull();

  await tell(sky());
  for (let poll = 0; poll < 3; poll++) await tell(sky());
  wish();
  await tell([...sky(), late]);
  expect(layer.getTrackedInfo()).toMatchObject({ icao24: 'ccc444' });
  expect(await layer.resolveTrackingRestoreTarget('AAA111')).toMatchObject({ status: 'found' });
  expect(heard.at(-1)).toBe('selected aaa111 share-restore');
  layer.disable();
  layer.disable();
  expect(heard.at(-1)).toBe('cleared aaa111 programmatic deliberate');
});

test('from a cockpit one does not see oneself; a layer that was destroyed begins anew', async () => {
  const { layer, viewer, tell, frames } = await start();
  const sit = (detail: object) => window.dispatchEvent(new CustomEvent('zlm:cockpit-mode-changed', { detail }));
  sit({ active: true, subjectId: 'AAA111', layerId: 'flights' });
  await frames(2);
  expect(shown()).toEqual(['OS88']);
  sit({ active: false });
  expect(shown()).toEqual(['OS87', 'OS88']);

  layer.trackById('aaa111');
  await frames();
  layer.destroy(viewer);
  // The engine keeps a collection of its own once there was an entity.
  expect([viewer.scene.primitives.length, viewer.entities.values.length]).toEqual([1, 0]);
  expect(await layer.resolveTrackingRestoreTarget('aaa111')).toMatchObject({ status: 'source-unavailable' });
  layer.init(viewer);
  layer.enable(viewer);
  await tell(sky());
  await frames(2);
  expect(shown()).toEqual(['OS87', 'OS88']);
  layer.disable();
  expect(layer.trackById('aaa111')).toBe(false);
});

test('a followed aircraft flies where it was, with its trail behind it and never ahead', async () => {
  const startMs = Date.now();
  let nowMs = startMs;
  /** It turns all the time, which nobody could guess from a single report. */
  const placeAt = (timeMs: number) => {
    const angle = (timeMs - startMs) / 100_000;
    return { longitude: 10 + 0.2 * Math.sin(angle), latitude: 47 + 0.14 * Math.cos(angle) };
  };
  const records = Array.from({ length: 60 }, (_, index) => {
    const observedAtMs = startMs - (59 - index) * 10_000;
    return { ...placeAt(observedAtMs), observedAtMs, baroAltitudeM: 10_000, ellipsoidAltitudeM: null, onGround: false };
  });
  const truth = records.map(({ longitude, latitude }) => Cartesian3.fromDegrees(longitude, latitude, 10_000));
  const getTrack = async () => ({ records, complete: false }) as const;
  const { layer, tell, frames } = await start({ now: () => nowMs, source: { getTrack } });
  await tell([contact({ id: 'eee666', ...placeAt(startMs), speedMps: 155, positionTimeMs: startMs })]);
  layer.trackById('eee666');
  const trailLength = () => layer.getDiagnostics().trail.points;
  await vi.waitFor(() => expect(trailLength()).toBeGreaterThan(30));
  expect(trailLength()).toBeLessThan(60);
  for (let step = 0; step < 16; step++) {
    nowMs += 1_000;
    await frames();
  }
  const { position } = layer.getTrackedSubject()!;
  const shownIndex = 59 - (layer.getDiagnostics().clock.lagMs - (nowMs - startMs)) / 10_000;
  const nearest = truth.reduce((best, place, index) => {
    return Cartesian3.distance(place, position) < Cartesian3.distance(truth[best]!, position) ? index : best;
  }, 0);
  expect(Cartesian3.distance(truth[nearest]!, position)).toBeLessThan(1_000);
  expect(Math.abs(nearest - shownIndex)).toBeLessThan(1.5);
});

test('near the camera models take over from icons, and a missing file is soon left alone', async () => {
  let nowMs = Date.now();
  const asked: string[] = [];
  const resolveAsset = (path: string) => {
    asked.push(path);
    return path.includes('airplane') ? '/models/missing.glb' : path;
  };
  const { layer, tell, frames } = await start({ resolveAsset, now: () => nowMs }, 90_000);
  const widebody = contact({ id: 'ddd555', category: 6, longitude: 10, latitude: 47.6 });
  const steps = async (count: number) => {
    for (let step = 0; step < count; step++) {
      nowMs += 1_500;
      await frames();
      expect(shown()).toContain('OS87');
    }
  };
  await tell([...sky(), widebody]);
  await vi.waitFor(async () => {
    await steps(1);
    expect(layer.getDiagnostics().models).toMatchObject({
      shown: 1,
      files: { '/models/b789.glb': { isProven: true }, '/models/airplane.glb': { failures: 3 } },
    });
  }, 40_000);
  await steps(10);
  expect(asked.filter((path) => path.includes('airplane'))).toHaveLength(3);
});
