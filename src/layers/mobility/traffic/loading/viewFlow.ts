import { messageOf } from '../../../../../contract/messageOf.ts';
import type { DotRoad } from '../dots/dotRoads.ts';
import { FlowIndex } from '../roads/flowIndex.ts';
import { matchRoadToFlow } from '../roads/flowMatching.ts';
import { FLOW_TTL_MS, FlowKeyError } from '../roads/flowTiles.ts';
import type { ViewBounds } from '../roads/trafficRoad.ts';
import type { FlowSnapshot, TrafficSource } from '../trafficSource.ts';
import type { TrafficState } from '../trafficState.ts';
import { retryPauseMs } from './retryPause.ts';

/** Less than a request for roads may take, so that these still come when the flow hangs. */
const FLOW_TIMEOUT_MS = 11_000;

export interface ViewFlowOptions {
  source: TrafficSource;
  state: TrafficState;
  signal: AbortSignal;
}

/** The flow of one view, matched once onto each road. */
export class ViewFlow {
  /** Never fails: a failure stands in its `error`. */
  readonly snapshot: Promise<FlowSnapshot>;
  /** Null until the snapshot has come. */
  known: FlowSnapshot | null = null;
  /** When its flow came. */
  fetchedAt: number | null = null;
  /** When it is to be fetched anew. */
  renewAt = 0;
  /** In a row, those of the views before included. */
  #failures = 0;
  readonly #matched = new WeakSet<DotRoad>();
  readonly #bounds: ViewBounds;
  readonly #options: ViewFlowOptions;
  #index: FlowIndex | undefined;

  /**
   * While the camera moves, `last` is the flow of the view before. As long as that waits for its retry, its failure
   * stands for this view, too.
   */
  constructor(bounds: ViewBounds, options: ViewFlowOptions, last?: ViewFlow) {
    this.#bounds = bounds;
    this.#options = options;
    if (last) this.#failures = last.#failures;
    if (last?.known?.error && Date.now() < last.renewAt) {
      this.known = { ...last.known, segments: [] };
      this.renewAt = last.renewAt;
      this.snapshot = Promise.resolve(this.known);
      return;
    }
    this.snapshot = fetchFlow(bounds, options).then((snapshot) => {
      this.#keep(snapshot);
      if (snapshot.hasKey && !snapshot.error) this.fetchedAt = Date.now();
      return snapshot;
    });
  }

  get hasFailed(): boolean {
    return this.known?.error !== undefined || this.#options.state.flowStatus === 'unreachable';
  }

  /** How long the service wants to be left alone; for ever when it refuses the key, until there is another. */
  get retryAfterMs(): number {
    return this.known?.retryAfterMs ?? 0;
  }

  /** Fetches the flow anew, which the next load of the view then finds at hand. A failure keeps the old flow. */
  async renew(): Promise<boolean> {
    const { error, retryAfterMs } = await fetchFlow(this.#bounds, this.#options);
    this.#keep({ segments: [], hasKey: false, ...this.known, error, retryAfterMs });
    return !this.hasFailed;
  }

  #keep(snapshot: FlowSnapshot): void {
    this.known = snapshot;
    const pauseMs = this.hasFailed ? retryPauseMs(this.#failures) : FLOW_TTL_MS;
    this.#failures = this.hasFailed ? this.#failures + 1 : 0;
    this.renewAt = Date.now() + Math.max(this.retryAfterMs, pauseMs);
  }

  /** Does nothing until the snapshot has come. */
  applyTo(roads: readonly DotRoad[]): void {
    if (!this.known) return;
    const { segments } = this.known;
    this.#index ??= new FlowIndex(segments);
    for (const road of roads) {
      if (road.directFlow || road.simulatedOnly || this.#matched.has(road)) continue;
      this.#matched.add(road);
      road.flow = segments.length > 0 ? matchRoadToFlow(this.#index, road.coords, road.direction) : null;
    }
  }
}

function deriveTrafficFlowError(error: unknown): string {
  if (error instanceof FlowKeyError) return error.message;
  const { status, name } = (error ?? {}) as { status?: number | null; name?: string };
  if (name === 'TimeoutError') return 'TomTom flow timed out';
  if (status === 503) return 'TomTom key unavailable';
  if (status === 429) return 'TomTom daily budget reached';
  if (status === 502 || status === 504) return 'TomTom upstream unreachable';
  return status ? `TomTom flow error (HTTP ${status})` : 'TomTom flow unavailable';
}

function pauseAfter(error: unknown): number {
  const { status, retryAfterMs } = (error ?? {}) as { status?: number; retryAfterMs?: number };
  return status === 503 ? Number.POSITIVE_INFINITY : (retryAfterMs ?? 0);
}

async function fetchFlow(bounds: ViewBounds, options: ViewFlowOptions): Promise<FlowSnapshot> {
  const signal = AbortSignal.any([options.signal, AbortSignal.timeout(FLOW_TIMEOUT_MS)]);
  await ensureFlowStatus(options);
  if (options.state.flowStatus !== 'live') return { segments: [], hasKey: false };
  try {
    return { ...(await options.source.fetchFlowDetail(bounds, { signal })), hasKey: true };
  } catch (error) {
    if (!options.signal.aborted)
      console.warn('[Data:Traffic] Flow fetch failed (sim colors remain):', messageOf(error));
    const cause = signal.aborted ? signal.reason : error;
    return { segments: [], hasKey: true, error: deriveTrafficFlowError(cause), retryAfterMs: pauseAfter(cause) };
  }
}

async function ensureFlowStatus({ source, state, signal }: ViewFlowOptions): Promise<void> {
  if (state.flowStatus === 'live' || state.flowStatus === 'keyless') return;
  try {
    const { hasKey } = await source.getStatus({ signal });
    state.flowStatus = hasKey ? 'live' : 'keyless';
    if (hasKey) console.info('[Data:Traffic] TomTom key present — live flow mode');
  } catch (error) {
    if (signal.aborted) return;
    state.flowStatus = 'unreachable';
    console.warn('[Data:Traffic] TomTom status unreachable — simulated traffic:', messageOf(error));
  }
}
