import { Cartesian3, Math as CesiumMath, Matrix4, PerspectiveFrustum } from '@cesium/engine';
import { expect, test } from 'vitest';
import { getKeyholeGeometry } from '../keyhole.ts';
import { StyleLens } from '../styleLens.ts';
import type { WorldOverlayEntry, WorldOverlaySourceOptions } from '../worldOverlayEntry.ts';
import { Arrangement } from './arrangement.ts';
import { TextWidths } from './cardLayout.ts';
import { Horizon } from './horizon.ts';
import type { OccluderRect } from './occluders.ts';
import type { OverlayLabel, OverlayView } from './overlayLabel.ts';
import { OverlaySource } from './overlaySource.ts';

const FRAME_MS = 16;
const WIDTH = 1440;
const HEIGHT = 900;

test('a crowd of thousands on a turning globe neither overlaps, jumps nor flickers', () => {
  const overlay = createOverlay();
  overlay.publish(
    'flights',
    crowd(3000, (index) => ({ variant: 'track', priority: index % 5 })),
    { moving: true },
  );
  overlay.publish(
    'vessels',
    crowd(1500, () => ({ variant: 'card', details: ['14 kn'], anchorDot: true })),
  );
  overlay.publish(
    'quakes',
    crowd(500, (index) => ({ priority: index % 9 })),
    { collisionCapacity: 30 },
  );
  const chosen = { id: 'chosen', position: Cartesian3.fromDegrees(10, 48), selected: true, title: 'NRD417' };
  overlay.publish('chosen', [chosen]);

  let before = new Map<string, Shown>();
  const leftAt = new Map<string, number>();
  for (let frame = 0; frame < 300; frame += 1) {
    overlay.look({ lon: frame * 0.1, lat: 40 });
    const shown = overlay.frame();
    expect(shown.get('chosen\0chosen')).toMatchObject({ alpha: 1 });
    expect(overlapping([...shown.values()])).toEqual([]);
    for (const [key, label] of shown) {
      const last = before.get(key);
      if (last) expect(label.side, key).toBe(last.side);
      else
        expect(frame - (leftAt.get(key) ?? Number.NEGATIVE_INFINITY), `frames until ${key} is back`).toBeGreaterThan(
          60,
        );
    }
    for (const key of before.keys()) if (!shown.has(key)) leftAt.set(key, frame);
    before = shown;
  }
  expect(before.size).toBeGreaterThan(40);
});

test('with a still camera nothing changes when layers publish the same again', () => {
  const overlay = createOverlay();
  const flights = crowd(3000, (index) => ({ variant: 'track', priority: index % 5 }));
  const quakes = crowd(500, (index) => ({ priority: index % 9 }));
  const publish = () => {
    overlay.publish('flights', flights, { moving: true });
    overlay.publish('quakes', quakes);
  };
  publish();
  for (let lon = 0; lon < 20; lon += 0.2) {
    overlay.look({ lon });
    overlay.frame();
  }
  // Labels that gave way to others return for a while.
  for (let frame = 0; frame < 400; frame += 1) overlay.frame();

  const settled = overlay.frame();
  expect(settled.size).toBeGreaterThan(40);
  for (let refresh = 0; refresh < 10; refresh += 1) {
    publish();
    expect(overlay.frame()).toEqual(settled);
  }
});

test('what was chosen shows over the crowd, clear of panels and of each other', () => {
  const overlay = createOverlay();
  const position = Cartesian3.fromDegrees(0, 0);
  const panel = { x: 600, y: 200, w: 240, h: 240, hard: true };
  overlay.occluders.push(panel);
  overlay.publish(
    'crowd',
    crowd(2000, () => ({})),
  );
  overlay.publish('chosen', [
    { id: 'tracked', variant: 'tracked', position, title: 'NRD417', priority: 9 },
    { id: 'pinned', pinned: true, position, title: 'NORDIC AURORA' },
    { id: 'behind the Earth', pinned: true, position: Cartesian3.fromDegrees(180, 0) },
  ]);
  overlay.look({});
  for (let frame = 0; frame < 20; frame += 1) overlay.frame();

  const shown = overlay.frame();
  expect([...shown.keys()].filter((key) => key.startsWith('chosen'))).toEqual(['chosen\0pinned', 'chosen\0tracked']);
  expect(shown.size).toBeGreaterThan(20);
  expect(overlapping([...shown.values(), { side: '', alpha: 1, rect: panel }])).toEqual([]);
});

test('a chosen label returns to the side that its layer asks for once a panel there has gone', () => {
  const overlay = createOverlay();
  const position = Cartesian3.fromDegrees(0, 0);
  overlay.publish('chosen', [{ id: 'camera', selected: true, verticalOnly: true, placement: 'above', position }]);
  const sides = [[{ x: 0, y: 0, w: WIDTH, h: HEIGHT / 2, hard: true }], []].map((panels) => {
    overlay.occluders.splice(0, Number.POSITIVE_INFINITY, ...panels);
    overlay.look({});
    return overlay.frame().get('chosen\0camera')?.side;
  });
  expect(sides).toEqual(['below', 'above']);
});

