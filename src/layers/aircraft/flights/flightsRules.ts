import type { FleetRules } from '../fleet/fleetState.ts';

export const FLIGHTS_RULES: FleetRules = {
  layerId: 'flights',
  focusOwner: 'flights',
  name: 'Flights',
  renderDelayMs: 30_000,
  unknownAltitudeM: 10_000,
  unknownTrailAltitudeM: 10_000,
  floorRadiusM: 150_000,
  landedBelowM: 150,
  feedKnowsIdentity: false,
  keepsLastMotion: true,
  thinsLongTrails: false,
};
