import { Cartesian3 } from '@cesium/engine';
import type { LatLon } from '../../../../contract/geo.ts';
import type { Geoid } from '../../../app/ground/geoid.ts';
import type { SurfaceServices } from '../../../app/ground/surfaceServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { AircraftContact, AircraftSnapshot } from '../contacts.ts';
import { AircraftTrack, type FlightFix, MAX_PAUSE_MS } from '../motion/aircraftTrack.ts';
import { DisplayFloor } from '../motion/displayFloor.ts';
import type { FleetMotion } from '../motion/fleetMotion.ts';
import { type Absence, isLikelyLanded, judgeAbsence } from './absence.ts';
import { type Aircraft, type AircraftRecord, undrawn } from './aircraft.ts';
import type { FleetRendering, FleetTracking } from './fleetParts.ts';
import { type FleetState, placeBelow } from './fleetState.ts';
import { isWithinReach } from './plausibleFix.ts';
import { receiveContact } from './receiveContact.ts';

export interface SnapshotApplierOptions {
  state: FleetState;
  surface: Pick<SurfaceServices, 'groundFloor'> & {
    readonly meshFloor: Pick<SurfaceServices['meshFloor'], 'sampleMeshFloorCells'>;
  };
  geoid: Pick<Geoid, 'geoidHeight'>;
  rendering: FleetRendering;
  tracking: FleetTracking;
  motion: FleetMotion;
}

interface AppliedSnapshot {
  /** Aircraft on the globe. */
  readonly count: number;
  /** Everyone in the snapshot, also those left to another layer. */
  readonly ids: ReadonlySet<string>;
}

export type ApplySnapshot = (snapshot: AircraftSnapshot, viewer: GlobeViewer | null) => AppliedSnapshot;

/** A smaller jump of the shown time is no jump. */
const TIME_JUMP_MS = 1_000;
const CULL_BELOW_M = 10;
const CULL_LIFT_M = 12;

const place = new Cartesian3();

