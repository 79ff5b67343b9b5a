import type { SurfaceServices } from '../app/ground/surfaceServices.ts';
import type { WorldOverlayHost } from '../overlay/worldOverlayEntry.ts';

/**
 * What the catalog hands to every layer, beside the layer's own source. A layer names the parts it uses, so that its
 * tests need no others: `createTidesLayer({ source, overlay }: { source: TideSource } & Pick<LayerServices, 'overlay'>)`.
 */
export interface LayerServices {
  /** How high the ground is, be it terrain or 3D tiles. */
  readonly surface: SurfaceServices;
  /** Labels and cards over the globe. */
  readonly overlay: WorldOverlayHost;
  /** Where a file of the page lies, such as "/models/jet.glb". */
  readonly resolveAsset: (path: string) => string;
  /** Ends with the application. */
  readonly signal: AbortSignal;
}
