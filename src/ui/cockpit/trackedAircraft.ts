import { AIRCRAFT_LAYERS } from '../../../contract/flights.ts';
import type { ChangeOrigin } from '../../data/dataLayer.ts';

type AircraftLayerId = 'flights' | 'military';

export interface RouteEnd {
  readonly code?: string | null;
  readonly name?: string | null;
  readonly lat?: number | null;
  readonly lon?: number | null;
}

/** The aircraft that the cockpit flies, or would fly. */
export interface TrackedAircraftInfo {
  readonly layerId: AircraftLayerId;
  readonly icao24: string;
  readonly callsign: string | null;
  readonly registration: string | null;
  readonly latitude: number;
  readonly longitude: number;
  readonly altitudeM: number | null;
  readonly onGround: boolean;
  readonly velocityMps: number | null;
  /** Its course, in degrees. */
  readonly track: number | null;
  readonly stale: boolean;
  readonly route?: { readonly origin?: RouteEnd; readonly destination?: RouteEnd } | null;
}

export interface AircraftRef {
  readonly layerId: string;
  readonly id: string;
}

/** What the cockpit asks of a layer of aircraft. */
interface CockpitAircraftLayer {
  getTrackedInfo(): Omit<TrackedAircraftInfo, 'layerId'> | null;
  refreshTr3b(id: string): unknown;
  trackById(id: string, options: { origin: ChangeOrigin }): boolean;
  stopTracking(options: { origin: ChangeOrigin }): unknown;
  refocusTrackedById(id: string): boolean;
}

export type AircraftLayers = Readonly<Partial<Record<string, CockpitAircraftLayer>>>;

/** Both layers may track something: the one that `trackedId` names wins, else the civil one. */
export function chooseTrackedAircraft(
  layers: AircraftLayers,
  trackedId: string | undefined,
): TrackedAircraftInfo | null {
  const candidates = AIRCRAFT_LAYERS.flatMap((layerId) => {
    const info = layers[layerId]?.getTrackedInfo();
    return info ? [{ ...info, layerId }] : [];
  });
  const wanted = trackedId?.toLowerCase();
  return (
    candidates.find(({ layerId, icao24 }) => `${layerId}:${icao24}`.toLowerCase() === wanted) ?? candidates[0] ?? null
  );
}

export function cockpitSubjectRef(info: TrackedAircraftInfo | null): AircraftRef | null {
  return info && { layerId: info.layerId, id: info.icao24 };
}

export function aircraftName({ callsign, registration, icao24 }: TrackedAircraftInfo): string {
  return callsign || registration || icao24 || 'AIRCRAFT';
}
