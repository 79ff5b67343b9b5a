import { messageOf } from '../../../contract/messageOf.ts';
import type { LayerStats } from '../../data/dataLayer.ts';
import type { LoadedArea } from '../../data/loadedArea.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import {
  classifyAisFeedSnapshot,
  describeWaiting,
  isDefinitiveTransportFailure,
  isGraceEligibleTransport,
} from './feedStatus.ts';
import { type AisQueryArea, aisQueryAreaChanged } from './queryArea.ts';
import { joinSnapshots, type VesselSnapshot, type VesselsSource } from './vesselsSource.ts';

/** How long the first positions may take after the layer is switched on. */
const AIS_FIRST_CONNECT_WINDOW_MS = 30_000;
const AIS_FIRST_POSITION_LABEL = 'awaiting first AIS position…';
const FIRST_CONNECT_RETRY_MS = 5_000;
const NOTHING_LOADED: LoadedArea = { parts: [] };

export interface AisFeedOptions {
  source: VesselsSource;
  maxRows: number;
  /** With the areas that were asked for. */
  applySnapshot(snapshot: VesselSnapshot, areas: readonly AisQueryArea[]): void;
  countRecords(): number;
  now: () => number;
}

/** From switching on to switching off. Nothing that it began outlives it. */
interface Session {
  readonly lifetime: Lifetime;
  readonly readAreas: () => readonly AisQueryArea[];
  firstConnectPhase: 'loading' | 'ready' | 'unavailable';
  request: Promise<void> | null;
  lastAreas: readonly AisQueryArea[];
  movedDuringRequest: boolean;
  loaded: LoadedArea;
}

/** Decides when and where to ask for ships, and what each answer means for the layer. */
export class AisFeed {
  readonly #options: AisFeedOptions;
  source: VesselsSource;
  #session: Session | null = null;
  /** Whether or not its vessels were taken. */
  #lastAnswer: VesselSnapshot | null = null;
  #lastUpdate: number | null = null;
  #error: string | null = null;
  #stale = false;

  constructor(options: AisFeedOptions) {
    this.#options = options;
    this.source = options.source;
  }

  get sourceLabel(): string {
    return this.#lastAnswer?.source ?? this.source?.label ?? 'Vessels';
  }

  /** Returns the end of the session. */
  beginSession(readAreas: () => readonly AisQueryArea[]): () => void {
    const lifetime = new Lifetime();
    const session: Session = {
      lifetime,
      readAreas,
      firstConnectPhase: 'loading',
      request: null,
      lastAreas: [],
      movedDuringRequest: false,
      loaded: NOTHING_LOADED,
    };
    this.#session = session;
    this.#error = null;
    const stopRetrying = lifetime.interval(() => {
      if (session.firstConnectPhase === 'loading') void this.loadLivePositions();
    }, FIRST_CONNECT_RETRY_MS);
    lifetime.timeout(() => {
      stopRetrying();
      if (session.firstConnectPhase !== 'loading') return;
      this.#markUnavailable(session, describeWaiting(this.#lastAnswer?.lastMessageAt ?? null));
    }, AIS_FIRST_CONNECT_WINDOW_MS);
    return () => {
      lifetime.destroy();
      this.#session = null;
    };
  }

