/** What the user's own receivers hear: the dongle in the page, and decoder programs that the server reads. */

export const RECEIVER_BANDS = ['1090', '978'] as const;
export type ReceiverBand = (typeof RECEIVER_BANDS)[number];

export const RECEIVER_SOURCES = ['webusb', 'feed'] as const;
export type ReceiverSource = (typeof RECEIVER_SOURCES)[number];

/** Times are milliseconds since 1970. */
export interface SdrAircraftRecord {
  /** Six lower-case hex digits. A leading "~" marks an unofficial address, whose digits may be another aircraft's. */
  readonly icao: string;
  readonly callsign: string | null;
  /** The emitter category, such as "A3". */
  readonly category: string | null;
  readonly onGround: boolean;
  readonly lat: number | null;
  readonly lon: number | null;
  /** Barometric; null on the ground. */
  readonly altitudeFt: number | null;
  readonly groundSpeedKt: number | null;
  readonly trackDeg: number | null;
  readonly verticalRateFpm: number | null;
  readonly lastPositionAt: number | null;
  readonly lastMessageAt: number;
  readonly messageCount: number;
  readonly rssiDbfs: number | null;
  readonly band: ReceiverBand;
  readonly source: ReceiverSource;
}

export interface DecoderFeed {
  readonly band: ReceiverBand;
  readonly label?: string;
  /** "live", "stale", "invalid" or "unreachable". */
  readonly status: string;
  readonly aircraft: number;
}

/** `/api/local-receivers/aircraft` */
export interface LocalReceiversAnswer {
  readonly configured: boolean;
  readonly generatedAt: number;
  readonly feeds: readonly DecoderFeed[];
  readonly records: readonly SdrAircraftRecord[];
}

/** After so long without a message an aircraft is forgotten, and so is a position. */
export const HEARD_WINDOW_MS = 60_000;

export function normalizeCallsign(text: string | null | undefined): string | null {
  return (
    text
      ?.replace(/[^a-z0-9]/gi, ' ')
      .trim()
      .toUpperCase() || null
  );
}

export function normalizeCategory(text: string | null | undefined): string | null {
  const category = text?.trim().toUpperCase() ?? '';
  return /^[A-D][0-7]$/.test(category) ? category : null;
}
