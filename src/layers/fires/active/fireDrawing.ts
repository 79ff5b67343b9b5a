import { type Billboard, BillboardCollection, Cartesian3, Color, CustomDataSource, Rectangle } from '@cesium/engine';
import type { LayerServices } from '../../../data/layerServices.ts';
import { showDataSource } from '../../../data/showDataSource.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { Lifetime } from '../../../lib/lifetime.ts';
import { cameraHorizonOccluder } from '../../../overlay/sprites/spritePass.ts';
import type { FireDetection } from './fireDetections.ts';
import { type FireCell, heatScore } from './fireIndex.ts';
import {
  type ColorStop,
  detectionColorStop,
  FIRMS_COLOR_STOPS,
  frpPixelSize,
  glowSprite,
  heatColor,
} from './fireLook.ts';

export const FIRMS_LAYER_ID = 'local-firms';
export const FIRMS_OVERLAY_SOURCE_ID = 'firms';

/** Something that is drawn and may get a card. */
export type FireMark = { readonly position: Cartesian3; readonly stop: ColorStop } & (
  | { readonly fire: FireDetection }
  | { readonly cell: FireCell }
);

/** Either cells or sprites on the globe, for as long as the lifetime lasts. */
export function createFireDrawing(
  viewer: GlobeViewer,
  { render, sprites }: Pick<LayerServices, 'render' | 'sprites'>,
  lifetime: Lifetime,
) {
  const cells = new CustomDataSource(FIRMS_LAYER_ID);
  const billboards: BillboardCollection = viewer.scene.primitives.add(new BillboardCollection());
  const bySpriteId = new Map<string, { fire: FireDetection; sprite: Billboard }>();
  sprites.registerSpriteCollection(FIRMS_OVERLAY_SOURCE_ID, billboards);
  sprites.restoreSpriteOrder(viewer);
  lifetime.add(showDataSource(viewer, cells, render));
  lifetime.add(() => {
    sprites.unregisterSpriteCollection(FIRMS_OVERLAY_SOURCE_ID, billboards);
    if (!viewer.isDestroyed()) viewer.scene.primitives.remove(billboards);
  });

  /** Cells that stay keep their entity: one that is made anew vanishes until the engine has built it. */
  function drawCells(wanted: readonly FireCell[], gridDegrees: number): FireMark[] {
    const top = Math.max(1, wanted[0] ? heatScore(wanted[0]) : 0);
    const gone = new Set(cells.entities.values.map(({ id }) => id));
    cells.entities.suspendEvents();
    const marks = wanted.map((cell) => {
      const { latCell, lonCell } = cell;
      const strength = Math.sqrt(heatScore(cell) / top);
      const [stop, alpha] = [heatColor(strength), Math.round(255 * (0.16 + 0.5 * strength))];
      const id = ['firms-cell', gridDegrees, latCell, lonCell, stop, alpha].join(':');
      if (!gone.delete(id)) {
        const [red, green, blue] = FIRMS_COLOR_STOPS[stop];
        const coordinates = Rectangle.fromDegrees(lonCell, latCell, lonCell + gridDegrees, latCell + gridDegrees);
        cells.entities.add({ id, rectangle: { coordinates, material: Color.fromBytes(red, green, blue, alpha) } });
      }
      return { cell, stop, position: Cartesian3.fromDegrees(lonCell + gridDegrees / 2, latCell + gridDegrees / 2) };
    });
    for (const id of gone) cells.entities.removeById(id);
    cells.entities.resumeEvents();
    return marks;
  }

  /** The strongest come first, and lie on top where fires overlap. */
  function drawSprites(fires: readonly FireDetection[], positionOf: (fire: FireDetection) => Cartesian3): FireMark[] {
    billboards.removeAll();
    bySpriteId.clear();
    const marks = fires.map((fire) => ({ fire, position: positionOf(fire), stop: detectionColorStop(fire) }));
    for (const { fire, position, stop } of marks.toReversed()) {
      const [id, image] = [`firms-${fire.index}`, glowSprite(stop, frpPixelSize(fire.frp))];
      bySpriteId.set(id, {
        fire,
        sprite: billboards.add({ id, position, image, disableDepthTestDistance: Number.POSITIVE_INFINITY }),
      });
    }
    refreshHorizonCulling();
    render.governorRequestRender('firms');
    return marks;
  }

  /** Sprites are never hidden by depth, so they would shine through the Earth. */
  function refreshHorizonCulling(): void {
    const horizon = cameraHorizonOccluder(viewer.camera);
    for (const { sprite } of bySpriteId.values()) sprite.show = horizon.isPointVisible(sprite.position);
  }

  return { drawCells, drawSprites, refreshHorizonCulling, fireOfSprite: (id: string) => bySpriteId.get(id)?.fire };
}
