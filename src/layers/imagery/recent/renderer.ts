import {
  ImageryLayer,
  type ImageryLayerCollection,
  Rectangle,
  SplitDirection,
  UrlTemplateImageryProvider,
} from '@cesium/engine';
import type { Box } from '../../../../contract/geo.ts';
import type { ImageryDayCandidate } from './catalog/imageryDays.ts';
import { IMAGERY_PRODUCTS } from './catalog/imageryProducts.ts';
import type { RecentImagerySource } from './recentImagerySource.ts';
import { SLOTS, type Slot } from './recentImageryState.ts';

/** For both slots together. */
const MAX_TILE_REQUESTS = 6;
const TILE_RETRY_MS = 250;
const SPLIT_DIRECTIONS = { left: SplitDirection.LEFT, right: SplitDirection.RIGHT, none: SplitDirection.NONE };

interface Look {
  readonly alpha: number;
  readonly splitDirection: keyof typeof SPLIT_DIRECTIONS;
}

interface Draped {
  readonly layer: ImageryLayer;
  readonly collection: ImageryLayerCollection;
  readonly candidate: ImageryDayCandidate;
  readonly box: Box;
  look: Look;
}

export interface RecentImageryRendererOptions {
  source: Pick<RecentImagerySource, 'getTileTemplate' | 'credit'>;
  requestRender: (reason: string) => void;
}

export type RecentImageryRenderer = ReturnType<typeof createRecentImageryRenderer>;

/** Drapes up to two days over their box, on the globe or on 3D tiles. */
export function createRecentImageryRenderer({ source, requestRender }: RecentImageryRendererOptions) {
  const slots = new Map<Slot, Draped>();
  let host: ImageryLayerCollection | null = null;
  let tilesInFlight = 0;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;

  function createProvider({ product, day }: ImageryDayCandidate, box: Box): UrlTemplateImageryProvider {
    const { maxLevel, format } = IMAGERY_PRODUCTS[product];
    const provider = new UrlTemplateImageryProvider({
      url: source.getTileTemplate(product, day),
      subdomains: 'abc',
      maximumLevel: maxLevel,
      rectangle: Rectangle.fromDegrees(box.west, box.south, box.east, box.north),
      credit: source.credit,
      hasAlphaChannel: format === 'png',
    });
    const requestImage = provider.requestImage.bind(provider);
    // Without an answer the engine asks again, but only in a later frame.
    provider.requestImage = (...tile) => {
      if (tilesInFlight >= MAX_TILE_REQUESTS) return undefined;
      const image = requestImage(...tile);
      if (image) {
        tilesInFlight++;
        image.then(onTileSettled, onTileSettled);
      } else {
        retryTimer ??= setTimeout(retryTiles, TILE_RETRY_MS);
      }
      return image;
    };
    return provider;
  }

  function onTileSettled(): void {
    tilesInFlight--;
    requestRender('recent-imagery-tiles');
  }

  function retryTiles(): void {
    retryTimer = undefined;
    requestRender('recent-imagery-tiles');
  }

  function drape(slot: Slot, candidate: ImageryDayCandidate, box: Box, look: Look): void {
    remove(slot);
    if (!host) return;
    const draped = { layer: new ImageryLayer(createProvider(candidate, box)), collection: host, candidate, box, look };
    setLook(draped, look);
    host.add(draped.layer);
    slots.set(slot, draped);
  }

  function remove(slot: Slot): boolean {
    const draped = slots.get(slot);
    if (draped && !draped.collection.isDestroyed()) draped.collection.remove(draped.layer, true);
    return slots.delete(slot);
  }

  return {
    showSlot(slot: Slot, candidate: ImageryDayCandidate, box: Box, look: Look): void {
      const draped = slots.get(slot);
      if (draped?.candidate.key !== candidate.key || draped.box !== box) {
        drape(slot, candidate, box, look);
        requestRender('recent-imagery-show');
      } else if (draped.look.alpha !== look.alpha || draped.look.splitDirection !== look.splitDirection) {
        setLook(draped, look);
        requestRender('recent-imagery-look');
      }
    },
    hideSlot(slot: Slot): void {
      if (remove(slot)) requestRender('recent-imagery-hide');
    },
    setAlpha(alpha: number): void {
      for (const draped of slots.values()) setLook(draped, { ...draped.look, alpha });
      requestRender('recent-imagery-alpha');
    },
    /** Moves what is shown into another collection. */
    rebind(collection: ImageryLayerCollection | null): void {
      if (collection === host) return;
      host = collection;
      if (slots.size > 0) requestRender('recent-imagery-rebind');
      for (const [slot, { candidate, box, look }] of [...slots]) drape(slot, candidate, box, look);
    },
    ownedKey: (slot: Slot) => slots.get(slot)?.candidate.key ?? null,
    ownedCount: () => slots.size,
    destroy(): void {
      clearTimeout(retryTimer);
      if (slots.size > 0) requestRender('recent-imagery-destroy');
      for (const slot of SLOTS) remove(slot);
    },
  };
}

function setLook(draped: Draped, look: Look): void {
  draped.look = look;
  draped.layer.alpha = look.alpha;
  draped.layer.splitDirection = SPLIT_DIRECTIONS[look.splitDirection];
}