  /** One request at a time. Never rejects: what went wrong stands in the stats. */
  async loadLivePositions(): Promise<void> {
    const session = this.#session;
    if (!session) return;
    session.request ??= this.#load(session).then(() => {
      session.request = null;
      if (session.movedDuringRequest) this.refreshIfMoved();
    });
    await session.request;
  }

  /** For when the camera has come to rest, or the subject has moved on. */
  refreshIfMoved(): void {
    const session = this.#session;
    if (!session) return;
    session.movedDuringRequest = session.request !== null;
    if (!session.request && haveChanged(session.lastAreas, session.readAreas())) void this.loadLivePositions();
  }

  getLoadedArea(): LoadedArea {
    return this.#session?.loaded ?? NOTHING_LOADED;
  }

  getStats(): LayerStats {
    const answer = this.#lastAnswer;
    const phase = this.#session?.firstConnectPhase;
    const isAsking = Boolean(this.#session?.request);
    const requestLabel = answer ? 'refreshing...' : 'loading...';
    return {
      count: this.#options.countRecords(),
      lastUpdate: this.#lastUpdate,
      loading: isAsking || phase === 'loading',
      loadingLabel: phase === 'loading' ? AIS_FIRST_POSITION_LABEL : isAsking ? requestLabel : '',
      error: this.#error,
      stale: this.#stale,
      partial: answer?.complete === false,
      ...(phase === 'unavailable' && { status: 'unavailable' }),
      transportStatus: answer?.transportStatus ?? null,
      lastMessageAt: answer?.lastMessageAt ?? null,
      rawRowCount: answer?.rawRowCount ?? 0,
      acceptedRowCount: answer?.records.length ?? 0,
      retryInSec: this.#retryInSec(),
    };
  }

  reset(): void {
    [this.#lastAnswer, this.#lastUpdate, this.#error, this.#stale] = [null, null, null, false];
  }

  async #load(session: Session): Promise<void> {
    const { source } = this;
    const { maxRows } = this.#options;
    const { signal } = session.lifetime;
    try {
      const areas = session.readAreas();
      session.lastAreas = areas;
      const snapshots = await Promise.all(areas.map((area) => source.getSnapshot({ maxRows, area }, { signal })));
      if (signal.aborted) return;
      this.#apply(session, joinSnapshots(snapshots, maxRows));
      session.loaded = loadedAreaOf(areas, snapshots, maxRows);
    } catch (cause) {
      if (signal.aborted) return;
      this.#markUnavailable(session, messageOf(cause));
      console.warn('[Data:ais-live-vessels]', this.#error, cause);
    }
  }

  #apply(session: Session, snapshot: VesselSnapshot): void {
    const { records, transportStatus, stale, freshness } = snapshot;
    const { emptyCoverage, error } = classifyAisFeedSnapshot(snapshot);
    this.#lastAnswer = snapshot;

    if (records.length > 0 || emptyCoverage) {
      session.firstConnectPhase = 'ready';
      this.#options.applySnapshot(snapshot, session.lastAreas);
      this.#stale = stale || freshness !== 'current' || transportStatus === 'stale';
      this.#error = error ?? snapshot.reason ?? null;
      this.#lastUpdate = snapshot.observedAtMs;
      return;
    }

    const isWindowOpen = session.firstConnectPhase === 'loading';
    if (isWindowOpen ? !isGraceEligibleTransport(transportStatus) : isDefinitiveTransportFailure(transportStatus)) {
      this.#markUnavailable(session, error);
      return;
    }
    this.#stale = stale || this.#options.countRecords() > 0;
    this.#error = isWindowOpen ? null : error;
  }

  #markUnavailable(session: Session, message: string | null): void {
    session.firstConnectPhase = 'unavailable';
    this.#error = message || 'AIS live load failed';
    this.#stale = this.#options.countRecords() > 0;
  }

  #retryInSec(): number {
    const { nextAttemptAt, transportStatus } = this.#lastAnswer ?? {};
    if (!nextAttemptAt || transportStatus === 'auth-failed') return 0;
    return Math.max(0, Math.ceil((nextAttemptAt - this.#options.now()) / 1000));
  }
}

function haveChanged(previous: readonly AisQueryArea[], next: readonly AisQueryArea[]): boolean {
  return previous.length !== next.length || previous.some((area, index) => aisQueryAreaChanged(area, next[index]!));
}

/** Without the areas that have more ships than were sent or kept, and those of which the server knows nothing yet. */
function loadedAreaOf(
  areas: readonly AisQueryArea[],
  snapshots: readonly VesselSnapshot[],
  maxRows: number,
): LoadedArea {
  let rows = 0;
  const whole = areas.filter((_, index) => {
    const { rawRowCount, stale } = snapshots[index]!;
    rows += rawRowCount;
    return rows < maxRows && !stale;
  });
  if (whole.includes(null)) return { parts: 'world' };
  return { parts: whole.filter((area) => area !== null), hint: 'Ships load closer to the sea' };
}