test('a source shows no more than it may, and pictures only once they have arrived', () => {
  const overlay = createOverlay();
  const image = { frame: null as CanvasImageSource | null, stamp: 0 };
  overlay.publish(
    'limited',
    crowd(500, () => ({})),
    { maxVisible: 7 },
  );
  overlay.publish('cameras', [
    { id: 'camera', variant: 'thumbnail', requireImage: true, image, position: Cartesian3.fromDegrees(0, 10) },
  ]);
  overlay.look({});
  expect(overlay.frame().size).toBe(7);

  image.frame = {} as CanvasImageSource;
  image.stamp = 1;
  overlay.publish('limited', []);
  overlay.frame();
  expect([...overlay.frame().keys()]).toContain('cameras\0camera');
});

interface Shown {
  side: string;
  alpha: number;
  rect: { x: number; y: number; w: number; h: number };
}

/** An overlay without a page: what layers publish, a camera to move, and one frame at a time. */
function createOverlay() {
  const arrangement = new Arrangement();
  const sources = new Map<string, OverlaySource>();
  const occluders: OccluderRect[] = [];
  const context = { font: '', measureText: (text: string) => ({ width: 6 * text.length }) };
  const view: OverlayView = {
    width: WIDTH,
    height: HEIGHT,
    lens: new StyleLens(),
    matrix: [],
    camera: Cartesian3.ZERO,
    cameraHeightM: 0,
    horizon: new Horizon(),
    keyhole: getKeyholeGeometry(WIDTH, HEIGHT),
    widths: new TextWidths(context as unknown as CanvasRenderingContext2D),
    fontRevision: 0,
  };
  const frustum = new PerspectiveFrustum({
    fov: CesiumMath.PI_OVER_THREE,
    aspectRatio: WIDTH / HEIGHT,
    near: 1,
    far: 1e9,
  });
  let now = 0;
  let solve = true;
  let cameraMoving = false;
  let wasMoving = false;

  return {
    arrangement,
    occluders,
    publish(id: string, entries: readonly WorldOverlayEntry[], options: WorldOverlaySourceOptions = {}) {
      const source = sources.get(id) ?? new OverlaySource(id, (entry, last) => arrangement.notePublished(entry, last));
      sources.set(id, source);
      source.configure(options);
      source.replace(entries);
      solve = true;
    },
    look({ lon = 0, lat = 0, heightM = 15e6 }) {
      const position = Cartesian3.fromDegrees(lon, lat, heightM);
      const towards = Cartesian3.normalize(Cartesian3.negate(position, new Cartesian3()), new Cartesian3());
      const right = Cartesian3.normalize(
        Cartesian3.cross(towards, Cartesian3.UNIT_Z, new Cartesian3()),
        new Cartesian3(),
      );
      const up = Cartesian3.cross(right, towards, new Cartesian3());
      const viewMatrix = Matrix4.computeView(position, towards, up, right, new Matrix4());
      view.matrix = Matrix4.toArray(Matrix4.multiply(frustum.projectionMatrix, viewMatrix, new Matrix4()));
      view.camera = position;
      view.cameraHeightM = heightM;
      view.horizon.setCamera(position);
      cameraMoving = true;
    },
    frame(): Map<string, Shown> {
      now += FRAME_MS;
      const cameRest = wasMoving && !cameraMoving;
      arrangement.arrange({ sources, view, occluders, now, solve: solve || cameRest, cameraMoving });
      solve = now >= arrangement.nextReturnAt;
      wasMoving = cameraMoving;
      cameraMoving = false;
      return new Map(arrangement.shown.slice(0, arrangement.count).map((label) => [label.key, shownAs(label)]));
    },
  };
}

function shownAs({ placement, paintAlpha }: OverlayLabel): Shown {
  return { side: placement!.corner, alpha: paintAlpha, rect: { ...placement!.box } };
}

function overlapping(labels: readonly Shown[]): [Shown, Shown][] {
  return labels.flatMap((a, index) =>
    labels
      .slice(index + 1)
      .filter(
        ({ rect }) =>
          rect.x < a.rect.x + a.rect.w &&
          a.rect.x < rect.x + rect.w &&
          rect.y < a.rect.y + a.rect.h &&
          a.rect.y < rect.y + rect.h,
      )
      .map((b): [Shown, Shown] => [a, b]),
  );
}

/** Spread evenly over the Earth, and always in the same way. */
function crowd(count: number, describe: (index: number) => Partial<WorldOverlayEntry>): WorldOverlayEntry[] {
  return Array.from({ length: count }, (_, index) => ({
    id: String(index),
    position: Cartesian3.fromRadians(2.39996 * index, Math.asin((2 * index + 1) / count - 1)),
    title: `NORDIC ${index}`,
    ...describe(index),
  }));
}
