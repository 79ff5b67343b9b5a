export type UpstreamFault = 'refused' | 'failed' | 'timeout' | 'too large' | 'unreadable';

/** An outside service gave no usable answer. The message is our own and safe to show: it holds no address and no key. */
export class UpstreamError extends Error {
  override readonly name = 'UpstreamError';
  readonly fault: UpstreamFault;
  /** The status that the service answered with. */
  readonly status?: number;
  /** How long to wait before asking again. */
  readonly retryAfterMs?: number;

  constructor(
    fault: UpstreamFault,
    message: string,
    { status, retryAfterMs, cause }: { status?: number; retryAfterMs?: number; cause?: unknown } = {},
  ) {
    super(message, { cause });
    this.fault = fault;
    this.status = status;
    this.retryAfterMs = retryAfterMs;
  }
}
