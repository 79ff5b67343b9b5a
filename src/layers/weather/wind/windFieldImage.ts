import { ImageryLayer, type ImageryLayerCollection, Rectangle, SingleTileImageryProvider } from '@cesium/engine';
import { type ImageryHost, imageryHostError } from '../../../app/mapStacks/imageryHost.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { clamp } from '../../../lib/clamp.ts';
import { discardImageryLayer, IMAGERY_PRIORITIES, orderImageryLayers } from '../imageryOrder.ts';
import { createWeatherShellSurface, SHELL_HEIGHTS_M } from '../shellSurface.ts';
import type { WindFieldKind, WindSnapshot } from './windField.ts';
import { buildWindFieldImage, FIELD_IMAGE_SIZE } from './windPalettes.ts';

/** The colours of a field over the whole world: draped on the globe, or on a shell over 3D tiles. */
export interface WindFieldImage {
  /** Why nothing is drawn. */
  error: string | null;
  readonly host: 'globe' | 'shell' | null;
  /** From 0 to 1. A shell follows only when the camera has come to rest. */
  setFade(fade: number, isAtRest: boolean): void;
  destroy(): void;
}

const IMAGE_FAILED = 'Globe field image unavailable';

export function createWindFieldImage(
  viewer: GlobeViewer,
  host: ImageryHost,
  snapshot: WindSnapshot,
  kind: WindFieldKind,
): WindFieldImage {
  if (host.kind === 'none') return missing(imageryHostError(host));
  const pixels = buildWindFieldImage(snapshot, kind);
  if (!pixels) return missing(`${kind} field unavailable`);
  const alpha = kind === 'temperature' ? 1 : 0.85;
  try {
    const canvas = Object.assign(document.createElement('canvas'), FIELD_IMAGE_SIZE);
    canvas.getContext('2d')!.putImageData(new ImageData(pixels, canvas.width), 0, 0);
    return host.kind === 'globe' ? draped(host.collection, canvas, alpha) : onShell(viewer, canvas, alpha);
  } catch {
    return missing(IMAGE_FAILED);
  }
}

/** Streamlines own the close views, and the colours, which are coarse, the far ones. */
export function fieldFade(cameraHeightM: number): number {
  return clamp(Math.log(Math.max(1, cameraHeightM) / 200_000) / Math.log(6), 0, 1);
}

function draped(collection: ImageryLayerCollection, canvas: HTMLCanvasElement, alpha: number): WindFieldImage {
  const provider = new SingleTileImageryProvider({
    url: canvas.toDataURL(),
    tileWidth: canvas.width,
    tileHeight: canvas.height,
  });
  const layer = new ImageryLayer(provider, { alpha });
  orderImageryLayers(collection, layer, IMAGERY_PRIORITIES.wind);
  const image: WindFieldImage = {
    error: null,
    host: 'globe',
    setFade(fade) {
      if (fade === 0 || Math.abs(layer.alpha - alpha * fade) > 0.005) layer.alpha = alpha * fade;
      layer.show = layer.alpha > 0;
    },
    destroy: () => discardImageryLayer(collection, layer),
  };
  provider.errorEvent.addEventListener(() => {
    image.error = IMAGE_FAILED;
  });
  return image;
}

function onShell(viewer: GlobeViewer, canvas: HTMLCanvasElement, alpha: number): WindFieldImage {
  const surface = createWeatherShellSurface({ viewer, rectangle: Rectangle.MAX_VALUE, height: SHELL_HEIGHTS_M.wind });
  surface.setImage(canvas);
  return {
    error: null,
    host: 'shell',
    setFade(fade, isAtRest) {
      if (!isAtRest) return;
      const rounded = Math.round(10 * alpha * fade) / 10;
      surface.setAlpha(rounded);
      surface.setShow(rounded > 0);
    },
    destroy: surface.destroy,
  };
}

function missing(error: string | null): WindFieldImage {
  return { error, host: null, setFade() {}, destroy() {} };
}
