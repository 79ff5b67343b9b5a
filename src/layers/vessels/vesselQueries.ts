import { Cartesian3 } from '@cesium/engine';
import {
  type AnalystRecord,
  type DetectableObject,
  type DetectionRequest,
  type ThingDescription,
  wholeLimit,
} from '../../data/layerHooks.ts';
import { formatKnots } from '../../overlay/labels/labelKit.ts';
import type { VesselVisual } from './vesselDrawing.ts';
import { aisShipTypeName } from './vesselLook.ts';
import type { VesselRecord, VesselStore } from './vesselStore.ts';

export interface VesselQueriesOptions {
  store: VesselStore;
  getVisual(record: VesselRecord): VesselVisual;
  getSelected(): VesselRecord | null;
  isEnabled(): boolean;
}

const DEFAULT_NEARBY_LIMIT = 25;
const DEFAULT_POSITIONS_LIMIT = 800;

/** What the agent, Detection and the context panel ask about vessels. */
export function createVesselQueries({ store, getVisual, getSelected, isEnabled }: VesselQueriesOptions) {
  const positionOf = (record: VesselRecord) => getVisual(record).position;

  return {
    describeThing(id: string): ThingDescription | null {
      const record = store.byMmsi.get(id);
      if (!record) return null;
      const { mmsi, name, lat: latitude, lon: longitude, speed, course, destination } = record;
      const type = aisShipTypeName(record.type);
      const motion = { speed: speed === null ? '' : `${speed} kt`, course: course === null ? '' : `${course}°` };
      return {
        name: name || mmsi,
        kind: 'vessel',
        latitude,
        longitude,
        facts: { name, type, destination, ...motion, mmsi },
      };
    },

    /** By MMSI, or by a part of the name. */
    findByQuery(query: string) {
      const text = query.trim().toLowerCase();
      if (!text) return null;
      const record = store.byMmsi.get(text) ?? store.all.find(({ name }) => name.toLowerCase().includes(text));
      return record ? { ...describeVessel(record), position: positionOf(record) } : null;
    },

    /** Without a positive radius there is no limit of distance. */
    getNearby(centre: Cartesian3, radiusM: number, limit = DEFAULT_NEARBY_LIMIT) {
      const found: { mmsi: string; name: string; position: Cartesian3; distanceM: number }[] = [];
      for (const record of store.all) {
        const position = positionOf(record);
        const distanceM = Cartesian3.distance(centre, position);
        if (!(radiusM > 0) || distanceM <= radiusM)
          found.push({ mmsi: record.mmsi, name: record.name, position, distanceM });
      }
      return found.sort((a, b) => a.distanceM - b.distanceM).slice(0, limit > 0 ? limit : DEFAULT_NEARBY_LIMIT);
    },

    /** Null when the layer can't tell. */
    hasContact: (id: string) => (isEnabled() && store.all.length > 0 ? store.byMmsi.has(id.trim()) : null),

    getAllPositions: (limit = DEFAULT_POSITIONS_LIMIT) =>
      store.all.slice(0, limit > 0 ? limit : DEFAULT_POSITIONS_LIMIT).map((record) => ({
        id: record.mmsi,
        label: record.name || record.mmsi,
        position: positionOf(record),
        latitude: record.lat,
        longitude: record.lon,
      })),

    getAnalystRecords: (limit?: number) =>
      isEnabled() ? store.all.slice(0, wholeLimit(limit)).map(mapAnalystRecord) : [],
    mapAnalystRecord,

    getSelectedInfo() {
      const record = getSelected();
      return record && describeVessel(record);
    },

    getDetectableObjects({ maxCount, seed = 0 }: DetectionRequest = {}): DetectableObject[] {
      if (!isEnabled()) return [];
      const { all } = store;
      const stride = Math.max(1, Math.ceil(all.length / wholeLimit(maxCount, all.length)));
      const objects: DetectableObject[] = [];
      for (let index = Math.abs(Math.floor(seed)) % stride; index < all.length; index += stride) {
        const { record, billboard, position } = getVisual(all[index]!);
        if (!billboard.show) continue;
        objects.push({
          position,
          sourceId: record.mmsi,
          id: record.name || record.mmsi,
          type: 'SEA',
          skipLabel: record === getSelected(),
          klass: aisShipTypeName(record.type).toUpperCase().slice(0, 14) || undefined,
          metric: formatKnots(record.speed),
        });
      }
      return objects;
    },
  };
}

function mapAnalystRecord(record: VesselRecord): AnalystRecord<'ais-live-vessels'> & { navStatus: null } {
  const { mmsi, name, lat, lon, speed, course, type, destination } = record;
  return {
    id: name || mmsi,
    mmsi,
    name: name || null,
    lat,
    lon,
    speedKts: speed,
    courseDeg: course,
    shipType: aisShipTypeName(type) || null,
    destination: destination || null,
    navStatus: null,
  };
}

function describeVessel({ mmsi, name, lat, lon, speed, course, type }: VesselRecord) {
  return { mmsi, name, latitude: lat, longitude: lon, speedKt: speed, course, type: aisShipTypeName(type) };
}
