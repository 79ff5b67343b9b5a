import { Cartesian3, Cartographic, Math as CesiumMath, Ellipsoid } from '@cesium/engine';
import { type ThingDescription, wholeLimit } from '../../../data/layerHooks.ts';
import { formatFlightLevel } from '../../../overlay/labels/labelKit.ts';
import type { FleetIcons } from '../drawing/fleetIcons.ts';
import type { Aircraft } from '../fleet/aircraft.ts';
import type { FleetState } from '../fleet/fleetState.ts';
import type { FleetMotion } from '../motion/fleetMotion.ts';
import type { TrackedMotion } from '../motion/trackedMotion.ts';
import { contactLabel, describeAircraft } from './description.ts';
import { findAircraft } from './findAircraft.ts';
import type { FleetTerms } from './fleetTerms.ts';

/** One aircraft for the labels of the detection overlay. */
export interface DetectableAircraft {
  readonly sourceId: string;
  readonly type: 'AIR';
  position: Cartesian3;
  /** The followed aircraft has a card already. */
  skipLabel: boolean;
  id: string;
  metric: string;
}

interface Detection {
  readonly object: DetectableAircraft;
  altitudeM: number | null;
}

export interface FleetQueriesOptions {
  state: FleetState;
  motion: FleetMotion;
  trackedMotion: TrackedMotion;
  icons: Pick<FleetIcons, 'isShown'>;
  terms: FleetTerms;
  /** The aircraft that the user sits in, if any. */
  getCockpitSubject: () => string | null;
}

/** What panels, overlays and the agent ask about the fleet. Nothing here fetches anything. */
export function createFleetQueries({
  state,
  motion,
  trackedMotion,
  icons,
  terms,
  getCockpitSubject,
}: FleetQueriesOptions) {
  const { fleet } = state;
  /** Handed out again and again: the overlay asks for the whole fleet several times a second. */
  const detections = new WeakMap<Aircraft, Detection>();

  const isTracked = ({ id }: Aircraft) => id === state.trackedId;
  const isDrawn = (aircraft: Aircraft) => isTracked(aircraft) || aircraft.billboard.show || aircraft.model.isRendering;

  function placeOf(aircraft: Aircraft): Cartesian3 {
    return (isTracked(aircraft) && trackedMotion.trackedDisplayCached()) || aircraft.billboard.position;
  }

  function detect(aircraft: Aircraft): DetectableAircraft {
    const { id, record, track } = aircraft;
    let detection = detections.get(aircraft);
    if (!detection) {
      const object = {
        sourceId: id,
        type: 'AIR',
        position: Cartesian3.ZERO,
        skipLabel: false,
        id,
        metric: '',
      } as const;
      detection = { object: { ...object }, altitudeM: Number.NaN };
      detections.set(aircraft, detection);
    }
    const { object } = detection;
    object.position = (isTracked(aircraft) && trackedMotion.trackedVisualCached()) || aircraft.billboard.position;
    object.skipLabel = isTracked(aircraft);
    object.id = contactLabel(id, record);
    const altitudeM = record.isAltitudeKnown && !track.isOnGround ? record.altitudeM : null;
    if (detection.altitudeM !== altitudeM) {
      detection.altitudeM = altitudeM;
      object.metric = altitudeM === null ? '' : formatFlightLevel(altitudeM);
    }
    return Object.assign(object, terms.describeDetection(aircraft));
  }

  return Object.freeze({
    /** A share of the fleet, another one with every seed. */
    getDetectableObjects({ maxCount, seed = 0 }: { maxCount?: number; seed?: number } = {}): DetectableAircraft[] {
      if (!icons.isShown()) return [];
      const most = wholeLimit(maxCount, fleet.size);
      const stride = Math.max(1, Math.ceil(fleet.size / most));
      const phase = Math.floor(seed) % stride;
      const subject = getCockpitSubject();
      const found: DetectableAircraft[] = [];
      let index = -phase;
      for (const aircraft of fleet.values()) {
        const isItsTurn = index >= 0 && index % stride === 0;
        index += 1;
        if (!isItsTurn || aircraft.id === subject || !isDrawn(aircraft)) continue;
        found.push(detect(aircraft));
        if (found.length >= most) break;
      }
      return found;
    },

    describeThing(id: string): ThingDescription | null {
      const aircraft = fleet.get(id.toLowerCase());
      if (!aircraft) return null;
      const description = describeAircraft(aircraft, state, motion);
      const { latitude, longitude, altitudeM } = description;
      const name = contactLabel(aircraft.id, aircraft.record);
      const facts = terms.contextProperties(aircraft, description);
      return { name, kind: 'aircraft', latitude, longitude, altitudeM, facts };
    },

    findByQuery(query: string) {
      const aircraft = findAircraft(fleet.values(), String(query ?? ''));
      return aircraft && { ...describeAircraft(aircraft, state, motion), ...terms.describe(aircraft) };
    },

    /** The nearest first. */
    getNearby(
      position: Cartesian3 | null | undefined,
      radiusM?: number,
      limit = 50,
      { includeHidden = false }: { includeHidden?: boolean } = {},
    ) {
      if (!position || !icons.isShown()) return [];
      const reachM = Number(radiusM) > 0 ? Number(radiusM) : Number.POSITIVE_INFINITY;
      return [...fleet.values()]
        .filter((aircraft) => includeHidden || isDrawn(aircraft))
        .map((aircraft) => ({ aircraft, distance: Cartesian3.distance(position, placeOf(aircraft)) }))
        .filter(({ distance }) => distance <= reachM)
        .sort((a, b) => a.distance - b.distance)
        .slice(0, wholeLimit(limit, 50))
        .map(({ aircraft, distance }) => ({
          id: contactLabel(aircraft.id, aircraft.record),
          icao24: aircraft.id,
          position: placeOf(aircraft),
          distance,
          ...terms.describeNearby(aircraft),
        }));
    },

    /** Null when the layer can't tell. */
    hasContact(id: string | null | undefined): boolean | null {
      if (!icons.isShown() || fleet.size === 0) return null;
      return fleet.has(
        String(id ?? '')
          .trim()
          .toLowerCase(),
      );
    },

    /** Also while the layer is hidden. */
    getAllPositions(limit = 500) {
      return [...fleet.values()].slice(0, wholeLimit(limit, 500)).map((aircraft) => {
        const position = placeOf(aircraft);
        const { latitude, longitude, height } = Cartographic.fromCartesian(position, Ellipsoid.WGS84);
        return {
          id: aircraft.id,
          label: contactLabel(aircraft.id, aircraft.record),
          position,
          latitude: CesiumMath.toDegrees(latitude),
          longitude: CesiumMath.toDegrees(longitude),
          altitudeM: height,
          ...terms.describePosition(aircraft),
        };
      });
    },

    getAnalystRecords(limit = 2000) {
      if (!icons.isShown()) return [];
      return [...fleet.values()].slice(0, wholeLimit(limit, 2000)).map(terms.mapAnalystRecord);
    },
  });
}
