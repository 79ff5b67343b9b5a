import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { GroundCaster } from './geometry/groundCaster.ts';
import type { MeshHeightSampler } from './geometry/meshSampler.ts';
import type { StreetFilter } from './streetFilter.ts';
import type {
  StreetLevelProvider,
  StreetLevelProviderInstance,
  StreetPose,
  StreetRenderMode,
  StreetServices,
  SurfaceMode,
} from './streetProvider.ts';

export const STREET_LEVEL_LAYER_ID = 'street-level';

export interface ProviderEntry {
  readonly def: StreetLevelProvider;
  readonly instance: StreetLevelProviderInstance;
  on: boolean;
  /** Null until the provider has said. */
  configured: boolean | null;
}

/** The photograph on show. The fields of the pose are null until the viewer has reported one. */
type StreetViewerState = { -readonly [Field in keyof StreetPose]: StreetPose[Field] | null } & {
  /** An image is shown, or being opened. */
  open: boolean;
  loading: boolean;
  error: string | null;
  providerName: string | null;
  providerLabel: string | null;
  /** The globe's camera stands where the photograph was taken. */
  follow: boolean;
  followAvailable: boolean;
  renderMode: StreetRenderMode;
};

/** The fields that closing the viewer resets. */
export const CLOSED_VIEWER = {
  open: false,
  loading: false,
  error: null,
  follow: false,
  providerId: null,
  providerName: null,
  providerLabel: null,
  imageId: null,
  position: null,
  bearing: null,
  tilt: null,
  altitude: null,
  isPano: false,
  capturedAt: null,
  sequenceId: null,
  creator: null,
  externalUrl: null,
};

/** What the parts of the layer share. */
export interface StreetState {
  readonly services: StreetServices;
  readonly groundCaster: GroundCaster;
  readonly meshSampler: MeshHeightSampler;
  /** By id, in the order of registration. */
  readonly providers: Map<string, ProviderEntry>;
  readonly street: StreetViewerState;
  viewer: GlobeViewer | null;
  enabled: boolean;
  filter: StreetFilter;
  surface: SurfaceMode;
  /** Publishes the state to the panel, once for all changes of a turn. */
  notify(): void;
}

export const providersOn = ({ providers }: StreetState) => [...providers.values()].filter(({ on }) => on);
