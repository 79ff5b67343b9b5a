import type { Billboard, Cartesian3 } from '@cesium/engine';
import { vi } from 'vitest';
import { createGroundFloor } from '../../../app/ground/groundFloor.ts';
import { createGroundSnap } from '../../../app/ground/groundSnap.ts';
import type { AircraftContact, AircraftSnapshot, AircraftSnapshotSource } from '../contacts.ts';
import type { FleetRendering, FleetTracking } from '../fleet/fleetParts.ts';
import { createFleetState } from '../fleet/fleetState.ts';
import { createSnapshotApplier } from '../fleet/snapshotApplier.ts';
import { FLIGHTS_RULES } from '../flights/flightsRules.ts';
import { createFleetMotion } from '../motion/fleetMotion.ts';

export interface TestFleetOptions {
  now: () => number;
  source?: AircraftSnapshotSource;
  /** Of the ground, everywhere; null while nobody knows. */
  groundM?: () => number | null;
}

/** A fleet whose icons only hold their places. */
export function createTestFleet({ now, source, groundM = () => 100 }: TestFleetOptions) {
  const groundFloor = createGroundFloor({
    terrain: { cachedRealEllipsoidalGround: groundM, resolveEllipsoidalGround: async () => [] },
  });
  const rendering = {
    createBillboard: (id: string, _: unknown, position: Cartesian3) => ({ id, position }) as unknown as Billboard,
    applyFleetBillboardPresentation: vi.fn(),
    modelOwnsVisual: () => false,
    groundSampleExclusions: () => [],
    removeAircraft: vi.fn(),
    requestRotationPass: vi.fn(),
  } satisfies FleetRendering;
  const tracking = {
    isLeftToOtherLayer: vi.fn((_id: string) => false),
    startTrail: vi.fn(),
    updateTrackedLabelModel: vi.fn(),
    loseTracked: vi.fn(),
    applyPendingTrackingRestore: vi.fn(),
  } satisfies FleetTracking;
  const state = createFleetState({
    rules: FLIGHTS_RULES,
    source: source ?? { getSnapshot: () => Promise.reject(new Error('no feed')) },
    groundSnap: createGroundSnap({ groundFloor }),
    now,
  });
  const motion = createFleetMotion({ state, groundFloor, rendering });
  const applySnapshot = createSnapshotApplier({
    state,
    surface: { groundFloor, meshFloor: { sampleMeshFloorCells: vi.fn() } },
    geoid: { geoidHeight: () => 40 },
    rendering,
    tracking,
    motion,
  });
  return { state, motion, rendering, tracking, apply: (snapshot: AircraftSnapshot) => applySnapshot(snapshot, null) };
}

export function contact(fields: Partial<AircraftContact> & Pick<AircraftContact, 'id'>): AircraftContact {
  return {
    reference: fields.id,
    latitude: 48,
    longitude: 16,
    callsign: '',
    originCountry: null,
    positionTimeMs: null,
    contactTimeMs: fields.positionTimeMs ?? null,
    baroAltitudeM: 10_000,
    ellipsoidAltitudeM: null,
    onGround: false,
    speedMps: 250,
    courseDeg: 90,
    verticalRateMps: 0,
    category: 4,
    typeCode: null,
    registration: null,
    operator: null,
    ...fields,
  };
}

export function snapshot(observedAtMs: number | null, records: AircraftContact[], complete = true): AircraftSnapshot {
  return {
    records,
    complete,
    rejectedCount: complete ? 0 : 1,
    status: 200,
    observedAtMs,
    ageMs: 0,
    stale: false,
    freshness: 'current',
    source: 'Test',
    coverage: 'everywhere',
  };
}
