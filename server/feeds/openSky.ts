import { createHash } from 'node:crypto';
import * as v from 'valibot';
import type { Flights, FlightTrack, StateVector } from '../../contract/flights.ts';
import { wrapDeg360 } from '../../contract/geo.ts';
import {
  DAY_MS,
  type Kept,
  MINUTE_MS,
  type Refusal,
  SECOND_MS,
  STALE_MS,
  type UpstreamAnswer,
} from '../upstream/upstream.ts';
import { UpstreamError } from '../upstream/upstreamError.ts';
import type { FeedServices } from './feed.ts';

/** The OpenSky Network. It counts credits: 400 a day for everyone, 4,000 with an account. */
export interface OpenSky {
  /** All aircraft of the world: one picture for all who ask. */
  getStates(): Promise<Kept<Flights>>;
  /** The flight under way; null when OpenSky knows of none. */
  getTrack(icao24: string): Promise<FlightTrack | null>;
  readonly auth: OpenSkyAuth;
}

/** How the server logs in, and the likely reason when OpenSky refuses it. The page chooses its message by the reason. */
export interface OpenSkyAuth {
  readonly mode: 'oauth' | 'anon';
  readonly reason: 'oauth_invalid_credentials' | 'oauth_invalid_or_missing' | 'auth_required';
}

/** A worldwide picture costs 4 credits, so an account lasts a day at this pace. */
const PICTURE_FRESH_MS = 90 * SECOND_MS;
const PICTURE_TIME_LIMIT_MS = 30 * SECOND_MS;
/** A page waits 10 s in all, and another source may have to answer still. */
const PATIENCE_MS = 5 * SECOND_MS;

export function createOpenSky(services: FeedServices): OpenSky {
  const { settings, upstream } = services;
  const { OPENSKY_CLIENT_ID: id, OPENSKY_CLIENT_SECRET: secret } = settings.keys;
  const account = id && secret ? { id, secret } : undefined;
  // The secret counts too: what was held against a mistyped one must not hold against the right one.
  const name = account ? createHash('sha256').update(`${id}:${secret}`).digest('hex').slice(0, 16) : 'anonymous';
  const refusals = createRefusals(services, `opensky refusals ${name}`);
  let login = 0;

  async function ask(question: Question, path: string, signal?: AbortSignal): Promise<UpstreamAnswer> {
    await refusals.check(question);
    const call = async () =>
      upstream.fetch({
        url: `${settings.addresses.openSky}/${path}`,
        headers: account && { authorization: `Bearer ${await getToken(account)}` },
        timeLimitMs: PICTURE_TIME_LIMIT_MS,
        accept: [404],
        pauseAfter: (refusal) => refusals.note(question, refusal),
        signal,
      });
    return call().catch((error) => {
      if (!account || !(error instanceof UpstreamError && error.status === 401)) throw error;
      login++; // the token was withdrawn early
      return call();
    });
  }

  async function getToken({ id, secret }: { id: string; secret: string }): Promise<string> {
    await refusals.check('login');
    const { value } = await upstream.get({
      key: `opensky token ${name} ${login}`,
      url: `${settings.addresses.openSkyAuth}/token`,
      headers: { 'content-type': 'application/x-www-form-urlencoded' },
      body: new URLSearchParams({
        grant_type: 'client_credentials',
        client_id: id,
        client_secret: secret,
      }).toString(),
      freshMs: 25 * MINUTE_MS, // it ends after 30
      pauseAfter: (refusal) => refusals.note('login', refusal),
      read: (answer) => v.parse(Token, answer.json()).access_token,
    });
    return value;
  }

  return {
    auth: account
      ? { mode: 'oauth', reason: 'oauth_invalid_credentials' }
      : { mode: 'anon', reason: id || secret ? 'oauth_invalid_or_missing' : 'auth_required' },
    getStates: () =>
      upstream.share({
        key: `opensky states ${name}`,
        freshMs: PICTURE_FRESH_MS,
        staleMs: STALE_MS.moving,
        timeLimitMs: PICTURE_TIME_LIMIT_MS,
        patienceMs: PATIENCE_MS,
        make: async (signal) => readStates((await ask('states', 'states/all?extended=1', signal)).json()),
      }),
    async getTrack(icao24) {
      const { value } = await upstream.share({
        key: `opensky track ${name} ${icao24}`,
        freshMs: 30 * SECOND_MS,
        staleMs: STALE_MS.moving,
        patienceMs: PATIENCE_MS,
        make: async (signal) => {
          const answer = await ask('tracks', `tracks/all?icao24=${icao24}&time=0`, signal);
          return answer.status === 404 ? null : readTrack(answer.json());
        },
      });
      return value;
    },
  };
}

