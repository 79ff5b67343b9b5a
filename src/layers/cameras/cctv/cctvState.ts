import type { Billboard, Cartesian3 } from '@cesium/engine';
import { degrees } from '../../../../contract/geo.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { Calibrations } from './calibration/calibrations.ts';
import type { AmbientCards } from './cards/ambientCards.ts';
import type { CctvSource } from './cctvSource.ts';
import type { CctvHealthEntry } from './model/catalog.ts';
import type { FrustumGeometry, FrustumPositions, Supports } from './model/frustum.ts';
import type { CctvCamera } from './model/pose.ts';
import type { Presenter } from './presenter.ts';
import type { Coverage } from './scene/coverage.ts';
import type { GeometryQueue } from './scene/geometryQueue.ts';
import type { Ground } from './scene/ground.ts';
import type { Icons } from './scene/icons.ts';
import type { Projections } from './scene/projections.ts';
import type { Selection } from './selection.ts';

export const CCTV_LAYER_ID = 'cctv';

export type CoverageMode = 'off' | 'on' | 'viewshed';
/** What counts as ground: the 3D tiles, or the globe with its terrain. */
export type SurfaceRegime = 'google-3d' | 'terrain-globe';

/** One camera as the layer holds it. Heights are metres above the ellipsoid. */
export interface CctvRecord {
  readonly camera: CctvCamera;
  /** Of the mount. */
  position: Cartesian3;
  readonly billboard: Billboard;
  viewshedHue: number;
  /** The terrain's height under the camera. */
  groundPriorM: number | null;
  readonly groundSamples: Partial<Record<SurfaceRegime, number>>;
  readonly groundResolved: Partial<Record<SurfaceRegime, boolean>>;
  footprintGround: { readonly poseHash: string; readonly supports: Supports; readonly retryAt: number } | null;
  frustum: { readonly geometry: FrustumGeometry; readonly positions: FrustumPositions } | null;
  /** Where an obstacle ends the active camera's view. */
  probeClampRangeM: number | null;
  /** The calibration has changes that are not saved. */
  calDirty: boolean;
  groundResolveCount: number;
  groundMeshSampleRequestCount: number;
}

export class CctvState {
  viewer: GlobeViewer | null = null;
  /** In catalog order; a new list whenever the catalog changes. */
  records: readonly CctvRecord[] = [];
  recordById: ReadonlyMap<string, CctvRecord> = new Map();
  healthById: ReadonlyMap<string, CctvHealthEntry> = new Map();
  active: CctvRecord | null = null;
  /** False while the active camera is only the first of the list. */
  activeChosen = false;
  enabled = false;
  /** Since when it is being switched on, which takes a while with so many cameras. Null when it isn't. */
  startingSinceMs: number | null = null;
  coverageMode: CoverageMode = 'on';
  showProjection = true;
  calibrationMode = false;
  autoHop = false;
  autoHopSuspended = false;
  autoHopSec = 18;
  lastUpdate: number | null = null;
  /** Why the server's list could not be had. */
  error: string | null = null;

  /** False for a record that a newer catalog has dropped. */
  holds(record: CctvRecord): boolean {
    return this.recordById.get(record.camera.id) === record;
  }

  /** The place under the globe's camera, and its height. */
  get viewpoint(): { lat: number; lon: number; heightM: number } {
    const { latitude = 0, longitude = 0, height = 0 } = this.viewer?.camera.positionCartographic ?? {};
    return { lat: degrees(latitude), lon: degrees(longitude), heightM: height };
  }

  /** The camera whose picture stands in the scene. */
  get projected(): CctvRecord | null {
    return this.enabled && this.showProjection ? this.active : null;
  }
}

export type CctvServices = Pick<
  LayerServices,
  'surface' | 'render' | 'overlay' | 'clicks' | 'picking' | 'pointer' | 'sprites' | 'focus' | 'credits' | 'navigation'
>;

/** The layer's parts. Each is handed this record, and calls the others only after all are built. */
export interface CctvParts {
  readonly state: CctvState;
  readonly services: CctvServices;
  readonly source: CctvSource;
  readonly icons: Icons;
  readonly ground: Ground;
  readonly coverage: Coverage;
  readonly geometryQueue: GeometryQueue;
  readonly projections: Projections;
  readonly cards: AmbientCards;
  readonly calibrations: Calibrations;
  readonly selection: Selection;
  readonly presenter: Presenter;
}

export const isCockpitMode = () => document.body.classList.contains('cockpit-mode');
