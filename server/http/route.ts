/** One exact path below the server's root. `:name` stands for one whole segment. */
export interface Route {
  readonly method: 'GET' | 'POST' | 'DELETE';
  readonly path: string;
  /** Longest time until the answer, upstream work included. */
  readonly timeLimitMs?: number;
  handle(request: Request, context: RouteContext): Response | Promise<Response>;
}

interface RouteContext {
  /** The decoded segments that the path names. */
  readonly segments: Readonly<Record<string, string>>;
  /** Ends when the time limit is over. */
  readonly signal: AbortSignal;
}
