import { LiveSourceError } from '../../app/sources/liveSource.ts';

const TOOL_ERROR_CODES = ['invalid_arguments', 'unavailable', 'unsupported', 'malformed', 'retry_later'] as const;
export type ToolErrorCode = (typeof TOOL_ERROR_CODES)[number];

const LIVE_SOURCE_TO_TOOL_ERROR: Readonly<Record<string, ToolErrorCode>> = {
  limited: 'retry_later',
  denied: 'unavailable',
  unavailable: 'unavailable',
  malformed: 'malformed',
  unsupported: 'unsupported',
};

/** An expected failure of a query tool. Its message is meant for the model. */
export class ToolError extends Error {
  override readonly name = 'ToolError';
  readonly code: ToolErrorCode;
  readonly retryAfterSeconds: number | null;

  constructor(
    code: ToolErrorCode,
    message: string,
    { retryAfterSeconds = null }: { retryAfterSeconds?: number | null } = {},
  ) {
    super(message);
    if (!TOOL_ERROR_CODES.includes(code)) throw new TypeError(`Unknown tool error code: ${code}`);
    this.code = code;
    this.retryAfterSeconds = retryAfterSeconds;
  }
}

/** Gives a live feed's failure its tool error code. Any other failure passes unchanged. */
export function toToolError(cause: unknown): unknown {
  if (!(cause instanceof LiveSourceError)) return cause;
  const code = LIVE_SOURCE_TO_TOOL_ERROR[cause.code];
  if (!code) return cause;
  const waits = code === 'retry_later' && Number.isFinite(cause.retryAfterMs);
  return new ToolError(code, cause.message, {
    retryAfterSeconds: waits ? Math.ceil(cause.retryAfterMs! / 1000) : null,
  });
}

/** The failure for a response that is not OK. */
export function responseToolError(response: Response, label: string): Error {
  if (response.status !== 429) return new Error(`${label} HTTP ${response.status}`);
  const seconds = Number(response.headers.get('retry-after'));
  const retryAfterSeconds = Number.isFinite(seconds) && seconds > 0 ? seconds : null;
  return new ToolError('retry_later', `${label} is rate limited`, { retryAfterSeconds });
}
