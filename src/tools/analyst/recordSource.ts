import { type Camera, type Cartesian3, Cartographic, Rectangle } from '@cesium/engine';
import { degrees, type LatLon } from '../../../contract/geo.ts';
import { buildFeedStateSnapshot } from '../../data/feedProvenance.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import { latLonOf } from '../../engine/inDegrees.ts';
import type { GlobalContextLayer } from '../../layers/globalContext/globalContextLayer.ts';
import { clamp } from '../../lib/clamp.ts';
import type { AnalystRecordSource, AnalystRow } from './analystTypes.ts';

export const ANALYST_RECORD_CAP = 250_000;
/** How far the view reaches, as a multiple of the camera's height. */
const VIEW_RADIUS_PER_HEIGHT = 1.6;

export type AnalystLayers = Pick<DataManager, 'layers' | 'isEnabled' | 'getAll'>;

export interface RecordSourceOptions extends Pick<AnalystRecordSource, 'resolveRegionRing'> {
  recordLimitByLayer?: Readonly<Record<string, number>>;
  isWarming?: (layerId: string) => boolean;
}

/** The analyst engine's view of the page: the layers' records and the camera. */
export function createAnalystRecordSource(
  { camera }: { readonly camera: Pick<Camera, 'positionCartographic' | 'computeViewRectangle'> },
  dataManager: AnalystLayers,
  { resolveRegionRing, recordLimitByLayer = {}, isWarming = () => false }: RecordSourceOptions,
): AnalystRecordSource {
  const truncated = new Set<string>();
  const statsOf = (layerId: string) => dataManager.layers.get(layerId)?.module.getStats?.() ?? {};

  return {
    resolveRegionRing,
    isWarming,

    getRecords(layerId) {
      const cap = recordLimitByLayer[layerId] ?? ANALYST_RECORD_CAP;
      // One more than the cap tells whether the layer holds more.
      const records = liveRecords(dataManager, layerId, Math.min(cap + 1, 2 ** 31));
      truncated.delete(layerId);
      if (records.length <= cap) return records;
      truncated.add(layerId);
      return records.slice(0, cap);
    },

    getRecordCoverage(layerId, { length }) {
      if (!truncated.has(layerId)) return { total: length };
      const { count = 0 } = statsOf(layerId);
      return { total: count > length ? count : null, truncated: true };
    },

    getLayerSnapshot(id) {
      const unlisted = { id, enabled: dataManager.isEnabled(id), stats: statsOf(id) };
      return buildFeedStateSnapshot(dataManager.getAll().find((row) => row.id === id) ?? unlisted);
    },

    getLoadedArea: (layerId) => dataManager.layers.get(layerId)?.module.getLoadedArea?.() ?? { parts: 'world' },

    getEmptyNote(layerId) {
      const { coverage, statusMessage } = statsOf(layerId);
      return (
        [coverage, statusMessage].map((text) => (typeof text === 'string' ? text.trim() : '')).find(Boolean) ?? null
      );
    },

    getContextSubject() {
      const subject = globalContextOf(dataManager)?.getContextSnapshot()?.subject;
      const place = subject && placeOf(subject.position);
      return place ? { ...place, label: subject.label || subject.id || null } : null;
    },

    getViewContext() {
      const { positionCartographic: place } = camera;
      return {
        ...latLonOf(place),
        viewRadiusKm: clamp((place.height / 1000) * VIEW_RADIUS_PER_HEIGHT, 25, 2_500),
        corners: cornersOf(camera.computeViewRectangle()),
      };
    },
  };
}

function cornersOf(view: Rectangle | undefined): LatLon[] | null {
  if (!view || Rectangle.equals(view, Rectangle.MAX_VALUE)) return null;
  const { south, west, north, east } = view;
  const corner = (lat: number, lon: number) => ({ lat: degrees(lat), lon: degrees(lon) });
  return [corner(south, west), corner(south, east), corner(north, west), corner(north, east)];
}

export function liveRecords(dataManager: AnalystLayers, layerId: string, limit: number): readonly AnalystRow[] {
  const layer = dataManager.isEnabled(layerId) ? dataManager.layers.get(layerId)?.module : undefined;
  return (layer?.getAnalystRecords?.(limit) ?? []) as readonly AnalystRow[];
}

export function globalContextOf(dataManager: Pick<DataManager, 'layers'>) {
  return dataManager.layers.get('military-awareness')?.module as GlobalContextLayer | undefined;
}

/** Null at the centre of the Earth. */
export function placeOf(position: Cartesian3): LatLon | null {
  const place: Cartographic | undefined = Cartographic.fromCartesian(position);
  return place ? latLonOf(place) : null;
}
