import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { createTestOverlay, createTestServices } from '../../../catalog/testing/testServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { createTestGlobe } from '../../../engine/testing/testGlobe.ts';
import { createDirectionsLayer } from './directionsLayer.ts';
import { createRouteSource } from './routeSource.ts';

const [A, B] = [
  { lat: 52.5, lon: 13.4 },
  { lat: 52.52, lon: 13.405 },
];
const ROUTE = {
  ok: true,
  geometry: [
    [13.4, 52.5],
    [13.4, 95],
    [13.405, 52.52],
  ],
  distanceM: 1_240,
  durationS: 5_400,
  stepsTruncated: true,
  steps: [{ ...A, instruction: 'Start', distanceM: 456, durationS: 40 }, { ...A }, { ...B, instruction: 'Turn left' }],
};

let viewer: GlobeViewer;
let disable = () => {};
beforeAll(() => {
  viewer = createTestGlobe();
  viewer.useDefaultRenderLoop = false;
});
afterEach(() => disable());
afterAll(() => viewer.destroy());

function setUp(fetchImpl: typeof fetch) {
  const { overlay, entriesOf } = createTestOverlay();
  const services = createTestServices({ overlay });
  const layer = createDirectionsLayer({ ...services, source: createRouteSource({ fetchImpl }) });
  layer.enable(viewer);
  disable = layer.disable;
  const route = () => layer.placeEndpoint('a', A) && layer.placeEndpoint('b', B);
  return { layer, route, entriesOf, pointer: services.pointer };
}

test.each([
  [200, { ok: false, error: 'no route found' }, 'No route found between A and B'],
  [502, { error: 'OSRM answered 500.' }, 'Routing failed: OSRM answered 500.'],
  [429, { error: 'quota' }, 'quota — try again in a moment'],
  [500, {}, 'Routing unavailable (HTTP 500)'],
  [0, {}, 'Routing unavailable — no response from the routing service'],
])('tells a missing route from an outage: %i %o', async (status, body, error) => {
  const { layer, route } = setUp(async () =>
    status ? Response.json(body, { status }) : Promise.reject(new TypeError()),
  );
  route();
  await expect.poll(() => layer.getStats().error).toBe(error);
});

test('the newest request wins, and switching off leaves nothing', async () => {
  const answers: ((response: Response) => void)[] = [];
  const { layer, route, entriesOf } = setUp(() => new Promise((resolve) => answers.push(resolve)));
  route();
  expect([layer.setParams({ mode: 'train' }), layer.setParams({ mode: 'BIKE' })]).toEqual([false, true]);
  answers[1]!(Response.json(ROUTE));
  answers[0]!(Response.json({ error: 'late' }));
  await expect.poll(() => layer.getStats().coverage).toBe('1.2 km · 1 h 30 min · Bike · first 2 turns');
  layer.setParams({ step: 0 });
  expect(entriesOf('directions-step')).toMatchObject([
    { title: 'Start', details: ['Step 1 of 2 · then 460 m · 40 s', 'Then: Turn left'] },
  ]);
  layer.disable();
  expect([viewer.entities.values, entriesOf('directions-step')]).toEqual([[], []]);
});

test('arms only a free pointer, and Escape gives it back', () => {
  const { layer, pointer } = setUp(fetch);
  const showToast = vi.fn();
  layer.attachShellServices({ showToast });
  for (const [owner, name, message] of [
    ['draw', 'Draw', 'Draw is active — press Escape twice to leave Draw, then set B'],
    ['recent-imagery-box', 'Recent Imagery', 'Recent Imagery is active — turn Recent Imagery off, then set B'],
  ]) {
    const other = pointer.claimPointer(owner!, name);
    layer.setParams({ arm: 'b' });
    expect(showToast).toHaveBeenLastCalledWith(message);
    pointer.releasePointer(other);
  }
  layer.setParams({ arm: 'b' });
  expect(pointer.pointerOwner()).toBe('directions');
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  expect(pointer.isPointerFree()).toBe(true);
});
