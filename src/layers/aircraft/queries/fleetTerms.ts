import type { Aircraft } from '../fleet/aircraft.ts';
import type { AircraftDescription } from './description.ts';

/**
 * How a layer speaks of its aircraft. Feeds know different things, so each layer adds its own to what all of them say.
 */
export interface FleetTerms {
  /** Of the card: lines, the first one its title. */
  cardText(aircraft: Aircraft, description: AircraftDescription): string;
  /** Values of the selected aircraft, for panels and the agent. */
  contextProperties(aircraft: Aircraft, description: AircraftDescription): Readonly<Record<string, string>>;
  describe(aircraft: Aircraft): object;
  describeNearby(aircraft: Aircraft): object;
  describePosition(aircraft: Aircraft): object;
  describeDetection(aircraft: Aircraft): object;
  mapAnalystRecord(aircraft: Pick<Aircraft, 'id' | 'record'>): object;
  /** Why a shared aircraft can't be followed while the feed is down. */
  sourceUnavailable(source: string): string;
}
