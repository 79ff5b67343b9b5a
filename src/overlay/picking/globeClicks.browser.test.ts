import { BillboardCollection, Cartesian2, Cartesian3, HeightReference, Rectangle } from '@cesium/engine';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { createTestGlobe } from '../../engine/testing/testGlobe.ts';
import { registerSpriteCollection, restoreSpriteOrder } from '../sprites/spriteOrder.ts';
import { createTrail } from '../sprites/trails.ts';
import { destroyWorldOverlay, getOverlayPaintRect, initWorldOverlay, worldOverlayHost } from '../world/worldOverlay.ts';
import { type GlobeClick, listenForGlobeClicks } from './globeClicks.ts';
import { claimPointer, releasePointer } from './pointerOwnership.ts';

// Frames drawn without a graphics card can take long.
vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

let viewer: GlobeViewer;
const heard: string[] = [];
const cleanups: (() => void)[] = [];

const meeting = Cartesian3.fromDegrees(10, 50, 0);
const loneShip = Cartesian3.fromDegrees(12, 50, 0);

beforeAll(async () => {
  viewer = createTestGlobe({ width: 600, height: 400 });
  viewer.camera.setView({ destination: Cartesian3.fromDegrees(10, 50, 1_000_000) });
  initWorldOverlay(viewer);

  // Aircraft come first, and yet they have to lie on top.
  addSprites('flights', [['plane', meeting]]);
  addSprites('ais', [
    ['ship', meeting],
    ['lone ship', loneShip],
  ]);
  restoreSpriteOrder(viewer);
  // Something that nobody claims lies below everything, as the photorealistic ground does.
  viewer.entities.add({
    rectangle: { coordinates: Rectangle.fromDegrees(0, 45, 20, 55), height: 0, heightReference: HeightReference.NONE },
  });
  await vi.waitFor(() => expect(viewer.dataSourceDisplay.ready).toBe(true));
  await frame();
});

afterEach(() => {
  while (cleanups.length) cleanups.pop()!();
  heard.length = 0;
});

afterAll(() => {
  destroyWorldOverlay();
  viewer.destroy();
});

function addSprites(layerId: string, sprites: [id: string, position: Cartesian3][]): void {
  const collection = viewer.scene.primitives.add(new BillboardCollection());
  const image = document.createElement('canvas');
  image.width = image.height = 16;
  image.getContext('2d')!.fillRect(0, 0, 16, 16);
  for (const [id, position] of sprites)
    collection.add({ id, position, image, disableDepthTestDistance: Number.POSITIVE_INFINITY });
  registerSpriteCollection(layerId, collection);
}

function frame(): Promise<void> {
  return new Promise((resolve) => {
    const remove = viewer.scene.postRender.addEventListener(() => {
      remove();
      resolve();
    });
    viewer.scene.requestRender();
  });
}

function listen(layerId: string, ids: string[], options: { cardSources?: string[] } = {}): void {
  const note = (kind: string) => (click: GlobeClick) => heard.push([layerId, kind, click.id].filter(Boolean).join(' '));
  const owns = (id: string) => ids.includes(id);
  cleanups.push(
    listenForGlobeClicks(viewer, { layerId, owns, onClick: note('hit'), onGroundClick: note('ground'), ...options }),
  );
}

function listenAll(): void {
  listen('flights', ['plane']);
  listen('ais', ['ship', 'lone ship'], { cardSources: ['ship-cards'] });
}

function clickAt({ x, y }: { x: number; y: number }, pointerType = 'mouse'): void {
  const { canvas } = viewer.scene;
  const { left, top } = canvas.getBoundingClientRect();
  const options = { clientX: left + x, clientY: top + y, pointerType, pointerId: 1, button: 0, bubbles: true };
  vi.spyOn(canvas, 'setPointerCapture').mockReturnValue();
  for (const type of ['pointerdown', 'pointerup']) canvas.dispatchEvent(new PointerEvent(type, options));
}

function onScreen(place: Cartesian3, dx = 0): Cartesian2 {
  const point = viewer.scene.cartesianToCanvasCoordinates(place)!;
  return new Cartesian2(point.x + dx, point.y);
}

test('reaches the layer whose thing is on top, and nobody else', () => {
  listenAll();
  clickAt(onScreen(meeting));
  expect(heard).toEqual(['flights hit plane']);
  clickAt(onScreen(loneShip));
  expect(heard).toEqual(['flights hit plane', 'ais hit lone ship']);
});

test('finds an icon near a fingertip, but not near a mouse', () => {
  listenAll();
  clickAt(onScreen(loneShip, 18), 'touch');
  expect(heard).toEqual(['ais hit lone ship']);
  clickAt(onScreen(loneShip, 18));
  expect(heard.slice(1)).toEqual(['flights ground', 'ais ground']);
});

test('gives a click on a card to the layer of the card, whatever lies below', async () => {
  worldOverlayHost.setEntries('ship-cards', [
    { id: 'card', position: meeting, variant: 'card', title: 'A ship with a long name', interactive: true },
  ]);
  cleanups.push(() => worldOverlayHost.clearSource('ship-cards'));
  const rect = await vi.waitFor(async () => {
    await frame();
    return getOverlayPaintRect('ship-cards', 'card') ?? expect.fail('no card yet');
  }, 5_000);
  // An aircraft right behind the card.
  const { ellipsoid } = viewer.scene;
  const behind = viewer.camera.pickEllipsoid(new Cartesian2(rect.x + rect.w / 2, rect.y + rect.h / 2), ellipsoid)!;
  addSprites('flights', [['plane', behind]]);
  await frame();
  listenAll();
  clickAt(onScreen(behind));
  expect(heard).toEqual(['ais hit card']);
});

test('lets a trail neither end a selection nor hide its contact', async () => {
  const trail = createTrail(viewer, { color: '#ffb800' });
  cleanups.push(() => trail.destroy());
  trail.setPositions([loneShip, Cartesian3.fromDegrees(12, 52, 0)]);
  await frame();
  listenAll();
  clickAt(onScreen(Cartesian3.fromDegrees(12, 51, 0)));
  expect(heard).toEqual([]);
  clickAt(onScreen(loneShip, 12), 'touch');
  expect(heard).toEqual(['ais hit lone ship']);
});

test('stays silent while a tool holds the pointer', () => {
  listenAll();
  const lease = claimPointer('draw');
  clickAt(onScreen(meeting));
  expect(heard).toEqual([]);
  releasePointer(lease);
  clickAt(onScreen(meeting));
  expect(heard).toEqual(['flights hit plane']);
});
