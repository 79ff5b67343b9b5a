/** What `/api/vessels` and `/api/vessels/track` answer. */

export interface VesselRow {
  readonly mmsi: string;
  readonly lat: number;
  readonly lon: number;
  readonly name?: string;
  readonly imo?: string;
  /** An AIS ship-type code, or a word. */
  readonly type?: string;
  readonly destination?: string;
  /** Knots. */
  readonly speed: number | null;
  readonly course: number | null;
  readonly heading: number | null;
  /** Seconds since 1970. */
  readonly last_position_epoch: number;
}

/** How the server's connection to the AIS service is doing. Times are milliseconds since 1970. */
export interface AisTransport {
  readonly status: 'live' | 'connecting' | 'reconnecting' | 'down' | 'stale' | 'auth-failed';
  readonly lastMessageAt: number | null;
  readonly nextAttemptAt?: number;
  readonly silentForMs?: number;
  readonly reconnectAttempt?: number;
}

export interface Vessels extends AisTransport {
  readonly rows: readonly VesselRow[];
  /** The server has not listened long enough to know which ships there are. */
  readonly refreshing: boolean;
  readonly newestPositionAt: number | null;
}

export interface VesselTrack {
  /** Oldest first; `t` in seconds since 1970. */
  readonly samples: readonly { readonly lat: number; readonly lon: number; readonly t: number }[];
}
