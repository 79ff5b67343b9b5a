import {
  type BoundingSphere,
  Cartesian2,
  Cartesian3,
  Cartographic,
  type Cesium3DTileset,
  PerspectiveFrustum,
  Rectangle,
  type Scene,
} from '@cesium/engine';
import { pickViewMiddle } from './viewMiddle.ts';

interface UntypedGlobe {
  readonly _surface: {
    readonly _tilesToRender: readonly {
      readonly rectangle: Rectangle;
      readonly data?: { readonly imagery: readonly { readonly readyImagery?: Picture }[] };
    }[];
  };
}

interface Picture {
  readonly rectangle: Rectangle;
  readonly imageryLayer: { readonly show: boolean; readonly alpha: number };
}

interface UntypedTileset {
  readonly _selectedTiles: readonly { readonly boundingSphere: BoundingSphere; readonly _screenSpaceError: number }[];
}

/** Where the map's pixels are wider than that on the screen, there is nothing to see yet. */
export const TOO_COARSE_PX = 12;
const EARTH_RADIUS_M = 6_378_137;
const PICTURE_PX = 256;

/** The ground in the middle of the view, or at the lower edge if the sky is there; undefined where that shows the sky, too. */
export function pickGroundInView(scene: Scene): Cartesian3 | undefined {
  const { clientWidth, clientHeight } = scene.canvas;
  return pickViewMiddle(scene) ?? scene.camera.pickEllipsoid(new Cartesian2(clientWidth / 2, clientHeight - 1));
}

/**
 * How coarse the map is there: how many pixels of the screen one of its own is wide. Some 1 or 2 where all has come, more
 * where coarser tiles stand in, and infinite without any. Of the 3D tiles when they are given.
 */
export function mapPixelWidth(scene: Scene, tileset?: Cesium3DTileset | null): number {
  const { globe, camera, canvas } = scene;
  const place = pickGroundInView(scene);
  if (!place) return Number.POSITIVE_INFINITY;
  if (tileset) return errorAt(place, tileset);
  const { frustum } = camera;
  const fieldOfView = frustum instanceof PerspectiveFrustum ? frustum.fovy! : 1;
  const screenPixelM =
    (Cartesian3.distance(camera.positionWC, place) * 2 * Math.tan(fieldOfView / 2)) / canvas.clientHeight;
  return pixelHeightAt(Cartographic.fromCartesian(place), globe as unknown as UntypedGlobe) / screenPixelM;
}

/** In metres on the ground, of the finest picture. */
function pixelHeightAt(place: Cartographic, { _surface }: UntypedGlobe): number {
  let finest = Number.POSITIVE_INFINITY;
  for (const { rectangle, data } of _surface._tilesToRender) {
    if (!data || !Rectangle.contains(rectangle, place)) continue;
    for (const { readyImagery: picture } of data.imagery) {
      if (!picture?.imageryLayer.show || picture.imageryLayer.alpha === 0) continue;
      if (Rectangle.contains(picture.rectangle, place)) finest = Math.min(finest, picture.rectangle.height);
    }
  }
  return (finest * EARTH_RADIUS_M) / PICTURE_PX;
}

/** How many times coarser the finest tile is than the tileset wants it. */
function errorAt(place: Cartesian3, tileset: Cesium3DTileset): number {
  let finest = Number.POSITIVE_INFINITY;
  for (const tile of (tileset as unknown as UntypedTileset)._selectedTiles) {
    const { center, radius } = tile.boundingSphere;
    if (Cartesian3.distance(center, place) < radius) finest = Math.min(finest, tile._screenSpaceError);
  }
  return finest / tileset.maximumScreenSpaceError;
}
