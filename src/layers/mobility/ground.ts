import { Cartographic, EllipsoidTerrainProvider, type Scene } from '@cesium/engine';

const scratch = new Cartographic();

/** The globe is shown without terrain, so the ground is the ellipsoid however high the land really is. */
export function isFlatGlobe({ globe }: Scene): boolean {
  return Boolean(globe?.show) && globe.terrainProvider instanceof EllipsoidTerrainProvider;
}

/** The height of the terrain as it is drawn; null where none is loaded, and while 3D tiles replace the globe. */
export function globeHeightM(scene: Scene, lat: number, lon: number): number | null {
  if (!scene.globe?.show) return null;
  if (isFlatGlobe(scene)) return 0;
  const heightM = scene.globe.getHeight(Cartographic.fromDegrees(lon, lat, 0, scratch));
  return isValidHeight(heightM) ? heightM : null;
}

export function isValidHeight(heightM: number | null | undefined): heightM is number {
  return typeof heightM === 'number' && Math.abs(heightM) <= 9_000;
}
