import { outsideAddress } from '../clientEnvironment.ts';
import { type DecodedMapTile, decodeRoadsAndMilitaryAreas } from './mapTileDecoders.ts';
import { createVectorTileSource, type VectorTileSource, type VectorTileSourceOptions } from './vectorTileSource.ts';

export type MapTileClient = VectorTileSource<DecodedMapTile>;

/** The public OpenStreetMap tiles. One client serves roads and military land, so that each tile is fetched once. */
export function createMapTileClient(options: Partial<VectorTileSourceOptions<DecodedMapTile>> = {}): MapTileClient {
  return createVectorTileSource({
    tileJsonUrl: outsideAddress('vectorTiles'),
    decode: decodeRoadsAndMilitaryAreas,
    maxEntries: 192,
    maxCacheBytes: 64 * 1024 * 1024,
    ...options,
  });
}
