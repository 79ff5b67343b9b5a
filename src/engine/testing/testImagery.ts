import { Event as EngineEvent, GeographicTilingScheme, type ImageryProvider, type TilingScheme } from '@cesium/engine';

/** For tests: a map whose tiles come, fail or stay away as told. */
export function createTestImagery(
  tile: () => Promise<unknown> | undefined,
  tilingScheme: TilingScheme = new GeographicTilingScheme(),
): ImageryProvider {
  const provider = {
    tilingScheme,
    rectangle: tilingScheme.rectangle,
    tileWidth: 256,
    tileHeight: 256,
    minimumLevel: 0,
    maximumLevel: 3,
    errorEvent: new EngineEvent(),
    requestImage: tile,
  };
  return provider as unknown as ImageryProvider;
}
