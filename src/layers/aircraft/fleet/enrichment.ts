import { BoundingSphere, type Cartesian3, Intersect, Cartesian3 as Vector } from '@cesium/engine';
import type { AircraftType, FlightRoute } from '../../../../contract/flights.ts';
import { cameraHorizonOccluder } from '../../../overlay/sprites/spritePass.ts';
import { classifyAircraft } from '../aircraftClasses.ts';
import { airlineCallsign, createLookupQueue, isAddress } from '../lookupQueue.ts';
import type { Aircraft } from './aircraft.ts';
import type { FleetRendering, FleetTracking } from './fleetParts.ts';
import { type FleetState, trackedAircraft } from './fleetState.ts';

const AMBIENT_SWEEP_MAX = 150;
const AMBIENT_BUDGET = { ceil: 300, refillTokens: 150, windowMs: 300_000 };

declare global {
  /** Set from the console, it replaces the budget for lookups that nobody asked for. */
  var __ZLM_ENRICH_AMBIENT_QA: Partial<typeof AMBIENT_BUDGET> | undefined;
}

export interface EnrichmentOptions {
  state: FleetState;
  rendering: Pick<FleetRendering, 'applyFleetBillboardPresentation'>;
  tracking: Pick<FleetTracking, 'updateTrackedLabelModel'>;
}

const sphere = new BoundingSphere(new Vector(), 1);

/**
 * Looks up the types and routes that the feed doesn't tell: a few at a time, each once, first those that the user
 * follows, then in the background the nearest in view.
 */
export function createEnrichment({ state, rendering, tracking }: EnrichmentOptions) {
  const { fleet, now } = state;
  const lookups = createLookupQueue({
    getSource: () => state.feed.source,
    getSignal: () => state.lifetime.signal,
    now,
  });
  // An aircraft may leave the feed and return, and nothing is looked up twice.
  const types = new Map<string, AircraftType & { found: true }>();
  const routes = new Map<string, FlightRoute & { found: true }>();
  /** Those that know what was found for their address. */
  let told = new WeakSet<Aircraft>();
  let ambientBudget = AMBIENT_BUDGET.ceil;
  let refilledAt: number | null = null;

  function requestTypeEnrichment(id: string, priority = false): void {
    if (!isAddress(id)) return;
    const onData = (answer: AircraftType | FlightRoute) => {
      if (!answer.found || !('typeCode' in answer)) return;
      types.set(id, answer);
      const aircraft = fleet.get(id);
      if (aircraft) applyType(aircraft, answer);
    };
    lookups.enqueue({ kind: 'type', id }, onData, priority);
  }

  function applyType(aircraft: Aircraft, answer: AircraftType & { found: true }): void {
    const { record } = aircraft;
    record.typeCode = answer.typeCode || record.typeCode;
    record.typeName = answer.typeName || record.typeName;
    record.registration = answer.registration || record.registration;
    const klass = record.typeCode ? classifyAircraft(record) : record.klass;
    if (klass !== record.klass) {
      record.klass = klass;
      aircraft.track.fliesSideways = klass === 'helicopter';
      rendering.applyFleetBillboardPresentation(aircraft);
    }
    if (aircraft.id === state.trackedId) tracking.updateTrackedLabelModel(aircraft);
  }

  function tellReturned(): void {
    for (const aircraft of fleet.values()) {
      if (told.has(aircraft)) continue;
      told.add(aircraft);
      const type = types.get(aircraft.id);
      if (type) applyType(aircraft, type);
    }
  }

  function applyRoute(id: string, { airline, origin, destination }: FlightRoute & { found: true }): void {
    const aircraft = fleet.get(id);
    if (!aircraft) return;
    aircraft.record.operator = airline || aircraft.record.operator;
    if (origin && destination) aircraft.record.route = { origin, destination };
    if (id === state.trackedId) tracking.updateTrackedLabelModel(aircraft);
  }

  function requestRouteEnrichment(aircraft: Aircraft): void {
    const { id } = aircraft;
    const callsign = airlineCallsign(aircraft.record.callsign);
    if (!callsign) return;
    const known = routes.get(callsign);
    if (known) applyRoute(id, known);
    const onData = (answer: AircraftType | FlightRoute) => {
      if (!answer.found || !('airline' in answer)) return;
      routes.set(callsign, answer);
      applyRoute(id, answer);
    };
    lookups.enqueue({ kind: 'route', id: callsign }, onData, true);
  }

  /** Not yet looked up, in the air and in sight, the nearest first. */
  function ambientCandidates(): Aircraft[] {
    const camera = state.viewer?.scene.camera;
    if (!camera) return [];
    const occluder = cameraHorizonOccluder(camera);
    const view = camera.frustum.computeCullingVolume(camera.positionWC, camera.directionWC, camera.upWC);
    const isInSight = (position: Cartesian3) => {
      Vector.clone(position, sphere.center);
      return occluder.isPointVisible(position) && view.computeVisibility(sphere) !== Intersect.OUTSIDE;
    };
    return [...fleet.values()]
      .filter(({ id, record }) => !record.onGround && !lookups.has({ kind: 'type', id }) && isAddress(id))
      .filter(({ billboard }) => isInSight(billboard.position))
      .map((aircraft) => ({
        aircraft,
        distance: Vector.distanceSquared(aircraft.billboard.position, camera.positionWC),
      }))
      .sort((a, b) => a.distance - b.distance)
      .map(({ aircraft }) => aircraft);
  }

  function refillAmbientBudget(): void {
    const { ceil, refillTokens, windowMs } = ambientBudgetKnobs();
    refilledAt ??= now();
    const windows = Math.floor((now() - refilledAt) / windowMs);
    if (windows < 1) return;
    ambientBudget = Math.min(ceil, ambientBudget + windows * refillTokens);
    refilledAt += windows * windowMs;
  }

  return Object.freeze({
    requestTypeEnrichment,

    requestRouteEnrichment,

    /** After every snapshot. */
    sweepAmbientEnrichment(): void {
      tellReturned();
      // It may fly back under a new callsign.
      const tracked = trackedAircraft(state);
      if (tracked && !tracked.record.route) requestRouteEnrichment(tracked);
      refillAmbientBudget();
      if (ambientBudget <= 0) return;
      for (const { id } of ambientCandidates().slice(0, Math.min(AMBIENT_SWEEP_MAX, ambientBudget))) {
        ambientBudget -= 1;
        requestTypeEnrichment(id);
      }
    },

    /** On `init`, and on `destroy` once the lifetime has ended. */
    reset(): void {
      lookups.reset();
      types.clear();
      routes.clear();
      told = new WeakSet();
      ambientBudget = ambientBudgetKnobs().ceil;
      refilledAt = null;
    },
    dropWaiting: lookups.dropWaiting,
    getDiagnostics: () => ({ ...lookups.getDiagnostics(), ambientBudget }),
  });
}

function ambientBudgetKnobs(): typeof AMBIENT_BUDGET {
  const own = Object.entries(globalThis.__ZLM_ENRICH_AMBIENT_QA ?? {}).filter(
    ([, value]) => Number.isFinite(value) && value > 0,
  );
  return { ...AMBIENT_BUDGET, ...Object.fromEntries(own) };
}
