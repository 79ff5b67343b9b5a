import {
  ArcGisMapServerImageryProvider,
  BillboardCollection,
  type Cartesian3,
  CesiumTerrainProvider,
  CesiumWidget,
  ImageryLayer,
  Terrain,
} from '@cesium/engine';
import '@cesium/engine/Source/Widget/CesiumWidget.css';
import { flyInToStartView } from '../../src/start/startView.ts';

// The floor for the page's start: the same engine, imagery, terrain and opening view with nothing around them.
const addresses = new URLSearchParams(location.search);
const viewer = new CesiumWidget('globe', {
  baseLayer: ImageryLayer.fromProviderAsync(ArcGisMapServerImageryProvider.fromUrl(addresses.get('imagery')!), {}),
  terrain: new Terrain(CesiumTerrainProvider.fromUrl(addresses.get('terrain')!)),
});
flyInToStartView(viewer, { map: { getPhase: () => 'shown', getImageryHostTileset: () => null } });

/** The floor for a whole frame: sprites that stand still. */
function addSprites(positions: readonly Cartesian3[]): void {
  const sprites: BillboardCollection = viewer.scene.primitives.add(new BillboardCollection());
  for (const position of positions) sprites.add({ position, image: '/logo.svg', width: 16, height: 16 });
}

Object.assign(window, { __zelmora: { viewer }, addSprites });
