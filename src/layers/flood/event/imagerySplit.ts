import { ImageryLayer, Rectangle, SingleTileImageryProvider, SplitDirection } from '@cesium/engine';
import { type FloodEventPack, floodPackUrl } from '../../../../contract/floodEvent.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { element } from '../../../lib/element.ts';
import { createSwipeSlider } from '../../../overlay/swipe/swipeSlider.ts';

export interface ImagerySplit {
  show(visible: boolean, split: number): void;
  destroy(): void;
}

/** The pack's two pictures over the valley, cut apart by a divider. Both stay hidden until `show`. */
export async function createImagerySplit(
  viewer: GlobeViewer,
  { rectangle: { west, south, east, north }, before, after, credit }: FloodEventPack['imagery'],
  onChange: (split: number) => void,
): Promise<ImagerySplit> {
  const options = {
    rectangle: Rectangle.fromDegrees(west, south, east, north),
    // The engine takes a credit as markup.
    credit: credit && element('span', {}, credit).innerHTML,
  };
  const load = async ({ path }: { path: string }, splitDirection: SplitDirection) => {
    const provider = await SingleTileImageryProvider.fromUrl(floodPackUrl(path), options).catch((cause) => {
      throw new Error(`Bhote Koshi picture unavailable (${path})`, { cause });
    });
    return new ImageryLayer(provider, { splitDirection, alpha: 0.96, show: false });
  };
  const layers = await Promise.all([load(before, SplitDirection.LEFT), load(after, SplitDirection.RIGHT)]);
  for (const layer of layers) viewer.imageryLayers.add(layer);
  const divider = createSwipeSlider({
    scene: viewer.scene,
    id: 'bhote-koshi-split-line',
    handleClass: 'bhote-koshi-split-handle',
    cssProperty: '--bhote-koshi-split',
    beforeTitle: before.label,
    afterTitle: after.label,
    ariaLabel: 'Historical reference and post-event image divider',
    formatValueText: (left, right) => `A historical reference ${left} percent, B post-event ${right} percent`,
    onChange,
  });
  divider.setVisible(false);

  return {
    show(visible, split) {
      for (const layer of layers) layer.show = visible;
      divider.setVisible(visible);
      divider.setValue(split);
    },
    destroy() {
      divider.destroy();
      for (const layer of layers) if (!viewer.isDestroyed()) viewer.imageryLayers.remove(layer, true);
    },
  };
}