/** Brings the fleet in line with a feed's snapshot: who is new, who moved, who is gone. */
export function createSnapshotApplier({
  state,
  surface: { groundFloor, meshFloor },
  geoid,
  rendering,
  tracking,
  motion,
}: SnapshotApplierOptions): ApplySnapshot {
  const { rules, fleet, clock } = state;
  /** Of the newest snapshot so far. */
  let newestSnapshotMs = Number.NEGATIVE_INFINITY;

  return (snapshot, viewer) => {
    const snapshotMs = snapshot.observedAtMs ?? newestPosition(snapshot.records);
    const answeredAtMs = snapshot.observedAtMs === null ? state.now() : snapshot.observedAtMs + (snapshot.ageMs ?? 0);
    const beforeMs = clock.shownMs();
    const shownMs = setClock(answeredAtMs, beforeMs);
    const hasPaused = shownMs - beforeMs > MAX_PAUSE_MS;
    const scene = (viewer ?? state.viewer)?.scene;
    const below = placeBelow(viewer ?? state.viewer);
    const warmPoints: LatLon[] = [];
    const ids = new Set<string>();
    const applied = new Set<string>();

    for (const contact of snapshot.records) {
      ids.add(contact.id);
      const known = fleet.get(contact.id);
      if (tracking.isLeftToOtherLayer(contact.id)) {
        if (known) remove(known);
        continue;
      }
      applied.add(contact.id);
      apply(contact, known, { snapshotMs, answeredAtMs, shownMs, hasPaused, below, warmPoints });
    }
    // An old snapshot that comes late says nothing about who is missing now.
    if (snapshotMs === null || snapshotMs >= newestSnapshotMs) {
      const isNewSnapshot = snapshotMs === null || snapshotMs > newestSnapshotMs;
      for (const aircraft of fleet.values()) {
        if (!applied.has(aircraft.id)) miss(aircraft, { complete: snapshot.complete, isNewSnapshot });
      }
    }
    newestSnapshotMs = Math.max(newestSnapshotMs, snapshotMs ?? newestSnapshotMs);

    rendering.requestRotationPass();
    if (below) motion.collectDisplayCorridorCells(warmPoints, below);
    if (scene && warmPoints.length > 0) {
      const excludeObjects = rendering.groundSampleExclusions();
      meshFloor.sampleMeshFloorCells(scene, warmPoints, {
        excludeObjects,
        viewerLat: below?.lat,
        viewerLon: below?.lon,
      });
    }
    void motion.settleOnGround(warmPoints);
    return { count: fleet.size, ids };
  };

  /** Sets the shown time by the feed's. Where it jumps, aircraft fly on from where they were shown, but not after a pause. */
  function setClock(answeredAtMs: number, beforeMs: number): number {
    clock.observe(answeredAtMs);
    const shownMs = clock.shownMs();
    if (Math.abs(shownMs - beforeMs) > TIME_JUMP_MS) {
      for (const aircraft of fleet.values()) {
        aircraft.displayCourseDeg = null;
        aircraft.track.change(beforeMs, () => {}, shownMs);
      }
    }
    return shownMs;
  }

  interface Applying {
    readonly snapshotMs: number | null;
    /** In the feed's time. Rows near the view may be newer than the snapshot, but never newer than this. */
    readonly answeredAtMs: number;
    readonly shownMs: number;
    /** The layer was off or the device asleep: aircraft begin anew where they are now. */
    readonly hasPaused: boolean;
    readonly below: LatLon | null;
    readonly warmPoints: LatLon[];
  }

  function apply(contact: AircraftContact, known: Aircraft | undefined, applying: Applying): void {
    const { snapshotMs, answeredAtMs, below, warmPoints } = applying;
    const previous = known?.record ?? null;
    const positionTimeMs = Math.min(timeOfPosition(contact, previous, snapshotMs ?? answeredAtMs), answeredAtMs);
    if (known) {
      known.missedPolls = 0;
      known.missedSnapshots = 0;
      if (positionTimeMs < known.record.positionTimeMs || isDoubtful(known, contact, positionTimeMs)) return;
    }
    const record = receiveContact(contact, previous, {
      rules,
      groundFloor,
      undulationAt: state.geoidReady ? geoid.geoidHeight : null,
      viewer: below,
      isTracked: contact.id === state.trackedId,
      positionTimeMs,
      receivedAtMs: state.now(),
      floorWarmPoints: warmPoints,
    });
    const fix: FlightFix = {
      epochMs: positionTimeMs,
      position: Cartesian3.fromDegrees(record.longitude, record.latitude, record.renderAltitudeM),
      speedMps: record.speedMps,
      courseDeg: record.courseDeg,
      isOnGround: record.onGround,
      climbMps: record.verticalRateMps,
    };
    if (known) update(known, record, fix, applying);
    else add(contact.id, record, fix, applying);
  }

  function add(id: string, record: AircraftRecord, fix: FlightFix, { snapshotMs, shownMs }: Applying): void {
    const track = new AircraftTrack();
    track.fliesSideways = record.klass === 'helicopter';
    track.addFix(fix, shownMs);
    track.coast(record.lastContactMs, snapshotMs);
    const floor = new DisplayFloor(groundFloor);
    track.locate(shownMs, place);
    if (track.isOnGround) floor.lift(place, shownMs);
    const aircraft: Aircraft = {
      id,
      record,
      track,
      floor,
      missedPolls: 0,
      missedSnapshots: 0,
      doubtfulFix: null,
      billboard: rendering.createBillboard(id, record, place),
      cullPosition: cullPositionOf(record),
      ...undrawn(),
    };
    fleet.set(id, aircraft);
    rendering.applyFleetBillboardPresentation(aircraft);
  }

  function update(aircraft: Aircraft, record: AircraftRecord, fix: FlightFix, applying: Applying): void {
    const { snapshotMs, shownMs, hasPaused } = applying;
    const { track, record: previous } = aircraft;
    const hasFlipped = record.onGround !== previous.onGround;
    const hasNewClass = record.klass !== previous.klass;
    const isTracked = aircraft.id === state.trackedId;
    aircraft.record = record;
    aircraft.cullPosition = cullPositionOf(record);
    track.fliesSideways = record.klass === 'helicopter';
    if (hasFlipped) state.groundSnap.forget(aircraft.id);

    if (hasPaused) track.restart();
    track.change(shownMs, () => {
      if (!isWithinReach(previous, record)) track.restart();
      if (!track.addFix(fix, shownMs)) {
        const last = track.fixes.at(-1);
        if (last?.speedMps !== fix.speedMps || last.courseDeg !== fix.courseDeg) {
          track.inventFix({ ...fix, epochMs: record.lastContactMs ?? snapshotMs ?? fix.epochMs }, shownMs);
        }
      }
      track.coast(record.lastContactMs, snapshotMs);
    });

    if (hasNewClass || hasFlipped) rendering.applyFleetBillboardPresentation(aircraft);
    if (!isTracked) return;
    if (hasFlipped && !record.onGround) tracking.startTrail(aircraft);
    tracking.updateTrackedLabelModel(aircraft);
  }

  function miss(aircraft: Aircraft, absence: Pick<Absence, 'complete' | 'isNewSnapshot'>): void {
    const verdict = judgeAbsence(aircraft, {
      ...absence,
      nowMs: state.now(),
      likelyLanded: isLikelyLanded(aircraft.record, rules.landedBelowM),
    });
    const isTracked = aircraft.id === state.trackedId;
    if (verdict === 'stale' && isTracked) tracking.updateTrackedLabelModel(aircraft);
    if (verdict === 'remove') {
      if (isTracked) tracking.loseTracked();
      remove(aircraft);
    }
  }

  function remove(aircraft: Aircraft): void {
    fleet.delete(aircraft.id);
    state.groundSnap.forget(aircraft.id);
    rendering.removeAircraft(aircraft);
  }
}

