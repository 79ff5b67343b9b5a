/** The contract between the Street Level layer and a service that has photographs. */

import type { LatLon } from '../../../../contract/geo.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import { encodeSwitchIds } from '../../../data/layerState/switchIds.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { GroundCaster } from './geometry/groundCaster.ts';
import type { MeshHeightSampler } from './geometry/meshSampler.ts';
import type { ProviderFilter } from './streetFilter.ts';

export const SELECTED_COLOR = '#00d4ff';
export const NEAREST_IMAGE_RADIUS_M = 50;
/** Its switch has a field of its own in links; those of all other providers share one. */
export const BUILT_IN_PROVIDER_ID = 'mapillary';
const PROVIDER_ID_PATTERN = /^[a-z][a-z0-9-]*$/;

export type StreetServices = Pick<
  LayerServices,
  'sprites' | 'picking' | 'clicks' | 'render' | 'surface' | 'navigation'
>;
/** The engine drapes things over the ground, or we give them heights ourselves: close above 3D tiles. */
export type SurfaceMode = 'draped' | 'terrain';
export type StreetRenderMode = 'letterbox' | 'fill';

export interface StreetLevelProvider {
  readonly id: string;
  readonly name: string;
  /** Short, in upper case. */
  readonly label: string;
  /** The ids of all its things on the globe begin with it. */
  readonly pickPrefix: string;
  readonly colors: { readonly coverage: string };
  readonly credit: { readonly html: string };
  readonly requiresKeyId?: string;
  create(context: StreetLevelProviderContext): StreetLevelProviderInstance;
}

export interface StreetLevelProviderContext {
  readonly services: StreetServices;
  readonly groundCaster: GroundCaster;
  readonly meshSampler: MeshHeightSampler;
  getFilter(): ProviderFilter;
  getSurface(): SurfaceMode;
  /** The layer is on, and so is this provider. */
  isActive(): boolean;
  /** Has the panel read the statistics again. */
  notify(): void;
  readonly actions: {
    openImage(imageId: string): Promise<boolean>;
    /** Null withdraws what this provider reported. */
    reportError(text: string | null): void;
  };
}

interface CoverageStats {
  readonly count: number;
  /** So many of them are drawn as lines, which can be clicked; from afar there are only dots. */
  readonly lineCount?: number;
  readonly loading: boolean;
  /** When coverage last arrived, in milliseconds since 1970. */
  readonly lastUpdate?: number;
  readonly hint: string;
  readonly error: string | null;
  readonly keyRequired: boolean;
  readonly keyRejected: boolean;
}

export interface StreetLevelProviderInstance {
  init(viewer: GlobeViewer): void;
  status(): Promise<{ configured: boolean }>;
  activate(viewer: GlobeViewer): void;
  deactivate(): void;
  destroy(): void;
  setFilter(filter: ProviderFilter): void;
  setSurface?(mode: SurfaceMode): void;
  coverageStats(): CoverageStats;
  sequenceStats?(): { selectedId: string | null; images: number; loading: boolean };
  selectSequence?(sequenceId: string): unknown;
  clearSequence?(): void;
  handlePick(pickedId: string): void;
  /** The id of the nearest image that passes the filter. */
  nearestImage(point: LatLon, options: { signal: AbortSignal }): Promise<string | null>;
  refreshCoverage(): void;
  readonly viewer: StreetViewerAdapter;
}

/** A provider's photo viewer. */
export interface StreetViewerAdapter {
  mount(host: HTMLElement): Promise<void>;
  unmount(): void;
  open(imageId: string): Promise<void>;
  close(): void;
  resize(): void;
  onPose(listener: (pose: StreetPose) => void): () => void;
  setRenderMode?(mode: StreetRenderMode): void;
  /** Loads the viewer ahead of need. */
  prewarm?(host: HTMLElement): Promise<void>;
}

/** Where the viewer stands and looks. Angles are degrees. */
export interface StreetPose {
  readonly providerId: string;
  readonly imageId: string;
  readonly position: LatLon;
  readonly bearing: number | null;
  readonly tilt: number;
  readonly altitude: number | null;
  readonly isPano: boolean;
  readonly capturedAt: number | null;
  readonly sequenceId: string | null;
  readonly creator: string | null;
  /** The image's page at the provider. */
  readonly externalUrl: string | null;
}

/** Throws for what the types can't rule out: ids and pick prefixes that clash, or that no link could carry. */
export function validateStreetLevelProviders(providers: readonly StreetLevelProvider[]): void {
  for (const [index, { id, pickPrefix }] of providers.entries()) {
    const earlier = providers.slice(0, index);
    if (!PROVIDER_ID_PATTERN.test(id)) throw new TypeError(`Street Level provider id ${id} is not a slug`);
    if (earlier.some((other) => other.id === id)) throw new TypeError(`Duplicate Street Level provider ${id}`);
    if (!pickPrefix) throw new TypeError(`Street Level provider ${id} needs a pick prefix`);
    const clash = earlier.find(
      (other) => other.pickPrefix.startsWith(pickPrefix) || pickPrefix.startsWith(other.pickPrefix),
    );
    if (clash)
      throw new TypeError(`Street Level provider ${id}: pick prefix ${pickPrefix} overlaps ${clash.pickPrefix}`);
  }
  try {
    encodeSwitchIds(providers.filter(({ id }) => id !== BUILT_IN_PROVIDER_ID).map(({ id }) => [id, true]));
  } catch {
    throw new RangeError(
      'Street Level provider IDs cannot fit in the 256-character share-link field; use shorter IDs or fewer providers',
    );
  }
}
