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

/** Lets imagery be taken off the globe at any moment. The engine is at a loss in two of them. */
export function mendImageryRemoval({ globe, imageryLayers }: Scene): void {
  // Pictures that wait to be reprojected would be kept for good.
  imageryLayers.layerRemoved.addEventListener((layer: ImageryLayer) => {
    (layer as unknown as { cancelReprojections(): void }).cancelReprojections();
  });

  // To see what a click meets, the ground of the last frame is drawn again, with pictures that have gone since.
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
