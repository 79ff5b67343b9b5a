import type { Cesium3DTileset, ImageryLayerCollection } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';

/** Where imagery can be draped with the map that is on show. */
export type ImageryHost =
  | { readonly kind: 'globe' | 'tileset'; readonly collection: ImageryLayerCollection }
  | { readonly kind: 'none'; readonly collection: null };

const IMAGERY_HOST_HIDDEN_TEXT = 'Hidden by this map source · choose a globe map';

export function resolveImageryHost({
  viewer,
  tileset,
}: {
  viewer: GlobeViewer;
  tileset?: Cesium3DTileset | null;
}): ImageryHost {
  if (viewer.scene.globe.show) return { kind: 'globe', collection: viewer.imageryLayers };
  if (tileset?.imageryLayers) return { kind: 'tileset', collection: tileset.imageryLayers };
  return { kind: 'none', collection: null };
}

export function imageryHostError({ kind }: ImageryHost): string | null {
  return kind === 'none' ? IMAGERY_HOST_HIDDEN_TEXT : null;
}
