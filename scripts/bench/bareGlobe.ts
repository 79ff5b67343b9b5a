import { ArcGisMapServerImageryProvider, CesiumWidget, ImageryLayer } from '@cesium/engine';
import { flyInToStartView } from '../../src/app/start/startView.ts';

// The floor for the page's start: the same engine, imagery and opening view with nothing around them.
const address = new URLSearchParams(location.search).get('imagery')!;
const viewer = new CesiumWidget('globe', {
  baseLayer: ImageryLayer.fromProviderAsync(ArcGisMapServerImageryProvider.fromUrl(address), {}),
});
flyInToStartView(viewer);
Object.assign(window, { __zelmora: { viewer } });
