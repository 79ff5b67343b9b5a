import type { LatLon } from '../../../contract/geo.ts';
import type { FeedProvenance, FeedStateSnapshot } from '../../data/feedProvenance.ts';
import type { LoadedArea } from '../../data/loadedArea.ts';
import type { RegionRing } from '../../places/resolver/placeResolver.ts';

/** A record as its layer gives it. The agent layer catalog names its fields. */
export type AnalystRow = Readonly<Record<string, unknown>>;

export interface LayerRows {
  readonly key: string;
  readonly rows: readonly AnalystRow[];
}

/** A distance in km that is known better than the record's own position tells. */
export type DistanceLookup = (row: AnalystRow) => number | undefined;

export interface AnalystScope {
  readonly kind?: string;
  readonly name?: string;
  readonly km?: number;
  readonly center?: LatLon;
}

/** As a model wrote it: `validateAnalystQuery` says what is wrong with it. */
export interface AnalystQuery {
  readonly layers?: readonly string[];
  readonly scope?: AnalystScope | null;
  /** All must hold. A field may carry a unit: "altitudeM (ft)". */
  readonly filters?: readonly { readonly field?: string; readonly op?: string; readonly value?: unknown }[];
  readonly sortBy?: string | null;
  readonly sortDir?: string | null;
  readonly limit?: number;
  /** Narrows the last answer. */
  readonly followUp?: boolean;
}

export interface AnalystRecordSource {
  getRecords(layerId: string): readonly AnalystRow[];
  getLayerSnapshot(layerId: string): FeedStateSnapshot;
  /** Of the records that `getRecords` has just given. The total is null when only "more" is known. */
  getRecordCoverage(layerId: string, records: readonly AnalystRow[]): { total: number | null; truncated?: true };
  getLoadedArea(layerId: string): LoadedArea;
  /** Switched on so recently that no records means "not yet". */
  isWarming(layerId: string): boolean;
  getEmptyNote(layerId: string): string | null;
  resolveRegionRing(name: string, signal?: AbortSignal): Promise<RegionRing | null>;
  getContextSubject(): (LatLon & { readonly label: string | null }) | null;
  getViewContext(): LatLon & {
    readonly viewRadiusKm: number;
    /** The corners of what the camera shows; null when that is half the Earth. */
    readonly corners: readonly LatLon[] | null;
  };
  now?(): number;
}

export type LayerStatus = 'ok' | 'empty' | 'loading' | 'error' | 'off';

export interface LayerCoverage
  extends Pick<FeedStateSnapshot, 'feedState' | 'source' | 'lastUpdate' | 'enabled' | 'error'> {
  readonly layerKey: string;
  readonly status: LayerStatus;
  /** Why the layer is empty, where it says so. */
  readonly note?: string;
  readonly returned: number;
  readonly total: number | null;
  readonly truncated: boolean;
  readonly window?: string;
  /** The records may lack some that lie in the scope. Here stands what would load them, if the layer says so. */
  readonly gap?: string;
}

/** Records of which nobody can tell whether a filter holds. */
export interface UnknownValues {
  readonly field: string;
  readonly count: number;
  /** Of so many that were asked for the field. */
  readonly of: number;
}

/** Exactly what was counted. */
export interface AnalystCoverage {
  readonly layersQueried: readonly LayerCoverage[];
  readonly records: { readonly returned: number; readonly total: number | null; readonly truncated: boolean };
  /** A tag such as "radius:100km" or "region:Texas". */
  readonly scope: string;
  readonly note?: string;
  readonly feedProvenance: FeedProvenance;
  readonly followUp: boolean;
}

export type AnalystItem = AnalystRow & { readonly layerKey: string };

export interface AnalystAnswer {
  readonly ok: true;
  readonly count: number;
  /** False when the count is only a lower bound. */
  readonly complete: boolean;
  readonly partial?: true;
  readonly unanswered?: readonly string[];
  readonly items: readonly AnalystItem[];
  /** A field or "distance". */
  readonly sortedBy?: string;
  readonly summary: Readonly<Record<string, number>>;
  readonly scopeLabel: string;
  readonly display: { readonly scope: string; readonly window?: string; readonly caveat?: string };
  readonly coverage: AnalystCoverage;
  readonly centeredOn?: string;
}

export interface AnalystRefusal {
  readonly ok: false;
  readonly code: string;
  /** Tells the agent how to ask again. */
  readonly error: string;
  readonly allowed?: readonly string[];
  readonly field?: string;
  readonly expected?: string | null;
  readonly layers?: readonly string[];
  readonly layerStatus?: readonly Pick<LayerCoverage, 'layerKey' | 'status'>[];
  readonly remembered?: readonly string[];
  readonly cancelled?: true;
  readonly complete?: false;
  readonly coverage?: Pick<AnalystCoverage, 'layersQueried' | 'scope'>;
}

export function refuse(
  code: string,
  error: string,
  details: Omit<AnalystRefusal, 'ok' | 'code' | 'error'> = {},
): AnalystRefusal {
  return { ok: false, code, error, ...details };
}
