import type { Cesium3DTileset, Globe } from '@cesium/engine';

/** Whether the last frame held any piece of this ground. The engine's own events tell of loading, not of drawing. */
export function hasDrawnTiles(ground: Pick<Globe | Cesium3DTileset, 'tilesLoaded'>): boolean {
  const { _surface, _selectedTiles } = ground as unknown as {
    _surface?: { _tilesToRender: unknown[] };
    _selectedTiles?: unknown[];
  };
  return (_surface?._tilesToRender ?? _selectedTiles ?? []).length > 0;
}

/** Loads every tile of the globe again. The engine never asks twice for terrain that failed, and leaves it coarse. */
export function reloadGlobeTiles(globe: Globe): void {
  (globe as unknown as { _surface: { invalidateAllTiles(): void } })._surface.invalidateAllTiles();
}
