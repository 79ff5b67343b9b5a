import type { Cartesian3 } from '@cesium/engine';
import type { AGENT_LAYER_DEFS } from '../../contract/tools/agentLayerDefs.ts';
import type { ImageryHost } from '../app/mapStacks/imageryHost.ts';
import type { DetectableObject, DetectionRequest } from '../overlay/detection/detectableObject.ts';
import type { LoadedArea } from './loadedArea.ts';
import type { SceneLayerHooks } from './sceneHooks.ts';

export type { DetectableObject, DetectionRequest };

/**
 * What Detection, the context panel and the agent may ask of a layer. A layer offers what fits its data, and every
 * caller must handle a missing hook. None of them fetches anything. A layer may return more fields than are named here.
 */
export interface LayerHooks extends SceneLayerHooks {
  /** A layer with more objects than `maxCount` samples them evenly. */
  getDetectableObjects?(request?: DetectionRequest): readonly DetectableObject[];
  /** Empty while the layer is off. For the fields of each layer, see `AnalystRecord`. */
  getAnalystRecords?(limit?: number): readonly object[];
  /** Without it, the layer's records are taken for all there are. */
  getLoadedArea?(): LoadedArea;
  /** The best match for a name or an id. */
  findByQuery?(query: string): object | null | undefined;
  /** By the id under which the thing is drawn. Layers whose things have a context record may leave it out. */
  describeThing?(id: string): ThingDescription | null | undefined;
  /** The nearest first. */
  getNearby?(position: Cartesian3, radiusM: number, limit?: number, options?: NearbyOptions): readonly NearbyItem[];
  getAllPositions?(limit?: number): readonly { readonly position: Cartesian3 }[];

  /** False when there is no such thing to follow. */
  trackById?(id: string, options?: object): boolean;
  stopTracking?(options?: object): unknown;
  getTrackedInfo?(): object | null | undefined;
  getSelectedInfo?(): object | null | undefined;
  clearSelection?(options?: object): unknown;

  /** A long flight, such as to another city, begins or ends. */
  beginWorldJump?(): void;
  endWorldJump?(): void;

  getContextSnapshot?(): object | null;
  /** All that the layer's own panel shows. */
  getUIState?(): object;
  /** Null detaches them. */
  attachShellServices?(services: LayerShellServices | null): void;
}

/** The answer to "what is this?". */
export interface ThingDescription {
  readonly name: string;
  /** In the user's words, such as "bike station". */
  readonly kind: string;
  readonly latitude: number;
  readonly longitude: number;
  readonly altitudeM?: number | null;
  /** The most telling first. What isn't known is null or empty. */
  readonly facts: Readonly<Record<string, string | number | null | undefined>>;
}

/** What the page's controls offer to a layer. */
export interface LayerShellServices {
  showToast?(text: string): void;
  imageryHost?(): ImageryHost;
}

interface NearbyOptions {
  /** Also what isn't drawn at the moment. */
  readonly includeHidden?: boolean;
}

export interface NearbyItem {
  readonly position: Cartesian3;
  readonly distanceM?: number;
  /** What the aircraft layers call `distanceM`. */
  readonly distance?: number;
  readonly id?: string;
  readonly icao24?: string;
  readonly mmsi?: string;
}

type QueryableLayer = Extract<(typeof AGENT_LAYER_DEFS)[number], { readonly query: object }>;
type FieldsOf<LayerId> = Extract<QueryableLayer, { readonly id: LayerId }>['query']['fields'];
type ValueOf<Field> = Field extends readonly ['t'] ? string : Field extends readonly ['f'] ? boolean : number;

/**
 * What the agent counts and filters by: the fields that `agentLayerDefs.ts` lists for the layer. Times are milliseconds
 * since 1970; what isn't known is null.
 */
export type AnalystRecord<LayerId extends QueryableLayer['id']> = {
  readonly [Name in keyof FieldsOf<LayerId>]: ValueOf<FieldsOf<LayerId>[Name]> | null;
} & { readonly id: string; readonly lat: number | null; readonly lon: number | null };

const DEFAULT_ANALYST_LIMIT = 2_000;

/** Turns a caller's limit into a whole number of at least 1. */
export function wholeLimit(limit: number | null | undefined, otherwise = DEFAULT_ANALYST_LIMIT): number {
  return Math.max(1, Number.isFinite(limit) ? Math.floor(limit!) : otherwise);
}