const Token = v.object({ access_token: v.pipe(v.string(), v.nonEmpty()) });

/** Each has credits of its own. */
type Question = 'states' | 'tracks' | 'login';

/**
 * What OpenSky refuses one account it may grant another, so the service as a whole stays open. Kept on disk, as
 * credits come back only the next day.
 */
function createRefusals({ records, now }: FeedServices, name: string) {
  let book: Promise<Map<string, { until: number; status: number }>> | undefined;
  const read = () => {
    book ??= records.read(name).then((record) => new Map(v.parse(RefusalRecord, record)));
    return book;
  };
  return {
    async check(question: Question): Promise<void> {
      const refusal = (await read()).get(question);
      const leftMs = (refusal?.until ?? 0) - now();
      if (refusal && leftMs > 0) throw refusalError(refusal.status, leftMs);
    },
    /** Fits `pauseAfter`: the pause is kept here. */
    note(question: Question, { status, headers, retryAfterMs }: Refusal): number {
      const credits = Number(headers.get('x-rate-limit-retry-after-seconds')) * SECOND_MS;
      const pauseMs =
        status === 429
          ? Math.min(credits, DAY_MS) || retryAfterMs || 15 * MINUTE_MS
          : status === 403 || (question === 'login' && status < 500)
            ? 15 * MINUTE_MS
            : 0;
      if (pauseMs > 0) {
        void read().then((refusals) => {
          refusals.set(question, { until: now() + pauseMs, status });
          return records.write(name, [...refusals]);
        });
      }
      return 0;
    },
  };
}

const refusalError = (status: number, retryAfterMs: number) =>
  new UpstreamError('refused', 'OpenSky refuses to answer just now.', { status, retryAfterMs });

const RefusalRecord = v.fallback(
  v.array(v.tuple([v.string(), v.object({ until: v.number(), status: v.number() })])),
  [],
);

const Answer = v.object({ time: v.fallback(v.nullable(v.number()), null), states: v.nullable(v.array(v.unknown())) });

function readStates(json: unknown): Flights {
  const { time, states } = v.parse(Answer, json);
  const rows = new Map<string, StateVector>();
  for (const state of states ?? []) {
    const row = readState(state);
    if (row && !rows.has(row[0])) rows.set(row[0], row);
  }
  // The whole world is never empty, and whoever believed it would take every aircraft off the globe.
  if (rows.size === 0) throw new UpstreamError('failed', 'OpenSky sent no aircraft.');
  return { time, states: [...rows.values()] };
}

/** Checked without a schema, which would be slow for ten thousand rows. */
function readState(state: unknown): StateVector | null {
  if (!Array.isArray(state)) return null;
  const icao24 = textOrNull(state[0])?.toLowerCase();
  const [lon, lat] = [numberOrNull(state[5]), numberOrNull(state[6])];
  if (!icao24 || lon === null || lat === null || Math.abs(lat) > 90 || Math.abs(lon) > 180) return null;
  return [
    icao24,
    textOrNull(state[1]),
    textOrNull(state[2]),
    numberOrNull(state[3]),
    numberOrNull(state[4]),
    lon,
    lat,
    numberOrNull(state[7]),
    state[8] === true,
    numberOrNull(state[9]),
    typeof state[10] === 'number' ? wrapDeg360(state[10]) : null,
    numberOrNull(state[11]),
    null,
    numberOrNull(state[13]),
    null,
    null,
    null,
    numberOrNull(state[17]),
  ];
}

const Track = v.object({ path: v.array(v.unknown()) });

function readTrack(json: unknown): FlightTrack {
  const path = v.parse(Track, json).path.flatMap((row): FlightTrack['path'][number][] => {
    const [at, lat, lon, baroAltM, trackDeg] = Array.isArray(row) ? row.map(numberOrNull) : [];
    if (!at || typeof lat !== 'number' || typeof lon !== 'number') return [];
    return [[at, lat, lon, baroAltM ?? null, trackDeg ?? null, (row as unknown[])[5] === true]];
  });
  return { path: path.sort((a, b) => a[0] - b[0]) };
}

const numberOrNull = (value: unknown) => (typeof value === 'number' ? value : null);
const textOrNull = (value: unknown) => (typeof value === 'string' && value.trim()) || null;
