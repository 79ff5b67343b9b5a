import type { Billboard, Cartesian3 } from '@cesium/engine';
import type { NotGround } from '../../../app/ground/meshFloor.ts';
import type { Aircraft, AircraftRecord } from './aircraft.ts';

/** What applying a snapshot needs from the drawing. */
export interface FleetRendering {
  /** An icon with its place and id; presented right after. */
  createBillboard(id: string, record: AircraftRecord, position: Cartesian3): Billboard;
  /** Icon, size, scale and colour anew, as after a change of class or on leaving the ground. */
  applyFleetBillboardPresentation(aircraft: Aircraft): void;
  /** Whether a 3D model shows the aircraft just now. Models find the ground themselves. */
  modelOwnsVisual(aircraft: Aircraft): boolean;
  /** What isn't ground when heights are sampled: icons, models, the tracked entity. */
  groundSampleExclusions(): NotGround;
  /** Takes billboard and model off the globe. */
  removeAircraft(aircraft: Aircraft): void;
  /** A snapshot has been applied: turn all icons with the next frame. */
  requestRotationPass(): void;
}

/** What applying a snapshot needs from the tracking. */
export interface FleetTracking {
  /** Another layer shows this aircraft, so this one leaves it out. */
  isLeftToOtherLayer(id: string): boolean;
  startTrail(aircraft: Aircraft): void;
  /** The readout's text, for the tracked aircraft only. */
  updateTrackedLabelModel(aircraft: Aircraft): void;
  /** The tracked aircraft has left the feed. */
  loseTracked(): void;
  /** A shared link may wait for an aircraft that has just come. */
  applyPendingTrackingRestore(): void;
}
