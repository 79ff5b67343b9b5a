import type { Cartesian3 } from '@cesium/engine';
import { AIRCRAFT_LAYERS } from '../../../contract/flights.ts';
import type { ChangeOrigin, DataLayer, LayerStats } from '../../data/dataLayer.ts';
import type { NearbyItem } from '../../data/layerHooks.ts';
import type { LoadedArea } from '../../data/loadedArea.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';

export const VESSELS = 'ais-live-vessels';
export const INSTALLATIONS = 'military-installations';
export const AWARENESS_SOURCE_LAYERS = [...AIRCRAFT_LAYERS, VESSELS, INSTALLATIONS] as const;
export type SourceLayerId = (typeof AWARENESS_SOURCE_LAYERS)[number];

/** What the context is about. */
export interface Subject {
  readonly layerId: string;
  readonly id: string;
  readonly label?: string;
  readonly position: Cartesian3;
  readonly origin?: ChangeOrigin;
  readonly memberNames?: readonly string[];
  readonly aircraftClass?: string;
}

/** Something near the subject, as its layer tells of it. */
export interface Contact extends NearbyItem {
  readonly callsign?: string | null;
  readonly name?: string | null;
  readonly label?: string | null;
  /** Its course, in degrees. */
  readonly track?: number | null;
  readonly aircraftClass?: string | null;
  readonly klass?: string | null;
  readonly type?: string | null;
  readonly typeCode?: string | null;
  readonly typeName?: string | null;
  readonly memberNames?: readonly string[];
}

/** What the context asks of the four layers that it reads. Each offers what fits it. */
export interface SourceLayer extends DataLayer {
  /** Null when the layer can't tell. */
  hasContact?(id: string): boolean | null;
  getTrackedSubject?(): Subject | null;
  refocusTrackedById?(id: string, options: { origin: ChangeOrigin }): boolean;
  selectById?(id: string): boolean;
  focusById?(id: string): boolean;
  setContextAnchor?(position: Cartesian3 | null): boolean;
}

export type SourceLayers = Readonly<Partial<Record<string, SourceLayer>>>;

export interface AwarenessSourceState {
  /** It can answer now. */
  readonly available: boolean;
  readonly enabled: boolean;
  readonly stale: boolean;
  readonly stats: LayerStats;
  readonly loaded: LoadedArea;
}

export type SourceStates = Readonly<Record<SourceLayerId, AwarenessSourceState>>;
export type SourceSwitches = Pick<
  DataManager,
  'getLayerLifecycleState' | 'isEnabled' | 'isEffectivelyEnabled' | 'setEnabled'
>;

export function isFlightLayer(layerId: string | null | undefined): boolean {
  return layerId === 'flights' || layerId === 'military';
}

export function subjectKey(subject: { layerId: string; id: unknown } | null): string {
  return subject ? `${subject.layerId}:${subject.id}` : '';
}

export function identityOf({ icao24, mmsi, id }: Partial<Contact>): string {
  return String(icao24 ?? mmsi ?? id ?? '');
}

export function positionsOf(layer: SourceLayer | undefined, limit: number): readonly Contact[] {
  return layer?.getAllPositions?.(limit) ?? [];
}

export function collectSourceStates(layers: SourceLayers, manager: SourceSwitches | null): SourceStates {
  function sourceState(layerId: SourceLayerId): AwarenessSourceState {
    const isEnabling = manager?.getLayerLifecycleState(layerId)?.lifecycleState === 'enabling';
    const enabled = manager?.isEnabled(layerId) ?? false;
    const own = layers[layerId]?.getStats?.() ?? {};
    const stats = isEnabling ? { ...own, loading: true, status: 'loading' } : own;
    const isSilent =
      (stats.loading && !stats.lastUpdate) ||
      stats.status === 'unavailable' ||
      stats.status === 'zoom-in' ||
      (stats.error && stats.count === 0);
    const loaded = layers[layerId]?.getLoadedArea?.() ?? { parts: 'world' };
    return { available: enabled && !isEnabling && !isSilent, enabled, stale: stats.stale === true, stats, loaded };
  }
  return Object.fromEntries(AWARENESS_SOURCE_LAYERS.map((id) => [id, sourceState(id)])) as SourceStates;
}

/** Another text means that some source has news. */
export function sourceRevision(states: SourceStates): string {
  return Object.values(states)
    .map(({ available, stale, stats, loaded }) =>
      [available, stale, stats.lastUpdate, stats.count, stats.status, stats.error, JSON.stringify(loaded)].join(':'),
    )
    .join('|');
}
