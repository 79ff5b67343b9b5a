import { type BillboardCollection, BlendOption, type PointPrimitiveCollection } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';

/**
 * The engine draws collections in the order in which they were added. Here layers register theirs, so that aircraft lie
 * over ships, ships over routes, and the followed aircraft over all, whatever was switched on first.
 */

type SpriteCollection = BillboardCollection | PointPrimitiveCollection;

/** From the bottom to the top. */
const SPRITE_LAYER_ORDER = Object.freeze([
  'cctv',
  'firms',
  'bikeshare',
  'transit',
  'transit-motion',
  'directions',
  'ais',
  'military',
  'flights',
  'followed',
] as const);

const collections = new Map<string, SpriteCollection>();

/** Replaces an earlier collection of the same id. Ids outside the order are kept, and left where they are. */
export function registerSpriteCollection(id: string, collection: SpriteCollection | null | undefined): void {
  if (!id || !collection) return;
  collections.set(id, collection);
  // Sprites that terrain never hides all lie at one depth, where the engine would otherwise let the first drawn win.
  if (isOrdered(id)) collection.blendOption = BlendOption.TRANSLUCENT;
}

/** With the layer's own collection given, a newer one under the same id stays. */
function unregisterSpriteCollection(id: string, collection?: SpriteCollection | null): void {
  if (!collection || collections.get(id) === collection) collections.delete(id);
}

/** Call it after adding a collection to the scene. */
export function restoreSpriteOrder(viewer: GlobeViewer | null | undefined): void {
  if (!viewer || viewer.isDestroyed()) return;
  const { primitives } = viewer.scene;
  for (const id of SPRITE_LAYER_ORDER) {
    const collection = collections.get(id);
    if (collection && !collection.isDestroyed() && primitives.contains(collection)) primitives.raiseToTop(collection);
  }
}

/** @public */
export function restoreSpriteOrderOnEnable(
  layerId: string,
  viewer: GlobeViewer | null | undefined,
  restore = restoreSpriteOrder,
): void {
  if (isOrdered(layerId)) restore(viewer);
}

function isOrdered(id: string): boolean {
  return (SPRITE_LAYER_ORDER as readonly string[]).includes(id);
}

/** What layers are handed. */
export const spriteOrder = Object.freeze({
  registerSpriteCollection,
  unregisterSpriteCollection,
  restoreSpriteOrder,
});

export type SpriteOrder = typeof spriteOrder;