/** Some feeds leave the time out, and repeat an old position for as long as they hear the aircraft at all. */
function timeOfPosition(contact: AircraftContact, previous: AircraftRecord | null, snapshotMs: number): number {
  if (contact.positionTimeMs !== null) return contact.positionTimeMs;
  const isRepeated = contact.latitude === previous?.latitude && contact.longitude === previous.longitude;
  return isRepeated ? previous.positionTimeMs : snapshotMs;
}

/** A place out of reach counts only when the next report confirms it. */
function isDoubtful(aircraft: Aircraft, contact: AircraftContact, positionTimeMs: number): boolean {
  const { record, doubtfulFix } = aircraft;
  const { latitude, longitude, speedMps } = contact;
  const fix = { latitude, longitude, positionTimeMs, speedMps: speedMps ?? record.speedMps };
  const isConfirmed =
    doubtfulFix !== null && positionTimeMs > doubtfulFix.positionTimeMs && isWithinReach(doubtfulFix, fix);
  const isDoubted = !isConfirmed && !isWithinReach(record, fix);
  aircraft.doubtfulFix = isDoubted ? fix : null;
  return isDoubted;
}

function newestPosition(records: readonly AircraftContact[]): number | null {
  const newestMs = records.reduce((newest, { positionTimeMs }) => Math.max(newest, positionTimeMs ?? 0), 0);
  return newestMs || null;
}

/** A point on the ground is soon taken for hidden by the Earth it stands on. */
function cullPositionOf({ longitude, latitude, renderAltitudeM }: AircraftRecord): Cartesian3 | null {
  return renderAltitudeM < CULL_BELOW_M ? Cartesian3.fromDegrees(longitude, latitude, CULL_LIFT_M) : null;
}
