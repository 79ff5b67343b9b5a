import type { ImageryLayer, Scene } from '@cesium/engine';

interface Texture {
  isDestroyed(): boolean;
}

interface FrameState {
  readonly context: { readonly defaultTexture: Texture };
}

interface UntypedGround {
  readonly _usedDrawCommands: number;
  readonly _uniformMaps: readonly { readonly properties: { readonly dayTextures: Texture[] } }[];
  updateForPick(frameState: FrameState): void;
}

/** Makes it safe to remove an imagery layer at any moment, by working around two faults of the engine. */
export function mendImageryRemoval({ globe, imageryLayers }: Scene): void {
  // Images that wait to be reprojected would never be released.
  imageryLayers.layerRemoved.addEventListener((layer: ImageryLayer) => {
    (layer as unknown as { cancelReprojections(): void }).cancelReprojections();
  });

  // Picking redraws the last frame's ground, which may still refer to imagery that was removed since.
  const { tileProvider } = (globe as unknown as { _surface: { tileProvider: UntypedGround } })._surface;
  const { updateForPick } = tileProvider;
  tileProvider.updateForPick = function (frameState) {
    for (let i = 0; i < this._usedDrawCommands; i++) {
      const { dayTextures } = this._uniformMaps[i]!.properties;
      for (let j = 0; j < dayTextures.length; j++) {
        if (dayTextures[j]!.isDestroyed()) dayTextures[j] = frameState.context.defaultTexture;
      }
    }
    updateForPick.call(this, frameState);
  };
}
