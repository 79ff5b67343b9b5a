/** The marks of photographs. A wedge opens upwards, and is turned to where the camera looked. */

import {
  type Billboard,
  BillboardCollection,
  BlendOption,
  Cartesian3,
  HeightReference,
  type Scene,
} from '@cesium/engine';
import { type LatLon, radians } from '../../../../../contract/geo.ts';
import type { SpriteOrder } from '../../../../overlay/sprites/spriteOrder.ts';
import { createHorizonCuller } from './horizonCuller.ts';

export function drawImageConeSprite({ color, pano }: { color: string; pano: boolean }): HTMLCanvasElement {
  const size = 32;
  const context = centredContext(size, color);
  if (pano) strokeSpriteCircle(context, 0.4 * size, 0.09 * size, 0.5);
  else fillViewWedge(context, 0.46 * size, 0.62, 0.42);
  fillSpriteCircle(context, 0.16 * size, 'rgba(10,10,15,0.85)', 0.05 * size);
  return context.canvas;
}

export function drawPositionSprite(): HTMLCanvasElement {
  const size = 44;
  const context = centredContext(size, '#ffb300');
  fillViewWedge(context, 0.48 * size, 0.55, 0.55);
  strokeSpriteCircle(context, 0.3 * size, 1.5, 0.8);
  fillSpriteCircle(context, 0.2 * size, '#0a0a0f', 2);
  return context.canvas;
}

export type CompassSprites = ReturnType<typeof createCompassSprites>;

/** Billboards on the ground whose top points north, drawn over everything but the Earth. */
export function createCompassSprites(scene: Scene, order: SpriteOrder, key: string) {
  // Among opaque sprites the first drawn would win, and the cones would cover the position marker.
  const collection: BillboardCollection = scene.primitives.add(
    new BillboardCollection({ scene, blendOption: BlendOption.TRANSLUCENT }),
  );
  const culler = createHorizonCuller(scene, collection);
  order.registerSpriteCollection(key, collection);
  return {
    collection,
    cull: culler.update,
    add(options: Omit<Billboard.ConstructorOptions, 'position'>): Billboard {
      return collection.add({
        position: Cartesian3.ZERO,
        alignedAxis: Cartesian3.UNIT_Z,
        disableDepthTestDistance: Number.POSITIVE_INFINITY,
        ...options,
      });
    },
    clear(): void {
      collection.removeAll();
      culler.stop();
    },
    destroy(): void {
      culler.stop();
      order.unregisterSpriteCollection(key, collection);
      scene.primitives.remove(collection);
    },
  };
}

/** Without a height the sprite clings to the ground. */
export function placeSprite(
  sprite: Billboard,
  { lon, lat }: LatLon,
  heightM: number | undefined,
  bearing: number,
): void {
  sprite.position = Cartesian3.fromDegrees(lon, lat, heightM);
  sprite.heightReference = heightM === undefined ? HeightReference.CLAMP_TO_GROUND : HeightReference.NONE;
  sprite.rotation = -radians(bearing);
}

function centredContext(size: number, color: string): CanvasRenderingContext2D {
  const context = Object.assign(document.createElement('canvas'), { width: size, height: size }).getContext('2d')!;
  context.translate(size / 2, size / 2);
  return Object.assign(context, { fillStyle: color, strokeStyle: color });
}

function fillViewWedge(context: CanvasRenderingContext2D, radius: number, halfAngle: number, opacity: number): void {
  context.globalAlpha = opacity;
  context.beginPath();
  context.moveTo(0, 0);
  context.arc(0, 0, radius, -Math.PI / 2 - halfAngle, -Math.PI / 2 + halfAngle);
  context.fill();
}

function strokeSpriteCircle(context: CanvasRenderingContext2D, radius: number, width: number, opacity: number): void {
  context.globalAlpha = opacity;
  context.lineWidth = width;
  context.beginPath();
  context.arc(0, 0, radius, 0, 2 * Math.PI);
  context.stroke();
}

function fillSpriteCircle(context: CanvasRenderingContext2D, radius: number, outline: string, width: number): void {
  context.strokeStyle = outline;
  strokeSpriteCircle(context, radius, width, 1);
  context.fill();
  context.stroke();
}
