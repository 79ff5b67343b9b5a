import { Cartesian3, Matrix4 } from '@cesium/engine';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { getKeyholeGeometry, setKeyholeShaded } from '../keyhole.ts';
import { DETECTION_STYLES } from '../labels/detectionStyles.ts';
import { rectIntersectsAny } from '../labels/labelKit.ts';
import type { OverlayFrameContext } from '../world/paintLanes.ts';
import type { DetectableObject } from './detectableObject.ts';
import { DetectionPainter } from './detectionPainter.ts';

beforeAll(() => {
  vi.stubGlobal('document', { documentElement: { dataset: {} } });
});
afterAll(() => {
  vi.unstubAllGlobals();
});

test('what shows a card gets no callout, and the others keep clear of the card', () => {
  const rect = { x: 510, y: 200, w: 200, h: 98 };
  const cards = [{ layerId: 'ships', sourceId: 'a', placement: { corner: 'above', rect } }];
  const alone = paint([ship('a', 500), ship('b', 540)]);
  const beside = paint([ship('a', 500), ship('b', 540)], { cards, cardCount: 1 });

  expect(alone.labeledKeys).toEqual(['ships:a', 'ships:b']);
  expect(rectIntersectsAny(rect, alone.calloutRects)).toBe(true);
  expect(beside.labeledKeys).toEqual(['ships:b']);
  expect(rectIntersectsAny(rect, beside.calloutRects)).toBe(false);
});

test('no callout covers what the user chose', () => {
  const bracket = { x: 472, y: 278, w: 56, h: 44 };
  const below = { ...ship('b', 480), position: new Cartesian3(480 / 500 - 1, -0.1, 0) };
  expect(rectIntersectsAny(bracket, paint([ship('a', 500), below]).calloutRects)).toBe(true);
  const { labeledKeys, calloutRects } = paint([{ ...ship('a', 500), skipLabel: true }, below]);
  expect([labeledKeys, rectIntersectsAny(bracket, calloutRects)]).toEqual([['ships:b'], false]);
});

test('the surface shows only while there are brackets on it', () => {
  expect(paint([]).display).toBe('none');
  expect(paint([ship('a', 500)]).display).toBe('');
  // These get a dark rim, which only the common canvas can show.
  expect(paint([{ ...ship('a', 500), tier: 'transit_bus' }]).display).toBe('none');
  expect(paint([{ ...ship('a', 500), skipLabel: true }]).display).toBe('none');
  // Beside the keyhole they are faint, and the scope's shade hides what they would mark.
  expect(paint([ship('a', 20)]).display).toBe('');
  setKeyholeShaded(true);
  onTestFinished(() => setKeyholeShaded(false));
  expect(paint([ship('a', 20)]).display).toBe('none');
});

test('where brackets would run into each other, a crowd has only those with a callout', () => {
  const shipsOf = (count: number) =>
    Array.from({ length: count }, (_, index) => ({ ...ship(`c${index}`, 400 + (200 * index) / count), id: '' }));
  const named = [ship('a', 420), ship('b', 580)];
  const alone = { ...ship('c', 700), id: '' };

  expect(paint([...shipsOf(1100), ...named, alone]).brackets.toSorted()).toEqual([420, 580, 700]);
  expect(paint([...shipsOf(40), ...named, alone]).brackets).toHaveLength(43);
});

test('a callout that went with the last object does not come back with the next one', () => {
  const [first, next] = [[ship('a', 500)], [ship('b', 540)]];
  expect(paintFrames([first, first]).calloutRects).toHaveLength(1);
  expect(paintFrames([first, first, [], next]).calloutRects).toEqual([]); // the new one fades in from nothing
});

/** In the middle of the window's height. */
function ship(id: string, x: number): DetectableObject {
  return { position: new Cartesian3(x / 500 - 1, 0, 0), sourceId: id, id, type: 'SEA' };
}

/** The second frame shows what the first one chose. */
function paint(objects: DetectableObject[], given: Partial<OverlayFrameContext> = {}) {
  return paintFrames([objects, objects], given);
}

/** Describes the last frame. */
function paintFrames(frames: DetectableObject[][], given: Partial<OverlayFrameContext> = {}) {
  let objects: DetectableObject[] = [];
  const painter = new DetectionPainter({
    viewer: { camera: { positionCartographic: { height: 10_000 } } } as never,
    layers: [{ id: 'ships', getDetectableObjects: () => objects }],
    view: { profile: 'DENSE', densityPct: 100, allocationStrategy: 'ELASTIC', style: DETECTION_STYLES._default },
    debug: false,
  });
  const surface = { style: { display: '' } };
  let moves: number[] = [];
  const ctx = {
    measureText: () => ({ width: 60 }),
    beginPath() {},
    moveTo: (x: number) => void moves.push(x),
    lineTo() {},
    stroke() {},
    fillRect() {},
  };
  const frame = {
    canvas: { dataset: {} },
    surface,
    ctx,
    width: 1000,
    height: 600,
    viewProjectionMatrix: Matrix4.IDENTITY,
    lens: { shrinkAt: () => 1 },
    cameraPosition: new Cartesian3(),
    occluder: { isPointVisible: () => true },
    keyhole: getKeyholeGeometry(1000, 600),
    uiRects: [],
    cards: [],
    cardCount: 0,
    ...given,
  } as unknown as OverlayFrameContext;
  for (const [index, shown] of frames.entries()) {
    objects = shown;
    moves = [];
    painter.paintDetectionLane(Object.assign(frame, { timestamp: 1000 + 400 * index }));
  }
  const { labeledKeys, calloutRects } = painter.readDiagnostics()!;
  // Each begins at its left edge, 11 px from its middle, and has four corners.
  const brackets = moves.filter((_, index) => index % 4 === 0).map((x) => Math.round(x + 11));
  return { labeledKeys: labeledKeys.toSorted(), calloutRects, display: surface.style.display, brackets };
}
