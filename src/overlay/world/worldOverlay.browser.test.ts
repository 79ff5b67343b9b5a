import { Cartesian3 } from '@cesium/engine';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createGlobeViewer } from '../../app/viewer/createViewer.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { WorldOverlayEntry } from '../worldOverlayEntry.ts';
import {
  clearOverlaySource,
  destroyWorldOverlay,
  getOverlayPaintRect,
  getWorldOverlayDiagnostics,
  hitTestWorldOverlay,
  initWorldOverlay,
  keepOverlayClear,
  registerWorldOverlayPaintLane,
  removeOverlayEntry,
  setOverlayEntries,
  setOverlaySourceVisible,
  upsertOverlayEntry,
} from './worldOverlay.ts';

const WIDTH = 800;
const HEIGHT = 500;
const center = Cartesian3.fromDegrees(0, 0);
const card: WorldOverlayEntry = {
  id: 'card',
  variant: 'card',
  position: center,
  title: 'NORDIC AURORA',
  details: ['14 kn'],
  interactive: true,
};

let viewer: GlobeViewer;

beforeAll(() => {
  document.body.innerHTML = `
    <style>body { margin: 0 } #globe { width: ${WIDTH}px; height: ${HEIGHT}px }</style>
    <main id="globe"></main><div id="credits"></div>`;
  const [container, creditContainer] = [document.getElementById('globe')!, document.getElementById('credits')!];
  viewer = createGlobeViewer({ container, creditContainer });
  const { scene } = viewer;
  // The frames matter here, not what the globe shows in them.
  for (const part of [scene.skyBox, scene.skyAtmosphere, scene.sun, scene.moon]) if (part) part.show = false;
  scene.msaaSamples = 1;
  scene.requestRenderMode = true;
  scene.maximumRenderTimeChange = Number.POSITIVE_INFINITY;
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(0, 0, 20_000_000) });
});
beforeEach(() => initWorldOverlay(viewer));
afterEach(() => destroyWorldOverlay());
afterAll(() => viewer.destroy());

test('a card shows where its thing is, answers to a click there, and goes with its source', async () => {
  setOverlayEntries('ships', [card, { ...card, title: 'the later of the same id wins' }]);
  const rect = await painted('ships', 'card');
  expect(rect).toMatchObject({ anchorX: expect.closeTo(WIDTH / 2, 0), anchorY: expect.closeTo(HEIGHT / 2, 0) });
  const [x, y] = [rect.x + rect.w / 2, rect.y + rect.h / 2];
  expect(hitTestWorldOverlay(x, y)).toMatchObject({ sourceId: 'ships', entryId: 'card', entry: { title: /later/ } });
  expect(hitTestWorldOverlay(x, y, { sourceId: 'aircraft' })).toBeNull();
  expect(hitTestWorldOverlay(x, rect.y - 30)).toBeNull();
  expect(hitTestWorldOverlay(Number.NaN, y)).toBeNull();
  expect(paintedPixels()).toBeGreaterThan(1000);

  setOverlaySourceVisible('ships', false);
  expect(hitTestWorldOverlay(x, y)).toBeNull();
  await eventually(paintedPixels).toBe(0);
  setOverlaySourceVisible('ships', true);
  await painted('ships', 'card');
  expect(clearOverlaySource('ships')).toBe(true);
  await eventually(paintedPixels).toBe(0);
  expect(clearOverlaySource('unknown')).toBe(false);
});

test('the card on top takes the click', async () => {
  setOverlayEntries('ships', [{ ...card, pinned: true }]);
  upsertOverlayEntry('tracked', { ...card, variant: 'tracked', position: center, edgeFade: 'none' });
  const rects = [await painted('ships', 'card'), await painted('tracked', 'card')];
  for (const [index, sourceId] of ['ships', 'tracked'].entries()) {
    const { x, y, w, h } = rects[index]!;
    expect(hitTestWorldOverlay(x + w / 2, y + h / 2)).toMatchObject({ sourceId });
  }
  expect(removeOverlayEntry('tracked', 'card')).toBe(true);
  expect(removeOverlayEntry('tracked', 'card')).toBe(false);
  expect(getOverlayPaintRect('tracked', 'card')).toBeNull();
});

