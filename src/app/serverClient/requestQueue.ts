/** A browser opens no more connections to one server. */
const MAX_IN_FLIGHT = 6;
/** Beyond the first request of each feed, for all feeds together: three feeds that hang leave one connection free. */
const MAX_EXTRA = 2;

interface TimeLimit {
  stop(): void;
  start(): void;
}

const timeLimits = new WeakMap<AbortSignal, TimeLimit>();

/**
 * Shares the browser's connections to the companion server among its feeds. The browser's own queue is first come,
 * first served, so one layer with many requests to a service that hangs would block all others.
 */
export function queueServerRequests(plainFetch: typeof fetch, pageUrl: string): typeof fetch {
  /** The feed of each request that has no response yet. */
  const inFlight: string[] = [];
  const waiting = new Set<{ feed: string; send(): void }>();

  const maySend = (feed: string) =>
    inFlight.length < MAX_IN_FLIGHT &&
    (!inFlight.includes(feed) || inFlight.length - new Set(inFlight).size < MAX_EXTRA);

  async function send(feed: string, ...request: Parameters<typeof fetch>): Promise<Response> {
    inFlight.push(feed);
    try {
      return await plainFetch(...request);
    } finally {
      inFlight.splice(inFlight.indexOf(feed), 1);
      for (const next of waiting) if (maySend(next.feed)) next.send();
    }
  }

  return (target, options) => {
    const request = target instanceof Request ? target : null;
    const feed = feedOf(request?.url ?? String(target), pageUrl);
    const signal = options?.signal ?? request?.signal;
    if (!feed || signal?.aborted) return plainFetch(target, options);
    if (maySend(feed)) return send(feed, target, options);

    return new Promise((resolve, reject) => {
      const timeLimit = signal && timeLimits.get(signal);
      const giveUp = () => {
        waiting.delete(turn);
        reject(signal?.reason);
      };
      const turn = {
        feed,
        send() {
          waiting.delete(turn);
          signal?.removeEventListener('abort', giveUp);
          timeLimit?.start();
          resolve(send(feed, target, options));
        },
      };
      timeLimit?.stop();
      signal?.addEventListener('abort', giveUp, { once: true });
      waiting.add(turn);
    });
  };
}

/**
 * Calls `onTimeout` when the request with this signal takes too long. Its time in the queue doesn't count, as that
 * says nothing about the feed. Returns the removal.
 */
export function limitRequestTime(signal: AbortSignal, timeoutMs: number, onTimeout: () => void): () => void {
  let timer: ReturnType<typeof setTimeout>;
  const timeLimit: TimeLimit = {
    stop: () => clearTimeout(timer),
    start() {
      timer = setTimeout(onTimeout, timeoutMs);
    },
  };
  timeLimits.set(signal, timeLimit);
  timeLimit.start();
  return timeLimit.stop;
}

/** `weather` for `/api/weather/tile`; undefined for files and for other servers. */
function feedOf(url: string, pageUrl: string): string | undefined {
  if (!url.includes('/api/') || !URL.canParse(url, pageUrl)) return undefined;
  const { origin, pathname } = new URL(url, pageUrl);
  return origin === new URL(pageUrl).origin ? /^\/api\/([^/]+)/.exec(pathname)?.[1] : undefined;
}
