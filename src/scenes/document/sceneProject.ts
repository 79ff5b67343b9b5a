import { isRecord } from '../../../contract/values.ts';
import type { LayerParams } from '../../data/dataLayer.ts';
import type { CameraPose } from '../../engine/cameraPose.ts';

export const SCENE_PROJECT_VERSION = 6;

export const SCENE_PROJECT_LIMITS = Object.freeze({
  bytes: 5_242_880,
  scenes: 256,
  shots: 10_000,
  collection: 10_000,
  depth: 24,
  nodes: 200_000,
  string: 65_536,
});

export const DATA_PACK_LIMITS = Object.freeze({
  packs: 8,
  bytes: 8_388_608,
  totalBytes: 33_554_432,
  features: 2_000,
  positions: 50_000,
});

export const DEFAULT_FLIGHT_SEC = 4;
export const MIN_FLIGHT_SEC = 0.2;
export const DEFAULT_PITCH_DEG = -35;

/** A project of the current version with every default filled in. Degrees, metres above the ellipsoid, seconds. */
export interface SceneProject {
  version: number;
  createdAt: string;
  updatedAt: string;
  installedBuiltInSceneIds: string[];
  scenes: SceneRecord[];
}

/** A valid project of any version, as it was written: most fields may be missing. */
export interface SceneDocument extends Partial<Omit<SceneProject, 'scenes'>> {
  scenes: (Partial<Omit<SceneRecord, 'shots'>> & { shots: Partial<SceneShot>[] })[];
}

export interface SceneRecord {
  id: string;
  title: string;
  dataPacks?: DataPackDescriptor[];
  anchors?: SceneAnchor[];
  /** Layers that the scene owns: off in every shot that doesn't name them, and off when the scene is left. */
  releaseLayerIds: string[];
  appliedShotPacks: AppliedShotPack[];
  shots: SceneShot[];
}

interface AppliedShotPack {
  id: string;
  version: number;
  /** Shot ids by the titles that the pack gave them. */
  shotBindings?: Record<string, string>;
}

export interface SceneShot {
  id: string;
  title: string;
  durationSec: number;
  holdSec: number;
  camera: ShotCamera;
  interactions?: SceneInteraction[];
  dataPackIds?: string[];
  move?: ShotMove;
  visual: ShotVisual;
  layers: ShotLayers;
  sourcePackId?: string;
  sourcePackVersion?: number;
}

export interface ShotLayerState {
  enabled: boolean;
  params?: LayerParams;
}

export type ShotLayers = Record<string, ShotLayerState>;

/** Stands at a position of its own, or at an anchor of the scene. */
export interface ShotCamera extends Partial<CameraPose> {
  anchorId?: string;
  altitudeReference?: 'ellipsoid';
}

export interface SceneAnchor {
  id: string;
  title?: string;
  lat: number;
  lon: number;
  alt: number;
  altitudeReference: 'ellipsoid';
}

export interface ShotMove {
  from: ShotCamera;
  easing: 'linear' | 'cubic-in-out';
}

export interface ShotVisual {
  style: string;
  bloom: { enabled: boolean; intensity: number; version: number };
  sharpen: { enabled: boolean; intensity: number };
  hud: { visible: boolean; variant: string };
  detection: { mode: string; density: number; allocation?: string; fadePct?: number; outsideOpacityPct?: number };
  scope?: { enabled?: boolean; featherPct?: number };
  mapStack?: string;
  styleParams: Record<string, Record<string, number>>;
}

export type DataPackFormat = 'geojson' | 'image' | 'media';

export interface DataPackDescriptor {
  id: string;
  version: 1;
  format: DataPackFormat;
  source: { adapter: string; path: string };
  attribution: { text: string; license: string; url?: string };
  /** An image has `bounds` (west, south, east, north) and `height`; media have `anchorId`. */
  placement: {
    altitudeReference?: 'ellipsoid';
    bounds?: [number, number, number, number];
    height?: number;
    anchorId?: string;
  };
  byteLength?: number;
  sha256?: string;
}

export interface FeatureTarget {
  packId: string;
  featureId: string;
}

export interface SceneInteraction {
  id: string;
  label: string;
  target: FeatureTarget;
  action: SceneAction;
}

export type SceneAction =
  | { type: 'card'; text: string; url?: string }
  | { type: 'focus'; anchorId: string }
  | { type: 'shot'; shotId: string }
  | { type: 'layer'; layerId: string; enabled: boolean };

export function makeSceneItemId(prefix: 'scene' | 'shot'): string {
  return `${prefix}-${Math.random().toString(36).slice(2, 10)}`;
}

/** A deep copy that holds only what a file could. */
export function cloneJson<T>(value: T): T {
  return JSON.parse(JSON.stringify(value));
}

function toShotLayerState(value: unknown): ShotLayerState {
  if (!isRecord(value)) return { enabled: Boolean(value) };
  const { enabled, params } = value;
  return { enabled: Boolean(enabled), ...(isRecord(params) && { params: cloneJson(params) as LayerParams }) };
}

export function toShotLayers(layers: object | undefined): ShotLayers {
  return Object.fromEntries(Object.entries(layers ?? {}).map(([id, state]) => [id, toShotLayerState(state)]));
}
