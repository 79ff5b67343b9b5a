import { attempt } from '../../lib/attempt.ts';
import { readBoundedJson } from '../sources/boundedReaders.ts';
import type { BoundedRequest } from './boundedRequest.ts';
import { SharedWork } from './sharedWork.ts';

const MAX_DESCRIPTION_BYTES = 256 * 1024;
/** How long a failed look-up stands before the next need asks again. */
const METADATA_COOLDOWN_MS = 5_000;

/** The tile set's own description, and the address of its tiles with "{z}", "{x}" and "{y}". */
export interface TileSetMetadata {
  readonly template: string;
  readonly [field: string]: unknown;
}

export interface TileSetOptions {
  /** Where the tile set describes itself. */
  tileJsonUrl?: string;
  /** The tiles' address, when it needn't be looked up. */
  template?: string;
  /** The only origin that tiles may come from; that of `tileJsonUrl` unless given. */
  allowedOrigin?: string;
  /** How long its description and its tiles may be used again. */
  ttlMs?: number;
  now?: () => number;
}

class TileSetError extends Error {
  readonly status: number | null;

  constructor(
    message: string,
    /** False: the tile set can't be used as it is, and asking again won't change that. */
    readonly retryable: boolean,
    cause?: unknown,
  ) {
    super(message, { cause });
    const { name, status } = (cause ?? {}) as { name?: string; status?: number };
    if (name === 'TimeoutError') this.name = name;
    this.status = status ?? null;
  }
}

/** Learns once, for all callers, where the tiles of a set are. */
export function createTileSet(
  request: BoundedRequest,
  {
    tileJsonUrl = '',
    template,
    allowedOrigin = attempt(() => new URL(tileJsonUrl).origin),
    ttlMs = Number.POSITIVE_INFINITY,
    now = Date.now,
  }: TileSetOptions,
) {
  const lookUp = new SharedWork<TileSetMetadata>();
  let metadata: TileSetMetadata | null = null;
  let learntAt = 0;
  let failure: { readonly error: TileSetError; readonly until: number } | null = null;

  async function load(signal: AbortSignal): Promise<TileSetMetadata> {
    try {
      const description = template
        ? { tiles: [template] }
        : await request(tileJsonUrl, signal, (response, ended) =>
            readBoundedJson(response, MAX_DESCRIPTION_BYTES, ended),
          );
      signal.throwIfAborted();
      metadata = checkDescription(description, allowedOrigin);
      learntAt = now();
      return metadata;
    } catch (cause) {
      if (signal.aborted) throw cause;
      const error =
        cause instanceof TileSetError ? cause : new TileSetError('Vector tile metadata unavailable', true, cause);
      failure = { error, until: error.retryable ? now() + METADATA_COOLDOWN_MS : Number.POSITIVE_INFINITY };
      throw error;
    }
  }

  return {
    async getMetadata(signal?: AbortSignal | null, maxAgeMs = ttlMs): Promise<TileSetMetadata> {
      signal?.throwIfAborted();
      if (metadata && now() - learntAt < maxAgeMs) return metadata;
      if (failure && now() < failure.until) throw failure.error;
      return lookUp.join('metadata', signal, load);
    },
    forget(reason?: unknown): void {
      lookUp.cancelAll(reason);
      metadata = null;
      failure = null;
    },
  };
}

function checkDescription(description: unknown, allowedOrigin: string | undefined): TileSetMetadata {
  const template = (description as { tiles?: unknown[] } | null)?.tiles?.[0];
  if (typeof template !== 'string' || !['{z}', '{x}', '{y}'].every((field) => template.includes(field))) {
    throw new TileSetError('Invalid vector tile metadata', false);
  }
  const address = attempt(() => new URL(template.replace(/\{[zxy]\}/g, '0'), allowedOrigin));
  if (!address || address.origin !== allowedOrigin || address.username || address.password) {
    throw new TileSetError('Invalid vector tile origin', false);
  }
  return { ...(description as object), template };
}
