import { raceWithAbort } from '../../../../lib/abort.ts';
import { type DotRoad, parseRoads } from '../dots/dotRoads.ts';
import { roadTilesError } from '../roads/osmRoads.ts';
import { effectiveRoadMode, type RoadMode, type TrafficRoad, type ViewBounds } from '../roads/trafficRoad.ts';
import type { TrafficSource } from '../trafficSource.ts';
import type { TrafficState } from '../trafficState.ts';
import type { RoadCache } from './roadCache.ts';
import { type PaintTools, type Stage, StagedPaint } from './stagedPaint.ts';
import { boundsKey, TRAFFIC_LOCAL_ROADS_MAX_ALTITUDE_M } from './viewCoverage.ts';
import { ViewFlow } from './viewFlow.ts';

const PASSES = { major: { majorOnly: true, timeoutMs: 12_000 }, full: { majorOnly: false, timeoutMs: 20_000 } };

export interface RoadLoadOptions extends PaintTools {
  source: TrafficSource;
  state: TrafficState;
  cache: RoadCache;
}

/** Loads the roads of one view: the major ones first, which are quick, then the local ones if the camera is low. */
export class RoadLoad {
  readonly bounds: ViewBounds;
  readonly flow: ViewFlow;
  readonly stages: StagedPaint;
  /** Settles when the load is done, has failed or is cancelled; never fails. */
  readonly done: Promise<void>;
  isFetching = true;
  /** Its roads are on the globe. */
  isShown = false;
  isRetryable = true;
  roadSource: RoadMode;
  /** Nothing could be shown. */
  roadError: string | null = null;
  /** The major roads show, the local ones failed. */
  detailError: string | null = null;
  roadWarning: string | null = null;
  partial = false;
  detailLimited = false;
  readonly #options: RoadLoadOptions;
  readonly #ending = new AbortController();
  readonly #isLow: boolean;

  constructor(bounds: ViewBounds, altitudeM: number, options: RoadLoadOptions, lastFlow?: ViewFlow) {
    const { signal } = this.#ending;
    this.bounds = bounds;
    this.#options = options;
    this.#isLow = altitudeM <= TRAFFIC_LOCAL_ROADS_MAX_ALTITUDE_M;
    this.roadSource = this.#mode;
    this.flow = new ViewFlow(bounds, { ...options, signal }, lastFlow);
    this.stages = new StagedPaint(options, { bounds, altitudeM, flow: this.flow, signal });
    this.done = this.#load()
      .catch((error: unknown) => signal.aborted || this.#fail(error))
      .then(() => {
        this.isFetching = false;
      });
  }

  get isCancelled(): boolean {
    return this.#ending.signal.aborted;
  }

  cancel(): void {
    this.#ending.abort();
  }

  get #mode(): RoadMode {
    const { params, flowStatus } = this.#options.state;
    return effectiveRoadMode(params.roadMode, flowStatus === 'live');
  }

  async #load(): Promise<void> {
    const { source, state, cache } = this.#options;
    const isOsm = state.params.roadMode === 'osm' || state.flowStatus === 'keyless';
    const cached = isOsm && cache.get(this.#cacheKey(this.#isLow ? 'full' : 'major'));
    if (cached) {
      this.detailLimited = cached.detailLimited;
      return this.#show(cached.roads, { name: this.#isLow ? 'Cache full' : 'Cache major' });
    }
    if (this.#isLow && state.params.roadMode !== 'tomtom' && this.bounds.coverage) {
      // Fills the cache of tiles while the major roads are on their way.
      const { signal } = this.#ending;
      source.requestOsmRoads(this.bounds, { signal }).catch(() => {});
    }

    const major = await this.#fetchPass('major');
    if (!this.#isLow || this.roadSource === 'tomtom') return this.#show(major, { name: 'Loaded major' });
    await this.#preview(major, 'Loaded major');
    const full = await this.#fetchPass('full').catch(async (error: unknown) => {
      await this.#show(major, { name: 'Detail fallback' });
      throw error;
    });
    await this.#show(full, { name: 'Loaded full' });
  }

  async #fetchPass(pass: keyof typeof PASSES): Promise<DotRoad[]> {
    const { source, state, cache } = this.#options;
    const { majorOnly, timeoutMs } = PASSES[pass];
    const ended = new AbortController();
    const signal = AbortSignal.any([this.#ending.signal, ended.signal, AbortSignal.timeout(timeoutMs)]);
    // Tiles that arrive while one is being painted are painted together.
    let arrived: TrafficRoad[] = [];
    let painting = Promise.resolve();
    const onTile = (roads: readonly TrafficRoad[]) => {
      arrived = arrived.concat(roads);
      painting = painting.then(async () => {
        if (arrived.length > 0 && !signal.aborted) await this.#preview(parseRoads(arrived.splice(0)), 'Loaded tile');
      });
    };
    const options = { majorOnly, signal, onTile, roadMode: state.params.roadMode, flowSnapshot: this.flow.snapshot };
    const snapshot = await raceWithAbort(source.requestRoads(this.bounds, options), signal).finally(() =>
      ended.abort(),
    );

    const { roadSource, roadWarning, partial, detailLimited } = snapshot;
    Object.assign(this, { roadSource, roadWarning, partial, detailLimited });
    const roads = parseRoads(snapshot.roads);
    if (snapshot.roadMode === 'osm' && !partial) cache.set(this.#cacheKey(pass), { roads, detailLimited });
    return roads;
  }

  /** Near the ground, dots that show already stay as they are until the whole set replaces them. */
  async #preview(roads: readonly DotRoad[], name: string): Promise<void> {
    if (this.#isLow && this.#options.painter.population.lanes.size > 0) return;
    await this.#show(roads, { name, isQuick: true });
  }

  async #show(roads: readonly DotRoad[], stage: Stage): Promise<void> {
    if (await this.stages.run(roads, stage)) this.isShown = true;
  }

  #cacheKey(pass: keyof typeof PASSES): string {
    return `${pass} ${boundsKey(this.bounds)}`;
  }

  #fail(cause: unknown): void {
    const { message, retryable } = roadTilesError(cause);
    console.warn('[Data:Traffic] Fetch error:', cause);
    this.isRetryable = retryable;
    if (this.isShown) Object.assign(this, { detailError: `Detailed roads unavailable — ${message}`, partial: true });
    else Object.assign(this, { roadError: message, roadSource: this.#mode });
  }
}
