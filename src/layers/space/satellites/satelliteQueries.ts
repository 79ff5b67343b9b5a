import { type Cartesian3, Cartographic } from '@cesium/engine';
import { degrees } from '../../../../contract/geo.ts';
import {
  type AnalystRecord,
  type DetectableObject,
  type DetectionRequest,
  type ThingDescription,
  wholeLimit,
} from '../../../data/layerHooks.ts';
import { bestNameMatch, createTleLookup, orbitTrackFromRecord, type TrackLookup } from '../orbits/orbitTracks.ts';
import { type PassSearch, predictSatellitePass } from '../orbits/passes.ts';
import { propagatePosition, type SatellitePosition, worldPositionOf } from '../orbits/propagation.ts';
import type { Satellite, SatelliteCatalog } from './satelliteCatalog.ts';
import { ISS_NORAD_ID, satelliteClassLabel } from './satelliteClasses.ts';
import { satelliteFacts } from './satelliteLabels.ts';
import type { SatelliteTracking } from './satelliteTracking.ts';

export type PassRequest = Pick<PassSearch, 'latDeg' | 'lonDeg' | 'minElevDeg' | 'requireVisible'> & { fromMs?: number };

const MAX_TARGET_LENGTH = 120;
const MAX_CANDIDATES = 8;

export interface SatelliteQueriesOptions {
  catalog: SatelliteCatalog;
  tracking: SatelliteTracking;
  isOn: () => boolean;
  now: () => number;
}

