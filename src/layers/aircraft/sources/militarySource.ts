import { AIRCRAFT_AGGREGATOR } from '../../../../contract/flights.ts';
import { defaultFetch, feedSourceLabel, fetchLiveJson, liveSourceHttpError } from '../../../app/sources/liveSource.ts';
import { epochMsOrNull, finiteNumberOrNull } from '../../../app/sources/readers.ts';
import type { AircraftSnapshot, AircraftSnapshotSource, SourceCallOptions } from '../contacts.ts';
import {
  fieldOf,
  normalizeAircraftRows,
  normalizeReadsbAircraft,
  normalizeTrackPoints,
  parseAircraftIdentities,
} from './aircraftRows.ts';
import type { AircraftSourceOptions } from './flightsSource.ts';

const LABEL = 'Military aircraft';

/** Military aircraft of the whole world. */
export function createMilitarySource({ fetchImpl = defaultFetch, now = Date.now }: AircraftSourceOptions = {}) {
  async function ask(path: string, options: SourceCallOptions) {
    const answer = await fetchLiveJson(fetchImpl, path, options, LABEL);
    if (!answer.response.ok) throw liveSourceHttpError(answer.response, LABEL);
    return answer;
  }

  return {
    label: AIRCRAFT_AGGREGATOR,

    async getSnapshot(_query, options) {
      const { response, payload } = await ask('/api/military', options);
      return normalizeMilitarySnapshot(response, payload, now());
    },

    async getIdentities(_query, options) {
      return parseAircraftIdentities((await ask('/api/military', options)).payload);
    },

    async getTrack(id, options) {
      const { payload } = await ask(`/api/military/track?hex=${encodeURIComponent(id)}`, options);
      const baseTimeMs = epochMsOrNull(fieldOf(payload, 'timestamp'), 1000);
      const rows = baseTimeMs === null ? [] : fieldOf(payload, 'trace');
      return { records: normalizeTrackPoints(rows, { baseTimeMs: baseTimeMs ?? 0, readsb: true }), complete: false };
    },
  } satisfies AircraftSnapshotSource;
}

function normalizeMilitarySnapshot(response: Response, payload: unknown, nowMs: number): AircraftSnapshot {
  const { status, headers } = response;
  const ageMs = Math.max(0, finiteNumberOrNull(headers.get('x-feed-age-ms')) ?? 0);
  const observedAtMs = nowMs - ageMs;
  const stale = headers.get('x-feed-cache') === 'STALE';
  const normalize = (row: unknown) => normalizeReadsbAircraft(row, observedAtMs);
  return {
    ...normalizeAircraftRows(fieldOf(payload, 'ac'), normalize, ({ id }) => id, AIRCRAFT_AGGREGATOR),
    status,
    observedAtMs,
    ageMs,
    stale,
    freshness: stale ? 'stale' : 'current',
    source: feedSourceLabel(response, LABEL),
    coverage: 'military upstream snapshot',
  };
}
