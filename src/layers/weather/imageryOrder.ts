import type { ImageryLayer, ImageryLayerCollection } from '@cesium/engine';

/** From the bottom to the top. */
export const IMAGERY_PRIORITIES = { wind: 0, clouds: 1, 'clouds-regional': 1, radar: 2, lightning: 3 } as const;

const priorities = new WeakMap<ImageryLayer, number>();

/**
 * Adds a layer above the base map and above all weather of the same or a lower priority. It goes straight to its
 * place: the engine loads a layer anew when it is moved, which would make the others flash at every frame.
 */
export function orderImageryLayers(collection: ImageryLayerCollection, layer: ImageryLayer, priority: number): void {
  priorities.set(layer, priority);
  let index = 0;
  while (index < collection.length && (priorities.get(collection.get(index)) ?? -1) <= priority) index++;
  collection.add(layer, index);
}

export function discardImageryLayer(collection: ImageryLayerCollection | null, layer: ImageryLayer): void {
  if (collection && !collection.isDestroyed()) collection.remove(layer, true);
  if (!layer.isDestroyed()) layer.destroy();
}
