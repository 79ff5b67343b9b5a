import { BoundingSphere, type Cartesian3, Intersect, Cartesian3 as Vector } from '@cesium/engine';
import type { AircraftType, FlightRoute } from '../../../../contract/flights.ts';
import { cameraHorizonOccluder } from '../../../overlay/sprites/spritePass.ts';
import { classifyAircraft } from '../aircraftClasses.ts';
import type { EnrichmentQuery } from '../contacts.ts';
import type { Aircraft } from './aircraft.ts';
import type { FleetRendering, FleetTracking } from './fleetParts.ts';
import type { FleetState } from './fleetState.ts';

const MAX_IN_FLIGHT = 4;
const DRIP_MS = 200;
const AMBIENT_SWEEP_MAX = 150;
const AMBIENT_BUDGET = { ceil: 300, refillTokens: 150, windowMs: 300_000 };

declare global {
  /** Set from the console, it replaces the budget for lookups that nobody asked for. */
  var __ZLM_ENRICH_AMBIENT_QA: Partial<typeof AMBIENT_BUDGET> | undefined;
}

interface Lookup {
  readonly key: string;
  readonly query: EnrichmentQuery;
  readonly onData: (answer: AircraftType | FlightRoute) => void;
}

export interface EnrichmentOptions {
  state: FleetState;
  rendering: Pick<FleetRendering, 'applyFleetBillboardPresentation'>;
  tracking: Pick<FleetTracking, 'updateTrackedLabelModel'>;
}

export type Enrichment = ReturnType<typeof createEnrichment>;

const sphere = new BoundingSphere(new Vector(), 1);

/**
 * Looks up the types and routes that the feed doesn't tell: a few at a time, each once, first those that the user
 * follows, then in the background the nearest in view.
 */
export function createEnrichment({ state, rendering, tracking }: EnrichmentOptions) {
  const { fleet, now } = state;
  let queue: Lookup[] = [];
  const seen = new Set<string>();
  let inFlight = 0;
  let lastDispatchAt = 0;
  let dripTimer: ReturnType<typeof setTimeout> | null = null;
  let ambientBudget = AMBIENT_BUDGET.ceil;
  let refilledAt: number | null = null;

  function enqueue(lookup: Lookup, priority: boolean): void {
    if (state.lifetime.signal.aborted) return;
    if (seen.has(lookup.key)) {
      // It may still wait behind hundreds that nobody asked for.
      const waiting = priority ? queue.findIndex(({ key }) => key === lookup.key) : -1;
      if (waiting > 0) queue.unshift(...queue.splice(waiting, 1));
      return;
    }
    seen.add(lookup.key);
    if (priority) queue.unshift(lookup);
    else queue.push(lookup);
    drain();
  }

  function drain(): void {
    while (!state.lifetime.signal.aborted && inFlight < MAX_IN_FLIGHT && queue.length > 0) {
      const waitMs = lastDispatchAt + DRIP_MS - now();
      // A clock that was set back doesn't stop the queue.
      if (waitMs > 0 && waitMs <= DRIP_MS) {
        dripTimer ??= setTimeout(() => {
          dripTimer = null;
          drain();
        }, waitMs);
        return;
      }
      lastDispatchAt = now();
      void look(queue.shift()!);
    }
  }

  async function look({ query, onData }: Lookup): Promise<void> {
    const { signal } = state.lifetime;
    inFlight += 1;
    try {
      const answer = await state.feed.source.getEnrichment?.(query, { signal });
      if (answer?.found && !signal.aborted) onData(answer);
    } catch {
      // The aircraft stays what it is.
    }
    if (signal.aborted) return; // `reset` has counted it out
    inFlight -= 1;
    drain();
  }

  function requestTypeEnrichment(id: string, priority = false): void {
    if (!isAddress(id)) return;
    const onData = (answer: AircraftType | FlightRoute) => {
      const aircraft = fleet.get(id);
      if (aircraft && 'typeCode' in answer) applyType(aircraft, answer);
    };
    enqueue({ key: typeKey(id), query: { kind: 'type', id }, onData }, priority);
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
      .filter(({ id, record }) => !record.onGround && !seen.has(typeKey(id)) && isAddress(id))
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

    /** For callsigns of airlines; a registration flown as callsign has no route. */
    requestRouteEnrichment(aircraft: Aircraft): void {
      const { id } = aircraft;
      const callsign = aircraft.record.callsign.trim().toUpperCase();
      if (!/^[A-Z]{3}\d/.test(callsign)) return;
      const onData = (answer: AircraftType | FlightRoute) => {
        const current = fleet.get(id);
        if (!current || !answer.found || !('airline' in answer)) return;
        const { airline, origin, destination } = answer;
        current.record.operator = airline || current.record.operator;
        if (origin && destination) current.record.route = { origin, destination };
        if (id === state.trackedId) tracking.updateTrackedLabelModel(current);
      };
      enqueue({ key: `r:${callsign}`, query: { kind: 'route', id: callsign }, onData }, true);
    },

    /** After every picture. */
    sweepAmbientEnrichment(): void {
      refillAmbientBudget();
      if (ambientBudget <= 0) return;
      for (const { id } of ambientCandidates().slice(0, Math.min(AMBIENT_SWEEP_MAX, ambientBudget))) {
        ambientBudget -= 1;
        requestTypeEnrichment(id);
      }
    },

    /** On `init`, and on `destroy` once the lifetime has ended. */
    reset(): void {
      if (dripTimer !== null) clearTimeout(dripTimer);
      dripTimer = null;
      queue = [];
      seen.clear();
      inFlight = 0;
      lastDispatchAt = 0;
      ambientBudget = ambientBudgetKnobs().ceil;
      refilledAt = null;
    },
    getDiagnostics: () => ({ waiting: queue.length, inFlight, asked: seen.size, ambientBudget }),
  });
}

function ambientBudgetKnobs(): typeof AMBIENT_BUDGET {
  const own = Object.entries(globalThis.__ZLM_ENRICH_AMBIENT_QA ?? {}).filter(
    ([, value]) => Number.isFinite(value) && value > 0,
  );
  return { ...AMBIENT_BUDGET, ...Object.fromEntries(own) };
}

const typeKey = (id: string) => `t:${id}`;

const isAddress = (id: string) => /^[0-9a-f]{6}$/i.test(id);
