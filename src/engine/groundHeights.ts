import type { Scene } from '@cesium/engine';

interface GroundTile {
  readonly parent?: GroundTile;
  readonly data?: { readonly terrainData?: { wasCreatedByUpsampling(): boolean } };
}

interface UntypedGround {
  /** Newly drawn tiles, on which things are to find their height. */
  readonly _tileToUpdateHeights: GroundTile[];
  endFrame(frameState: unknown): void;
}

/**
 * Puts things that cling to the ground at its true height. The engine passes over tiles that were cut out of a coarser
 * one, as that has told the height already. But when the camera comes straight from far away, the coarser one was never
 * drawn, and things stay kilometres below the ground.
 */
export function mendGroundHeights({ globe }: Scene): void {
  const ground = (globe as unknown as { _surface: UntypedGround })._surface;
  const { endFrame } = ground;
  ground.endFrame = function (frameState) {
    const tiles = this._tileToUpdateHeights;
    for (let index = tiles.length - 1; index >= 0; index--) {
      const tile = measuredTile(tiles[index]!);
      if (tile && !tiles.includes(tile)) tiles.push(tile);
    }
    endFrame.call(this, frameState);
  };
}

/** The tile whose heights were not taken from a coarser one. */
function measuredTile(tile: GroundTile): GroundTile | undefined {
  let at: GroundTile | undefined = tile;
  while (at?.data?.terrainData?.wasCreatedByUpsampling()) at = at.parent;
  return at;
}