/** What Detection, the agent and the missions layer ask of the catalog. */
export function createSatelliteQueries({ catalog, tracking, isOn, now }: SatelliteQueriesOptions) {
  const detectables = new WeakMap<Satellite, DetectableObject & { skipLabel: boolean }>();
  const byNumber = (query: string) => (/^\d+$/.test(query) ? catalog.byId.get(Number(query)) : undefined);
  const byName = (matches: (name: string) => boolean) =>
    [...catalog.byId.values()].filter(({ name }) => matches(name.toLowerCase()));

  function detectableOf(satellite: Satellite, position: Cartesian3): DetectableObject {
    const { noradId: sourceId, name: id } = satellite;
    let object = detectables.get(satellite);
    if (!object) {
      // The point writes each new position into this one object.
      object = { sourceId, id, type: 'SAT', klass: satelliteClassLabel(satellite), position, skipLabel: false };
      detectables.set(satellite, object);
    }
    object.skipLabel = sourceId === tracking.satellite?.noradId;
    return object;
  }

  function getNextSatellitePass(noradId: number, { fromMs = now(), ...observer }: PassRequest) {
    const satrec = catalog.byId.get(noradId)?.satrec;
    if (!satrec) return { status: 'no-tle' } as const;
    const pass = predictSatellitePass({ ...observer, satrec, fromMs });
    return pass ? ({ status: 'ok', pass } as const) : ({ status: 'none' } as const);
  }

  return {
    /** An even sample of the core catalog. The Starlink shell is never part of it. */
    getDetectableObjects({ maxCount, seed = 0 }: DetectionRequest = {}): DetectableObject[] {
      if (!catalog.points.show) return [];
      const drawnCount = Math.max(1, catalog.count - catalog.dense.length);
      const cap = wholeLimit(maxCount, drawnCount);
      const stride = Math.ceil(drawnCount / cap);
      const phase = Number.isFinite(seed) ? Math.trunc(seed) : 0;
      const objects: DetectableObject[] = [];
      let index = 0;
      for (const satellite of catalog.core) {
        if (!satellite.point || (index++ - phase) % stride !== 0 || tracking.isDocked(satellite.noradId)) continue;
        objects.push(detectableOf(satellite, satellite.point.position));
      }
      return objects;
    },

    describeThing(id: string): ThingDescription | null {
      const satellite = byNumber(id);
      const place = satellite && propagatePosition(satellite.satrec, new Date(now()));
      if (!place) return null;
      const { latitude, longitude, altitude: altitudeM } = place;
      const { name, noradId, class: satelliteClass, altitude } = satelliteFacts(satellite, place);
      const facts = { name, class: satelliteClass, altitude, noradId };
      return { name, kind: 'satellite', latitude, longitude, altitudeM, facts };
    },

    findByQuery(query: string) {
      const wanted = query.trim().toLowerCase();
      const satellite = wanted ? (byNumber(wanted) ?? byName((name) => name.includes(wanted))[0]) : undefined;
      const place = satellite && propagatePosition(satellite.satrec, new Date(now()));
      if (!place) return null;
      const { latitude, longitude, altitude: altitudeM } = place;
      const { noradId, name } = satellite;
      return { noradId, name, position: worldPositionOf(place), latitude, longitude, altitudeM };
    },

    getAllPositions(limit = 300) {
      return catalog.core
        .flatMap(({ noradId: id, name: label, point }) => {
          const place = point && placeOf(point.position);
          if (!place) return [];
          const { latitude, longitude, altitude: altitudeM } = place;
          return [{ id, label, position: point.position, latitude, longitude, altitudeM }];
        })
        .slice(0, limit > 0 ? wholeLimit(limit, 300) : 300);
    },

    getAnalystRecords(limit?: number): AnalystRecord<'satellites'>[] {
      if (!isOn()) return [];
      const date = new Date(now());
      const records: AnalystRecord<'satellites'>[] = [];
      for (const satellite of catalog.byId.values()) {
        const { satrec, point } = satellite;
        const place = propagatePosition(satrec, date) ?? (point && placeOf(point.position));
        if (place && records.push(satelliteAnalystRecord(satellite, place)) >= wholeLimit(limit)) break;
      }
      return records;
    },

    /** Some 15,000 satellites are up there, and the catalog holds only the best known. */
    getLoadedArea: () => ({ parts: [], hint: 'Only the best-known satellites are loaded; DENSE adds all of Starlink' }),

    getNextSatellitePass,
    getNextIssPass: (request: PassRequest) => getNextSatellitePass(ISS_NORAD_ID, request),

    /** Digits are a NORAD number. A whole name wins over names that only contain it. */
    resolveSatelliteForPass(target: string | number) {
      const wanted = String(target).trim().toLowerCase();
      if (!wanted || wanted.length > MAX_TARGET_LENGTH) return { status: 'not-found' } as const;
      const isNumber = /^\d+$/.test(wanted);
      let matches = isNumber ? [byNumber(wanted) ?? []].flat() : byName((name) => name === wanted);
      if (matches.length === 0 && !isNumber) matches = byName((name) => name.includes(wanted));
      const candidates = matches.slice(0, MAX_CANDIDATES).map(({ noradId, name }) => ({ noradId, name }));
      if (matches.length > 1) return { status: 'ambiguous', candidates, totalMatches: matches.length } as const;
      return candidates[0] ? ({ status: 'ok', ...candidates[0] } as const) : ({ status: 'not-found' } as const);
    },

    getSatelliteOrbitTrack(query: string, lookup?: TrackLookup) {
      const satellite =
        byNumber(query.trim()) ?? bestNameMatch(catalog.byId.values(), query, ({ launchYear }) => launchYear, lookup);
      return satellite && orbitTrackFromRecord(satellite.name, satellite.satrec, new Date(now()));
    },
    findSatelliteOrbitTrackInTle: createTleLookup(now),
  };
}

function satelliteAnalystRecord(satellite: Satellite, place: SatellitePosition): AnalystRecord<'satellites'> {
  const { noradId, name, group } = satellite;
  const { latitude: lat, longitude: lon, altitude: altitudeM, speedMps } = place;
  const satelliteClass = satelliteClassLabel(satellite);
  return { id: name, noradId: String(noradId), name, lat, lon, altitudeM, speedMps, satelliteClass, group };
}

function placeOf(position: Cartesian3): SatellitePosition | null {
  const place: Cartographic | undefined = Cartographic.fromCartesian(position);
  if (!place) return null;
  const { longitude, latitude, height } = place;
  return { longitude: degrees(longitude), latitude: degrees(latitude), altitude: height, speedMps: null };
}
