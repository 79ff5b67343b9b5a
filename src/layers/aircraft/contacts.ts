import type { AircraftType, FlightRoute } from '../../../contract/flights.ts';
import type { Circle } from '../../data/loadedArea.ts';

/** One aircraft as a feed reports it. What the feed doesn't know is null. */
export interface AircraftContact {
  /** The ICAO address: six hexadecimal digits in lower case. */
  readonly id: string;
  /** What `getTrack` wants to hear. */
  readonly reference: string;
  readonly latitude: number;
  readonly longitude: number;
  /** Empty when unknown. */
  readonly callsign: string;
  readonly originCountry: string | null;
  /** When it was at that position, and when it was heard last. Milliseconds since 1970. */
  readonly positionTimeMs: number | null;
  readonly contactTimeMs: number | null;
  readonly baroAltitudeM: number | null;
  readonly ellipsoidAltitudeM: number | null;
  readonly onGround: boolean;
  readonly speedMps: number | null;
  /** Over ground, from true north. */
  readonly courseDeg: number | null;
  readonly verticalRateMps: number | null;
  /** The emitter category: OpenSky's number, or a letter and a digit. */
  readonly category: number | string | null;
  readonly typeCode: string | null;
  readonly registration: string | null;
  readonly operator: string | null;
}

/** What a feed knew at one moment. */
export interface AircraftSnapshot {
  /** Each aircraft once. */
  readonly records: readonly AircraftContact[];
  /** No row was unusable, so an aircraft that is missing here wasn't heard. */
  readonly complete: boolean;
  /** A snapshot of one region says nothing of the rest of the world. */
  readonly region?: Circle;
  readonly rejectedCount: number;
  readonly status: number;
  /** When the snapshot was taken. */
  readonly observedAtMs: number | null;
  readonly ageMs: number | null;
  readonly stale: boolean;
  readonly freshness: 'current' | 'stale' | 'unknown';
  /** For the user: who told it, what it covers, and what is wrong with it. */
  readonly source: string;
  readonly coverage: string;
  readonly reason?: string;
}

export interface TrackPoint {
  readonly latitude: number;
  readonly longitude: number;
  readonly observedAtMs: number;
  readonly baroAltitudeM: number | null;
  readonly ellipsoidAltitudeM: null;
  readonly onGround: boolean;
}

interface AircraftTrackHistory {
  readonly records: readonly TrackPoint[];
  readonly complete: false;
}

export interface AircraftQuery {
  readonly latitude?: number;
  readonly longitude?: number;
}

export interface EnrichmentQuery {
  /** What is asked for: the type behind an ICAO address, or the route behind a callsign. */
  readonly kind: 'type' | 'route';
  readonly id: string;
}

export interface SourceCallOptions {
  readonly signal?: AbortSignal | null;
}

/** A feed of aircraft. What it can't do, it lacks. */
export interface AircraftSnapshotSource {
  readonly label?: string;
  /** Rejects with a `LiveSourceError`, or as cancelled. */
  getSnapshot(query: AircraftQuery, options: SourceCallOptions): Promise<AircraftSnapshot>;
  getTrack?(reference: string, options: SourceCallOptions): Promise<AircraftTrackHistory>;
  /** Null when the answer makes no sense. */
  getEnrichment?(query: EnrichmentQuery, options: SourceCallOptions): Promise<AircraftType | FlightRoute | null>;
  /** The ICAO addresses alone. */
  getIdentities?(query: AircraftQuery, options: SourceCallOptions): Promise<readonly string[]>;
}