test('the keyboard reaches what a pointer can', async () => {
  const activate = vi.fn();
  setOverlayEntries('ships', [
    { ...card, accessibilityLabel: 'Ship Nordic Aurora', activate },
    { ...card, id: 'mute' },
  ]);
  const list = document.getElementById('world-overlay-action-list')!;
  await eventually(() => [...list.children].map(({ textContent }) => textContent)).toEqual(['Ship Nordic Aurora']);
  const button = list.querySelector('button')!;
  const before = paintedPixels();
  button.focus();
  await eventually(paintedPixels).toBeGreaterThan(before);

  button.click();
  expect(activate).toHaveBeenCalledOnce();
  expect(document.getElementById('world-overlay-status')).toHaveTextContent('Focusing Ship Nordic Aurora');
  clearOverlaySource('ships');
  button.blur();
  await eventually(() => list.childElementCount).toBe(0);
});

test('cards keep clear of panels and marks that come and go', async () => {
  setOverlayEntries('ships', [card]);
  const free = await painted('ships', 'card');
  const panel = document.createElement('div');
  panel.id = 'title-bar';
  panel.style.cssText = `position: fixed; left: ${free.x}px; top: ${free.y}px; width: ${free.w}px; height: ${free.h}px`;
  document.body.append(panel);
  await eventually(() => getOverlayPaintRect('ships', 'card')?.y ?? 0).toBeGreaterThan(free.y + free.h);
  panel.remove();

  keepOverlayClear('mark', [{ x: 0, y: 0, w: WIDTH, h: HEIGHT }]);
  await eventually(() => getOverlayPaintRect('ships', 'card')).toBeNull();
  keepOverlayClear('mark', []);
  await painted('ships', 'card');
});

test('a painter of its own keeps its picture while it is skipped, and its failure stays with it', async () => {
  const failure = vi.spyOn(console, 'error').mockImplementation(() => {});
  let paints = 0;
  const lane = registerWorldOverlayPaintLane(
    'detection',
    ({ ctx }) => {
      paints += 1;
      ctx.fillRect(10, 10, 20, 20);
    },
    { id: 'brackets', active: true, target: 'detection', shouldPaint: () => paints === 0 },
  );
  registerWorldOverlayPaintLane(
    'selected',
    () => {
      throw new Error('broken');
    },
    { active: true },
  );
  setOverlayEntries('ships', [card]);
  await painted('ships', 'card');
  expect([paints, paintedPixels(lane.surface!)]).toEqual([1, 400]);
  expect(failure).toHaveBeenCalledOnce();
  failure.mockRestore();

  lane.setActive(false);
  await eventually(() => paintedPixels(lane.surface!)).toBe(0);
  registerWorldOverlayPaintLane('detection', () => {}, { id: 'brackets' });
  expect(lane.surface).toBeNull();
});

test('taken off the globe it leaves nothing behind, ignores its layers, and can be laid on again', async () => {
  setOverlayEntries('ships', [card]);
  destroyWorldOverlay();
  expect(document.querySelector('[id^=world-overlay]')).toBeNull();
  expect(() => setOverlayEntries('ships', 7 as unknown as [])).not.toThrow();
  expect(getWorldOverlayDiagnostics()).toMatchObject({ sourceCount: 0, paintedCount: 0 });

  initWorldOverlay(viewer);
  setOverlayEntries('ships', [card]);
  await painted('ships', 'card');
});

/** A globe drawn in software takes its time. */
function eventually<Value>(read: () => Value) {
  return expect.poll(read, { timeout: 10_000 });
}

async function painted(sourceId: string, entryId: string) {
  await eventually(() => getOverlayPaintRect(sourceId, entryId)).not.toBeNull();
  return getOverlayPaintRect(sourceId, entryId)!;
}

function paintedPixels(canvas = document.getElementById('world-overlay-canvas') as HTMLCanvasElement): number {
  const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
  let count = 0;
  for (let index = 3; index < data.length; index += 4) if (data[index]! > 0) count += 1;
  return count;
}
