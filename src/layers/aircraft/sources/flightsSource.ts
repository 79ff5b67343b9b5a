import type { AircraftType, FlightRoute } from '../../../../contract/flights.ts';
import {
  defaultFetch,
  feedSourceLabel,
  fetchLiveJson,
  LiveSourceError,
  liveSourceHttpError,
} from '../../../app/sources/liveSource.ts';
import { epochMsOrNull, finiteNumberOrNull, trimmedText } from '../../../app/sources/readers.ts';
import type { AircraftSnapshot, AircraftSnapshotSource } from '../contacts.ts';
import { fieldOf, normalizeAircraftRows, normalizeOpenSkyState, normalizeTrackPoints } from './aircraftRows.ts';

export interface AircraftSourceOptions {
  fetchImpl?: typeof fetch;
  now?: () => number;
}

const LABEL = 'Flights';
const STALE_AFTER_MS = 120_000;
/** The server asks for 250 nautical miles around a place near the one it is given. */
const REGION_KM = 420;

/** Civil aircraft: around a place, or of the whole world. */
export function createFlightsSource({ fetchImpl = defaultFetch, now = Date.now }: AircraftSourceOptions = {}) {
  return {
    label: 'OpenSky Network',

    async getSnapshot({ latitude, longitude }, options) {
      const isPlace = Number.isFinite(latitude) && Number.isFinite(longitude);
      const query = isPlace ? `?lat=${latitude!.toFixed(4)}&lon=${longitude!.toFixed(4)}` : '';
      const { response, payload } = await fetchLiveJson(fetchImpl, `/api/flights${query}`, options, LABEL);
      if (!response.ok) throw openSkyError(response, payload);
      const snapshot = normalizeFlightsSnapshot(response, payload, now());
      return isPlace && snapshot.coverage.includes('regional')
        ? { ...snapshot, region: { lat: latitude!, lon: longitude!, radiusKm: REGION_KM } }
        : snapshot;
    },

    async getTrack(id, options) {
      const path = `/api/flights/track?icao24=${encodeURIComponent(id)}`;
      const { response, payload } = await fetchLiveJson(fetchImpl, path, options, LABEL);
      if (!response.ok) throw liveSourceHttpError(response, LABEL);
      const layout = { baseTimeMs: 0, readsb: false };
      return { records: normalizeTrackPoints(fieldOf(payload, 'path'), layout), complete: false };
    },

    async getEnrichment({ kind, id }, options) {
      if (kind !== 'type' && kind !== 'route') throw new LiveSourceError('unsupported', 'Enrichment unavailable');
      const path = `/api/adsbdb/${kind}/${encodeURIComponent(id)}`;
      const { response, payload } = await fetchLiveJson(fetchImpl, path, options, 'adsbdb');
      if (!response.ok) throw liveSourceHttpError(response, 'adsbdb');
      return payload as AircraftType | FlightRoute | null;
    },
  } satisfies AircraftSnapshotSource;
}

function normalizeFlightsSnapshot({ status, headers }: Response, payload: unknown, nowMs: number): AircraftSnapshot {
  const rows = normalizeAircraftRows(fieldOf(payload, 'states'), normalizeOpenSkyState, ({ id }) => id, 'OpenSky');
  const observedAtMs = epochMsOrNull(fieldOf(payload, 'time'), 1000);
  // Our server's clock is to be trusted before that of somebody's laptop.
  const toldAgeMs = finiteNumberOrNull(headers.get('x-feed-age-ms')) ?? nowMs - (observedAtMs ?? 0);
  const ageMs = observedAtMs === null ? null : Math.max(0, toldAgeMs);
  const reason = headers.get('x-flight-trouble') || undefined;
  const stale = ageMs !== null && ageMs > STALE_AFTER_MS;
  const coverage = headers.get('x-flight-coverage') || 'worldwide upstream snapshot';
  return {
    ...rows,
    // A snapshot of one region says nothing about who flies elsewhere.
    complete: rows.complete && !coverage.includes('regional'),
    status,
    observedAtMs,
    ageMs,
    stale,
    freshness: ageMs === null ? 'unknown' : stale ? 'stale' : 'current',
    source: headers.get('x-flight-source') || feedSourceLabel({ headers }, LABEL),
    coverage,
    ...(reason && { reason }),
  };
}

const REASONS: Readonly<Record<string, string>> = {
  oauth_invalid_or_missing: 'OpenSky OAuth client missing/invalid',
  oauth_invalid_credentials: 'OpenSky OAuth rejected credentials',
  basic_invalid_credentials: 'OpenSky username/password rejected',
  missing_basic_creds: 'OpenSky auth missing',
  missing_oauth_and_basic_creds: 'OpenSky auth missing',
  auth_required: 'OpenSky auth required',
  forced_anonymous: 'OpenSky auth required',
};

/** Tells the user what is wrong, with their OpenSky account or otherwise, where the server knows. */
function openSkyError(response: Response, payload: unknown): LiveSourceError {
  const { headers } = response;
  const mode = (headers.get('x-opensky-auth-mode-used') ?? headers.get('x-opensky-auth') ?? '').toLowerCase();
  const reason = (headers.get('x-opensky-auth-reason') ?? '').toLowerCase();
  const error = liveSourceHttpError(response, LABEL);
  if (error.code === 'limited' && (mode === '' || mode === 'anon')) {
    error.message = 'OpenSky rate limited (anonymous)';
  } else if (error.code === 'denied') {
    const isCredentials = reason.startsWith('oauth_') || reason.startsWith('basic_');
    const general = mode === 'anon' ? 'OpenSky auth required' : 'OpenSky auth failed';
    error.message = REASONS[reason] ?? (isCredentials ? 'OpenSky auth invalid' : general);
  } else if (error.code === 'unavailable') {
    const sentence = trimmedText(fieldOf(payload, 'error')).replace(/\.$/, '');
    if (sentence) error.message += ` · ${sentence}`;
  }
  return error;
}
