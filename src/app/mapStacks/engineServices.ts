import { GoogleMaps, Ion, Resource } from '@cesium/engine';
import { outsideAddress } from '../clientEnvironment.ts';

/** The engine keeps its own table of outside services; this makes it follow the page's settings. */
export function directEngineServices(): void {
  GoogleMaps.mapTilesApiEndpoint = new Resource({ url: `${outsideAddress('googleTiles')}/` });
  Ion.defaultServer = new Resource({ url: `${outsideAddress('cesiumIon')}/` });
}
