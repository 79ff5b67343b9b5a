import { Color } from '@cesium/engine';
import { type AircraftLayerOptions, createAircraftLayer } from '../aircraftLayer.ts';
import { MILITARY_COLOR } from '../drawing/fleetLook.ts';
import { FAST_JET_MODEL, modelOfClass } from '../drawing/modelSpecs.ts';
import type { FleetRules } from '../fleet/fleetState.ts';
import { createMilitaryTerms } from './militaryTerms.ts';

const MILITARY_RULES: FleetRules = {
  layerId: 'military',
  focusOwner: 'militaryFlights',
  name: 'Military',
  renderDelayMs: 15_000,
  unknownAltitudeM: 3_048,
  unknownTrailAltitudeM: 50,
  floorRadiusM: Number.POSITIVE_INFINITY,
  landedBelowM: 152.4,
  feedKnowsIdentity: true,
  keepsLastMotion: false,
  thinsLongTrails: true,
};

const TRACKED_COLOR = Object.freeze(Color.fromCssColorString('#FFD166'));

/** Military aircraft all over the world. While this layer is on, live flights leave them to it. */
export function createMilitaryFlightsLayer(options: AircraftLayerOptions) {
  const { militaryRegistry } = options;
  return createAircraftLayer(
    {
      identity: { id: 'military', name: 'Military Flights', icon: '🎖️', updateInterval: 15_000 },
      rules: MILITARY_RULES,
      look: {
        colorOf: () => MILITARY_COLOR,
        farColorOf: () => MILITARY_COLOR,
        trackedColor: TRACKED_COLOR,
        cardAccent: '#ffd166',
        trailColor: '#FFB800',
        iconScale: 0.7,
        modelOf: (klass) => (klass === 'fastjet' ? FAST_JET_MODEL : modelOfClass(klass)),
      },
      terms: createMilitaryTerms(options),
      trackingParam: 'selectedMilitaryTrackingId',
      getQuery: () => ({}),
      isLeftToOtherLayer: militaryRegistry.isFollowedByFlights,
      onEnabledChange: militaryRegistry.setMilitaryLayerActive,
      onSnapshot: militaryRegistry.registerMilitaryIcaos,
      describeProblem: ({ reason, freshness }) =>
        reason ?? (freshness === 'unknown' ? 'Source snapshot time unavailable' : null),
      // The aggregator is the fallback of live flights, but this layer's own source.
      adjustStats: ({ coverage: _, ...stats }) => ({ ...stats, fallback: false }),
    },
    options,
  );
}
