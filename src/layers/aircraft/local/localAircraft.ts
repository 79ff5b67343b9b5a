import { Cartesian3, Entity } from '@cesium/engine';
import { METRES_PER_FOOT } from '../../../../contract/units.ts';
import type { TrackedEntity } from '../../../overlay/selection/trackedEntity.ts';
import type { Positioned } from '../../../sdr/heardAircraft.ts';
import type { AircraftClass } from '../aircraftClasses.ts';
import { AircraftModel } from '../drawing/aircraftModel.ts';
import type { ModelCandidate } from '../drawing/modelChoice.ts';
import type { LocalAircraftMetadata } from './localEnrichment.ts';
import { type DisplayFix, LocalAircraftMotion } from './localMotion.ts';
import type { LocalAircraftRecord } from './localRecords.ts';

export const LOCAL_ADSB_ID = 'local-adsb';
export const LOCAL_ADSB_NAME = 'Local ADS-B';
export const LOCAL_ADSB_COLOR = '#ff4fd8';

/** One aircraft on the globe. */
export interface LocalAircraft extends ModelCandidate {
  /** Also that of its entity, its model and its context record. */
  readonly id: string;
  readonly entity: Entity & TrackedEntity;
  readonly motion: LocalAircraftMotion;
  record: Positioned<LocalAircraftRecord>;
  metadata: LocalAircraftMetadata | null;
  klass: AircraftClass;
  /** Where it is shown. */
  readonly position: Cartesian3;
  lat: number;
  lon: number;
  heightM: number;
  courseDeg: number | null;
  /** Height of the sea above the ellipsoid; null until the geoid has loaded. */
  geoidN: number | null;
  /** Height of the ground where it last stood or taxied: on the ground, aircraft report no altitude. */
  groundM: number | null;
  /** Where its model is drawn, which on the ground is not `position`. */
  readonly modelPosition: Cartesian3;
  /** The icon is hidden meanwhile. */
  modelOwnsVisual: boolean;
}

export const entryIdOf = (icao: string) => `${LOCAL_ADSB_ID}:${icao}`;

export function createLocalAircraft(record: Positioned<LocalAircraftRecord>): LocalAircraft {
  const id = entryIdOf(record.icao);
  const aircraft: LocalAircraft = {
    id,
    entity: Object.assign(new Entity({ id }), {
      zlmTrackedId: id,
      zlmDisplayPosition: () => aircraft.position,
      zlmVisualPosition: () => (aircraft.modelOwnsVisual ? aircraft.modelPosition : null),
    }),
    motion: new LocalAircraftMotion(),
    record,
    metadata: null,
    klass: 'airliner',
    position: new Cartesian3(),
    lat: record.lat,
    lon: record.lon,
    heightM: 0,
    courseDeg: record.trackDeg,
    geoidN: null,
    groundM: null,
    model: new AircraftModel(),
    modelPosition: new Cartesian3(),
    modelOwnsVisual: false,
    distanceM: Number.POSITIVE_INFINITY,
    modelRank: 0,
    modelRound: -1,
  };
  return aircraft;
}

/** In every frame. */
export function moveLocalAircraft(aircraft: LocalAircraft, now: number): void {
  const fix = aircraft.motion.displayAt(now);
  if (!fix) return;
  aircraft.lat = fix.lat;
  aircraft.lon = fix.lon;
  aircraft.heightM = ellipsoidHeightM(aircraft, fix);
  aircraft.courseDeg = fix.courseDeg ?? aircraft.courseDeg;
  Cartesian3.fromDegrees(fix.lon, fix.lat, aircraft.heightM, undefined, aircraft.position);
}

export function ellipsoidHeightM(
  { geoidN, groundM }: LocalAircraft,
  { altitudeFt }: Pick<DisplayFix, 'altitudeFt'>,
): number {
  return altitudeFt === null ? (groundM ?? geoidN ?? 0) : altitudeFt * METRES_PER_FOOT + (geoidN ?? 0);
}
