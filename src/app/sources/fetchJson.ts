import * as v from 'valibot';
import { joinSignals, raceWithAbort } from '../../lib/abort.ts';
import { limitRequestTime } from '../serverClient/requestQueue.ts';
import { readBoundedJson } from './boundedReaders.ts';
import { defaultFetch, LiveSourceError, liveSourceHttpError } from './liveSource.ts';

const DEFAULT_TIMEOUT_MS = 30_000;

export interface FetchOptions extends Omit<RequestInit, 'signal'> {
  /** Names the feed in what the user reads: "USGS HTTP 503". */
  label: string;
  signal?: AbortSignal | null;
  /** For the whole response, including the body. */
  timeoutMs?: number;
  fetchImpl?: typeof fetch;
  /** Replaces the default error for a status that isn't OK. */
  httpError?: (response: Response) => Error | Promise<Error>;
}

export interface FetchJsonOptions<Schema extends v.GenericSchema> extends FetchOptions {
  schema: Schema;
  maxBytes?: number;
}

/** Asks a feed for JSON of a known form. */
export function fetchJson<Schema extends v.GenericSchema>(
  url: string,
  { schema, maxBytes = Number.POSITIVE_INFINITY, ...options }: FetchJsonOptions<Schema>,
): Promise<{ data: v.InferOutput<Schema>; headers: Headers }> {
  return fetchAndRead(url, options, async (response, signal) => ({
    data: v.parse(schema, await readBoundedJson(response, maxBytes, signal)),
    headers: response.headers,
  }));
}

/**
 * Fetches and reads a response within a timeout. Every failure becomes a `LiveSourceError` with a message for the user;
 * an abort rejects with the signal's reason.
 */
export async function fetchAndRead<Result>(
  url: string,
  { label, signal: caller, timeoutMs = DEFAULT_TIMEOUT_MS, fetchImpl = defaultFetch, httpError, ...init }: FetchOptions,
  read: (response: Response, signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  caller?.throwIfAborted();
  const limit = new AbortController();
  const signal = joinSignals(caller, limit.signal)!;
  const removeLimit = limitRequestTime(signal, timeoutMs, () => limit.abort());

  const within = <T>(work: Promise<T>, code: 'unavailable' | 'malformed', message: string) =>
    raceWithAbort(work, signal).catch((error: unknown) => {
      caller?.throwIfAborted();
      if (limit.signal.aborted) throw new LiveSourceError('unavailable', `${label} timed out`, { source: label });
      throw error instanceof LiveSourceError ? error : new LiveSourceError(code, message, { source: label });
    });

  try {
    const response = await within(fetchImpl(url, { ...init, signal }), 'unavailable', `${label} network error`);
    if (!response.ok) throw await (httpError?.(response) ?? liveSourceHttpError(response, label));
    return await within(read(response, signal), 'malformed', `Malformed ${label} response`);
  } finally {
    removeLimit();
  }
}

/** A reader for `fetchAndRead`. The content type comes in lower case, without its parameters. */
export async function readImage(response: Response) {
  return {
    contentType: (response.headers.get('content-type') ?? '').split(';')[0]!.trim().toLowerCase(),
    bytes: new Uint8Array(await response.arrayBuffer()),
  };
}

/** A schema for a list that drops invalid rows and keeps the rest. */
export function goodRows<Row extends v.GenericSchema>(row: Row) {
  return v.pipe(
    v.array(v.unknown()),
    v.transform((rows) =>
      rows.flatMap((given): v.InferOutput<Row>[] => {
        const result = v.safeParse(row, given);
        return result.success ? [result.output] : [];
      }),
    ),
  );
}
